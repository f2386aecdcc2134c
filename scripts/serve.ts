// The sample server, its mail server and the desktop host in one process, with the connection preset.
import { fileURLToPath } from 'node:url'
import { startHost } from '../host/server.ts'
import { startMailServer } from '../sample-server/mail/mail-server.ts'
import { startSampleServer } from '../sample-server/server.ts'

/** The usual port, or any free one when something else has it. */
async function onPort<Server>(port: number, start: (port: number) => Promise<Server>) {
  try {
    return await start(port)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return start(0)
  }
}

const erp = await onPort(9600, (port) => startSampleServer({ port }))
erp.store.mail.server = await startMailServer()
const host = await onPort(9500, (port) =>
  startHost({
    port,
    root: fileURLToPath(new URL('../dist', import.meta.url)),
    servers: [{ name: 'Sample', host: '127.0.0.1', port: erp.port }],
  }),
)

console.log(`
  The app:   http://127.0.0.1:${host.port}
  Sign in:   demo / demo123   (boss, buyer, warehouse and accountant have the same password)
  Server:    127.0.0.1:${erp.port}

  Ctrl+C stops all.`)
