import { deleteLocalDatabaseFile } from '@/core/database'
import { serverList, type ServerConnection } from '@/core/servers'
import { databaseNameOf } from '@/core/session'

/** Deletes a connection and what the device keeps of its account. */
export async function deleteServerConnection(server: ServerConnection) {
  if (server.guid) await deleteLocalDatabaseFile(databaseNameOf(server))
  serverList.removeServerConnection(serverList.list.indexOf(server))
}
