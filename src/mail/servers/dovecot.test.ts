/*
 * Runs the IMAP and POP3 clients against a real Dovecot. `beforeAll` fills `ports`, writes
 * settings, a user and three mails into a temporary folder, starts the server and waits until it
 * answers; the function it returns stops the server and removes the folder. The settings text
 * reads `ports`, so the ports must be known before it is built. The tests take their login data
 * from `login` and the first one reads whole mailboxes through `readAll`.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import net from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { installStreamOpener } from '@/platform/streams'
import { makeCertificate } from '../../../tests/unit/certificate.ts'
import { nodeStreams } from '../../../host/node-streams.ts'
import type { MailServerLogin } from './connection'
import { openImapMailbox } from './imap'
import type { Mailbox } from './mailbox'
import { openPop3Mailbox } from './pop3'

const program = '/usr/sbin/dovecot'
const identity = makeCertificate()
/**
 * Where `getuid` does not exist, as on Windows, it yields undefined, which is not 0 either, so the
 * tests are skipped there too.
 */
const missing = !existsSync(program) || process.getuid?.() !== 0 || !identity

/**
 * Quote and backslash must be escaped in a quoted IMAP string; the space and the letters outside
 * of ASCII test the other ways of logging in.
 */
const password = 'ge"heim\\ 密码'
/**
 * Each mail is a trap: lines beginning with dots, which POP3 doubles; 130,000 lines of 79 bytes,
 * over 10 MB; and a body that looks like IMAP answers. With latin1 each character becomes one
 * byte, so the third subject is not valid UTF-8 and would not survive being decoded as text.
 */
const mails = [
  'Subject: first\r\n\r\n.\r\n..two dots\r\n.one\r\n',
  `Subject: large\r\n\r\n${`${'0123456789 '.repeat(7)}\r\n`.repeat(130_000)}`,
  'Subject: \xd6\xd0\xce\xc4\r\n\r\n* 1 FETCH {5}\r\nA1 OK\r\n',
].map((text) => Buffer.from(text, 'latin1'))

/**
 * Still 0 while the tests are being collected, so a table of cases can't hold port numbers, only
 * what picks them later.
 */
const ports = { imap: 0, imaps: 0, pop3: 0, pop3s: 0 }

async function freePort() {
  const server = net.createServer()
  await new Promise<void>((resolve) => server.listen(0, resolve))
  // Must be read before closing: a closed server has no address any more.
  const address = server.address()
  await new Promise((resolve) => server.close(resolve))
  return typeof address === 'object' && address ? address.port : 0
}

const listener = (name: string, port: number) => `inet_listener ${name} {\nport = ${port}\n}`

/** At the second address it speaks without encryption; at the third one it takes no password then. */
const settings = (folder: string) => `
base_dir = ${folder}/run
log_path = ${folder}/log
protocols = imap pop3
listen = 127.0.0.1, 127.0.0.2, 127.0.0.3
ssl = yes
ssl_cert = <${folder}/cert.pem
ssl_key = <${folder}/key.pem
disable_plaintext_auth = no
auth_failure_delay = 0
local 127.0.0.2 {
  ssl = no
}
local 127.0.0.3 {
  disable_plaintext_auth = yes
}
mail_location = maildir:${folder}/mail
first_valid_uid = 1
passdb {
  driver = passwd-file
  args = ${folder}/users
}
userdb {
  driver = static
  args = uid=nobody gid=nogroup home=${folder}/mail
}
namespace inbox {
  inbox = yes
  mailbox "Gesendete & andere" {
    special_use = \\Sent
    auto = create
  }
}
service imap-login {
  ${listener('imap', ports.imap)}
  ${listener('imaps', ports.imaps)}
}
service pop3-login {
  ${listener('pop3', ports.pop3)}
  ${listener('pop3s', ports.pop3s)}
}
`

beforeAll(async () => {
  if (missing) return
  const folder = mkdtempSync(join(tmpdir(), 'dovecot-'))
  for (const name of Object.keys(ports) as (keyof typeof ports)[]) ports[name] = await freePort()
  writeFileSync(`${folder}/settings`, settings(folder))
  // Colons separate the fields of this file, so the password must not contain one.
  writeFileSync(`${folder}/users`, `demo@example.com:{PLAIN}${password}\n`)
  writeFileSync(`${folder}/cert.pem`, identity.cert)
  writeFileSync(`${folder}/key.pem`, identity.key)
  for (const name of ['', '/cur', '/new', '/tmp']) mkdirSync(`${folder}/mail${name}`)
  // A maildir name begins with the time of delivery: `mails[0]` becomes `1.a.b`, the oldest, and
  // the first test expects it to have uid 1.
  mails.forEach((mail, index) => writeFileSync(`${folder}/mail/new/${index + 1}.a.b`, mail))
  // `mkdtempSync` lets only the owner in, but Dovecot reads the mails as `nobody`. That user also
  // moves and creates files below `mail`, hence the wider rights there; `chmodSync`, unlike
  // `mkdirSync`, is not narrowed by the umask.
  chmodSync(folder, 0o755)
  for (const name of ['', '/cur', '/new', '/tmp']) chmodSync(`${folder}/mail${name}`, 0o777)

  // `-F` keeps Dovecot in the foreground, so that `kill` and `exit` below concern the server
  // itself.
  const server = spawn(program, ['-F', '-c', `${folder}/settings`], { stdio: 'inherit' })
  installStreamOpener(nodeStreams({ ca: identity.cert }))
  await vi.waitUntil(() => isOpen(ports.pop3s), { timeout: 10_000 })
  return async () => {
    server.kill()
    // The folder may go only when the server has stopped using it.
    await once(server, 'exit')
    rmSync(folder, { recursive: true })
  }
})

const isOpen = (port: number) =>
  new Promise((resolve) => {
    const socket = net.connect(port, '127.0.0.1')
    // A refused connection answers false instead of failing, because `waitUntil` gives up at the
    // first error and would not try again.
    socket.on('connect', () => resolve(true)).on('error', () => resolve(false))
    socket.on('connect', () => socket.destroy())
  })

const login = (port: number, more: Partial<MailServerLogin> = {}): MailServerLogin => ({
  host: 'localhost',
  port,
  tls: port === ports.imaps || port === ports.pop3s,
  userName: 'demo@example.com',
  password,
  ...more,
})

async function readAll(mailbox?: Mailbox) {
  const contents = []
  for (const mail of mailbox?.mails ?? []) {
    const content = Buffer.from((await mailbox?.fetch(mail)) ?? [])
    // Dots left doubled, or a line end lost, would already show here as a different length.
    expect(mail.size).toBe(content.length)
    contents.push(content)
  }
  await mailbox?.quit()
  return contents
}

const reason = missing ? ' (skipped: apt-get install dovecot-imapd dovecot-pop3d, as root)' : ''

describe.skipIf(missing)(`with Dovecot${reason}`, () => {
  it.each([
    ['after STARTTLS', {}, ''],
    ['over TLS', {}, 's'],
    ['without encryption', { host: '127.0.0.2' }, ''],
  ] as const)('every mail arrives as it is, %s', async (_, more, secure) => {
    // An empty `secure` picks `ports.pop3`, an "s" picks `ports.pop3s`; `login` derives `tls` from
    // that port.
    const pop3 = await openPop3Mailbox(login(ports[`pop3${secure}`], more))
    const imap = await openImapMailbox(login(ports[`imap${secure}`], more), 'inbox')
    const uids = imap?.mails.map(({ uid }) => uid)
    expect(uids).toEqual(['3', '2', '1'])
    // How POP3 uids look is up to the server; they only have to differ.
    expect(new Set(pop3.mails.map(({ uid }) => uid)).size).toBe(3)
    for (const contents of [await readAll(pop3), await readAll(imap)]) {
      // The newest mail comes first, so the order is turned round to match `mails`. Comparing
      // booleans keeps megabytes out of a failure message. A fourth mail would equal itself
      // through `?? mail`, but four results don't equal three.
      expect(contents.toReversed().map((mail, index) => mail.equals(mails[index] ?? mail))).toEqual(
        mails.map(() => true),
      )
    }
  })

  it('finds a folder by its purpose, and tells when there is none', async () => {
    // No folder is called SENT here, so the client has to find "Gesendete & andere" by its `\Sent`
    // flag and select it by a name with a space and an ampersand.
    const sent = await openImapMailbox(login(ports.imap), 'sent')
    expect(sent?.mails).toEqual([])
    await sent?.quit()
    expect(await openImapMailbox(login(ports.imap), 'trash')).toBeUndefined()
  })

  it('tells in the words of the server that the password is wrong', async () => {
    const wrong = { password: 'x' }
    // Without its first letter the text matches in either case.
    const failed = { kind: 'refused', message: expect.stringContaining('uthentication failed') }
    await expect(openPop3Mailbox(login(ports.pop3s, wrong))).rejects.toMatchObject(failed)
    await expect(openImapMailbox(login(ports.imap, wrong), 'inbox')).rejects.toMatchObject(failed)
  })

  it('gives the password to nobody whose certificate bears another name', async () => {
    const other = { host: '127.0.0.1' }
    const failed = { kind: 'certificate' }
    await expect(openPop3Mailbox(login(ports.pop3s, other))).rejects.toMatchObject(failed)
    await expect(openImapMailbox(login(ports.imaps, other), 'inbox')).rejects.toMatchObject(failed)
    // An account that asks for no encryption takes it where it can have it.
    const mailbox = await openPop3Mailbox(login(ports.pop3, other))
    await mailbox.quit()
    // At this address the password must stay unsent, so the client itself has to give up, with a
    // kind of its own instead of a refusal by the server.
    const strict = login(ports.imap, { host: '127.0.0.3' })
    await expect(openImapMailbox(strict, 'inbox')).rejects.toMatchObject({ kind: 'unprotected' })
  })
})
