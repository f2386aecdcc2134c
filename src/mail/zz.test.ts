/*
 * Times the receiving of a thousand mails from a local mail server, then a repeat with nothing
 * new, and writes both results to stderr. It asserts nothing, so it fails just on an error or the
 * timeout.
 */
import { it } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { connectSampleServer } from '../../host/sample-server-for-test.ts'
import { startMailServer } from '../../sample-server/mail/mail-server.ts'
import { mailService } from './mail-service'
const server = await connectSampleServer()
const mailServer = await startMailServer()
server.store.mail.server = mailServer
it('x', async () => {
  setCurrentSession(await login('demo123', 'buyer'))
  const mail = mailService()
  const [account] = await mail.loadReceiveAccounts()
  // This run comes before the deliveries, so what it does is not part of the timing.
  await mail.receiving.startMailReceiving([account!])
  // The empty line ends the headers; the text is 100 lines of 29 bytes, 2900 in all.
  const body = Buffer.from('Subject: x\r\nDate: Mon, 16 Mar 2026 10:20:30 +0800\r\n\r\n' + 'hello world, this is a line\r\n'.repeat(100))
  for (let i = 0; i < 1000; i++) await mailServer.boxes.deliver('buyer@example.com', body)
  const t = performance.now()
  await mail.receiving.startMailReceiving([account!])
  process.stderr.write(`\n1000 mails: ${Math.round(performance.now() - t)} ms; ${mail.receiving.summary}\n`)
  const t2 = performance.now()
  await mail.receiving.startMailReceiving([account!])
  process.stderr.write(`\nagain: ${Math.round(performance.now() - t2)} ms; ${mail.receiving.summary}\n`)
}, 200000)
