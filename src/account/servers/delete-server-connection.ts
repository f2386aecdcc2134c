import { deleteLocalDatabaseFile } from '@/core/database'
import { debugLog } from '@/core/log'
import { serverList, type ServerConnection } from '@/core/servers'
import { databaseNameOf } from '@/core/session'

/** Deletes a connection and what the device keeps of its account. */
export async function deleteServerConnection(server: ServerConnection) {
  serverList.removeServerConnection(serverList.list.indexOf(server))
  await forgetAccount(server)
}

/** Removes what the device keeps. Without a working database there is nothing to be kept either. */
export async function forgetAccount(server: ServerConnection) {
  if (server.guid) await deleteLocalDatabaseFile(databaseNameOf(server)).catch(debugLog)
}
