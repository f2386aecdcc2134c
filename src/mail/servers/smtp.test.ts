/*
 * Sends mails with `sendOverSmtp` to servers made with the smtp-server library. `startServer`
 * starts a new one at each call, collects in `received` what arrives and returns login data that
 * fit it; the options of a test override its defaults. The stream opener is shared by all tests
 * here, so the one that redirects it must put the usual one back.
 */
import { buffer } from 'node:stream/consumers'
import { SMTPServer, type SMTPServerOptions } from 'smtp-server'
import { describe, expect, it, vi } from 'vitest'
import { installStreamOpener } from '@/platform/streams'
import { makeCertificate } from '../../../tests/unit/certificate.ts'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { nodeStreams } from '../../../host/node-streams.ts'
import type { MailServerLogin } from './connection'
import { sendOverSmtp } from './smtp'

const identity = makeCertificate()
const streams = nodeStreams({ ca: identity?.cert })
installStreamOpener(streams)

const credentials = { userName: '王@example.com', password: 'ge"heim 密码' }
const envelope = { from: 'a@example.com', to: ['b@example.com', 'c@example.com'] }

/** A server that keeps what it is sent; answers where it is reached. */
async function startServer(options: SMTPServerOptions = {}) {
  const received: { to: string[]; content: string }[] = []
  const server = new SMTPServer({
    ...identity,
    allowInsecureAuth: true,
    onAuth({ username, password }, _, callback) {
      // The text of the error goes to the client behind the code 535, where a test below looks for
      // it.
      const isRight = username === credentials.userName && password === credentials.password
      callback(isRight ? null : new Error('wrong password'), { user: username })
    },
    async onData(stream, session, callback) {
      const to = session.envelope.rcptTo.map(({ address }) => address)
      // The stream has to be read to its end before `callback` accepts the mail. The library has
      // already removed the doubled dots, so this is the content as it was meant.
      received.push({ to, content: (await buffer(stream)).toString() })
      callback()
    },
    ...options,
  })
  // Who turns away from its certificate is an error to it.
  server.on('error', () => {})
  // `server.server` is the listening socket server inside the SMTP one.
  const port = await listenForTest(server.server)
  const login = { host: 'localhost', port, tls: options.secure ?? false, ...credentials }
  return { received, login }
}

describe.skipIf(!identity)('with a server that others wrote', () => {
  // By default the server offers both PLAIN and LOGIN, and the client then takes LOGIN in three
  // steps. Only the last case, with PLAIN alone, makes it send everything in one command.
  it.each<[string, SMTPServerOptions]>([
    ['without encryption', { disabledCommands: ['STARTTLS'] }],
    ['after STARTTLS, which alone lets one log in', { allowInsecureAuth: false }],
    ['over TLS', { secure: true }],
    ['with the credentials in one', { authMethods: ['PLAIN'] }],
  ])('a mail arrives as it is, %s', async (_, options) => {
    const { received, login } = await startServer(options)
    // Nearly every line begins with a dot that must be doubled on the way. 20,000 lines of 78
    // bytes and 24 bytes around them make 1,560,024 bytes. The missing line end after "end" is
    // added by the client, hence the `\r\n` expected below.
    const content = `Subject: x\r\n\r\n.\r\n.a\r\n${`${'.'.repeat(76)}\r\n`.repeat(20_000)}end`
    const onProgress = vi.fn<(fraction: number) => void>()
    await sendOverSmtp(login, envelope, new Blob([content]), { onProgress })
    expect(received).toEqual([{ to: envelope.to, content: `${content}\r\n` }])
    // In pieces of 262,144 bytes the mail takes six, and progress is told after each but the last.
    expect(onProgress).toHaveBeenCalledTimes(5)
  })

  it.each<[string, Partial<MailServerLogin>, object]>([
    ['a wrong password', { password: 'x' }, { message: '535: wrong password' }],
    ['nobody there', { port: 1 }, { kind: 'unreachable' }],
  ])('tells of %s', async (_, wrong, failure) => {
    const { received, login } = await startServer()
    const sending = sendOverSmtp({ ...login, ...wrong }, envelope, new Blob(['x']))
    await expect(sending).rejects.toMatchObject(failure)
    expect(received).toEqual([])
  })

  it('a certificate for another name holds a mail back only where encryption is asked for', async () => {
    const other = { host: '127.0.0.1' }
    const mail = new Blob(['x'])
    const asked = await startServer({ secure: true })
    const sending = sendOverSmtp({ ...asked.login, ...other }, envelope, mail)
    await expect(sending).rejects.toMatchObject({ kind: 'certificate' })
    // Here `tls` is false: STARTTLS is offered with the same certificate, and its wrong name does
    // not stop the mail.
    const open = await startServer()
    await sendOverSmtp({ ...open.login, ...other }, envelope, mail)
    expect([asked.received.length, open.received.length]).toEqual([0, 1])
  })

  it.each<[string, SMTPServerOptions]>([
    ['without encryption', { disabledCommands: ['STARTTLS'] }],
    ['with a certificate of his own', { ...makeCertificate() }],
  ])('who poses as a server that was encrypted before gets no password, %s', async (_, options) => {
    const { login } = await startServer()
    const mail = new Blob(['x'])
    // This first mail goes out encrypted, which is what the client must remember about the server.
    await sendOverSmtp(login, envelope, mail)
    const onAuth = vi.fn()
    // `onAuth` replaces the default one, so any attempt to log in would be noticed.
    const other = await startServer({ ...options, onAuth })
    // Only the port is exchanged beneath the client: `login` still names the first server, so the
    // client believes it is talking to that one.
    installStreamOpener((target) => streams({ ...target, port: other.login.port }))
    const sending = sendOverSmtp(login, envelope, mail)
    await expect(sending).rejects.toMatchObject({ kind: 'unprotected' })
    // Only after `sending` has ended, and before the tests that follow need the usual way.
    installStreamOpener(streams)
    expect(onAuth).not.toHaveBeenCalled()
  })

  it('an address brings no command of its own along', async () => {
    const { received, login } = await startServer()
    // Put between the angle brackets unchecked, this would become two complete RCPT commands.
    // `bare` refuses the line break and reports the address itself, which is why the error
    // contains "RCPT".
    const to = ['b@example.com>\r\nRCPT TO:<c@example.com']
    await expect(sendOverSmtp(login, { ...envelope, to }, new Blob(['x']))).rejects.toThrow('RCPT')
    expect(received).toEqual([])
  })

  it('ends when it is cancelled, and when the server says nothing', async () => {
    // `onMailFrom` never calls back, so the client waits for an answer to MAIL FROM. No content
    // has been sent by then, so the failures are "closed" and "timeout", not "unconfirmed".
    const { received, login } = await startServer({ onMailFrom() {} })
    const mail = new Blob(['x'])
    const cancelled = { signal: AbortSignal.timeout(200) }
    await expect(sendOverSmtp(login, envelope, mail, cancelled)).rejects.toMatchObject({
      kind: 'closed',
    })
    await expect(sendOverSmtp(login, envelope, mail, { timeout: 300 })).rejects.toMatchObject({
      kind: 'timeout',
    })
    expect(received).toEqual([])
  })
})
