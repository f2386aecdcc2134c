// What `npm start` and `npm run dev` have in common: the sample server with its mail server.
import { startMailServer } from '../sample-server/mail/mail-server.ts'
import { startSampleServer } from '../sample-server/server.ts'

/** The usual port, or any free one when something else has it. */
export async function onPort<Server>(port: number, start: (port: number) => Promise<Server>) {
  try {
    return await start(port)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return start(0)
  }
}

/** Answers where it can be reached. */
export async function startSampleCompany() {
  const erp = await onPort(9600, (port) => startSampleServer({ port }))
  erp.store.mail.server = await startMailServer()
  return { name: 'Sample', host: '127.0.0.1', port: erp.port }
}
