import { afterAll } from 'vitest'
import { serverList } from '@/core/servers'
import { setCurrentSession, UserSession } from '@/core/session'
import { startSampleServer } from '../../sample-server/server.ts'

/** Starts a server for the tests of one file and makes it the one that the app talks to. */
export async function connectSampleServer() {
  const server = await startSampleServer()
  afterAll(() => server.close())
  serverList.addServerConnection('sample', '127.0.0.1', server.port, true)
  setCurrentSession(new UserSession({ host: '127.0.0.1', port: server.port }))
  return server
}
