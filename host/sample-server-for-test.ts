import { afterAll } from 'vitest'
import { serverList } from '@/core/servers'
import { startSampleServer } from '../sample-server/server.ts'

/** Starts a server for the tests of one file and makes it the one that the app talks to. */
export async function connectSampleServer() {
  const server = await startSampleServer()
  afterAll(() => server.close())
  serverList.addServerConnection('sample', '127.0.0.1', server.port, true)
  serverList.currentServer = serverList.defaultServer
  return server
}
