import { closeLocalDatabase, deleteLocalDatabaseFile } from '@/core/database'
import { serverList, type ServerConnection } from '@/core/servers'

/** Deletes a connection and what the device keeps of its account, unless another connection leads there too. */
export async function deleteServerConnection(server: ServerConnection) {
  const { guid } = server
  const isShared = serverList.list.some((other) => other !== server && other.guid === guid)
  if (guid && !isShared) {
    await closeLocalDatabase()
    await deleteLocalDatabaseFile(guid)
  }
  serverList.removeServerConnection(serverList.list.indexOf(server))
}
