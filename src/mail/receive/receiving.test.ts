/*
 * Runs whole fetches of mail against a sample server and a mail server started here, and judges
 * them by the subjects in the archive and by the lines and summary of the run. Each test signs in
 * as some user, whose account it may then point at another port, protocol or password. Servers,
 * archive and mailboxes are shared and keep what earlier tests did, so mails are counted from what
 * was there before, and disturbances and mocks have to be taken back.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { uploadFileBytes } from '@/core/transfers/uploads'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { users, type User } from '../../../sample-server/data/users.ts'
import { ImapConversation } from '../../../sample-server/mail/imap-server.ts'
import { lineServer } from '../../../sample-server/mail/line-server.ts'
import { startMailServer } from '../../../sample-server/mail/mail-server.ts'
import { Pop3Conversation } from '../../../sample-server/mail/pop3-server.ts'
import { preferences } from '@/platform/preferences'
import { mailService } from '../mail-service'
import { mailReceiving } from './mail-receiving'

const server = await connectSampleServer()
const mailServer = await startMailServer()
server.store.mail.server = mailServer
const archive = server.store.mail

const userNamed = (code: string) => users.find((user) => user.code === code) as User
const subjects = async (code: string) =>
  (await archive.mailsOf(userNamed(code))).map(({ subject }) => subject)

/** Signs in and answers the mail service with the user's own account. */
async function signIn(code: string) {
  setCurrentSession(await login('demo123', code))
  const [account] = await mailService().loadReceiveAccounts()
  if (!account) throw new Error('no account')
  const receiving = mailReceiving()
  return { receiving, account, levels: () => receiving.lines.map(({ level }) => level) }
}

// Without an answer to give, disturb() takes an earlier disturbance back, so a failed test leaves
// none here for the next.
beforeEach(() => server.disturb('mail/save-uid'))

it('brings every new mail once, however oddly it is written', async () => {
  const before = await subjects('demo')
  // In POP3 a lone dot on a line ends a mail, and a line that begins with a dot is sent with one
  // more. Read wrongly, this mail would end early and spoil the answers for the one behind it.
  await mailServer.boxes.deliver('demo@example.com', Buffer.from('Subject: dots\n\n.\n..\nend\n'))
  await mailServer.boxes.deliver('demo@example.com', Buffer.from('Subject: behind the dots\n\n'))
  const { receiving, account, levels } = await signIn('demo')
  // A server may leave out what is 0.
  expect(await receiving.startMailReceiving([{ ...account, server_type: null }])).toBe(true)
  const after = await subjects('demo')
  // The two delivered above and 20 that lay in the mailbox already.
  expect(after).toHaveLength(before.length + 22)
  expect(new Set(levels())).toEqual(new Set(['normal']))
  expect(after).toEqual(
    expect.arrayContaining([
      '关于不锈钢汤锅涨价的通知',
      '詢問園藝手套的價格',
      'Packing list',
      'Fwd: Reklamation',
      'Opening hours',
      'Photos from the shop',
      'behind the dots',
    ]),
  )

  await receiving.startMailReceiving([account])
  expect(await subjects('demo')).toHaveLength(after.length)
})

it('brings no mail twice when the server could not be told, or its answer got lost', async () => {
  const before = await subjects('boss')
  const { receiving, account } = await signIn('boss')
  const uid = `${before.length + 1}`
  const content = new TextEncoder().encode('Subject: arrived\r\n\r\n')
  // The same note as handOver() writes, but no `mail/save-uid` after it: the server has the mail
  // and the device doesn't know. The run must learn it from `mail/check-uid`.
  await uploadFileBytes(`${account.id}_1`, content, -200, `${uid}&&2026-01-01`)
  server.disturb('mail/save-uid', { status: 500 })
  await receiving.startMailReceiving([account])
  const after = await subjects('boss')
  expect(after).toHaveLength(before.length + 20)

  // The app starts anew, and this server has never heard of those mails.
  const told = vi.spyOn(archive, 'remember')
  vi.spyOn(archive, 'hasReceived').mockResolvedValue(false)
  server.disturb('mail/save-uid')
  const again = await signIn('boss')
  const upload = server.requests.length
  await again.receiving.startMailReceiving([{ ...again.account, port: 1 }])
  // Of the 20 mails one was uploaded by the test itself, so 19 were left untold on the device.
  // load() tells them before a mailbox is opened, so it doesn't matter that port 1 gives none.
  expect(told).toHaveBeenCalledTimes(19)
  expect(server.requests.slice(upload).filter(({ path }) => path.includes('upload'))).toEqual([])
  vi.restoreAllMocks()
})

it('gets a mail at which the connection has broken once, and goes on behind one at which it always does', async () => {
  const before = await subjects('linyue')
  const { receiving, account, levels } = await signIn('linyue')
  const bad = 'RETR 150'
  // Kept outside the class, since a new connection gets a new conversation. delete() is true just
  // once, so 145 breaks the first time and is answered the second, while 150 breaks every time.
  const unlucky = new Set(['RETR 145'])
  class Broken extends Pop3Conversation {
    override async answer(line: string) {
      if (line !== bad && !unlucky.delete(line)) return super.answer(line)
      this.ended = true
      return '+OK\r\nSubject: half'
    }
  }
  const port = await listenForTest(lineServer(() => new Broken(mailServer.boxes)))
  await receiving.startMailReceiving([{ ...account, port }])
  // Mail 145 goes into `cut` and comes with the second connection. Mail 150 breaks that one and
  // the third, is then counted as failed and stays in `begun`, so the fourth connection goes on
  // behind it: 19 of 20 arrive, with one error.
  expect(levels().filter((level) => level === 'error')).toHaveLength(1)
  expect(await subjects('linyue')).toHaveLength(before.length + 19)
})

it('tells first which mails did not come, and from whom', async () => {
  const { receiving, account } = await signIn('xuhan')
  const head =
    'From: =?gbk?B?zfXOsA==?= <wang@x.example>\nSubject: =?utf-8?Q?Gro=C3=9Fe_Fotos?=\n\n'
  // 11 MiB is over the SIZE_LIMIT of 10 MiB, so the mail is never fetched and only its head is
  // read for the title. It isn't marked as received either, so the IMAP run meets it again and the
  // title comes twice.
  const large = Buffer.from(head + 'x'.repeat(11 * 1024 * 1024))
  await mailServer.boxes.deliver(`${account.email_addr}`, large)
  const overImap = { ...account, server_type: 1, port: mailServer.ports.imap }
  await receiving.startMailReceiving([{ ...account, port: 1 }, account, overImap])
  expect(receiving.summary).toMatch(/request_error.*王伟: Große Fotos.*王伟: Große Fotos/s)
  // The next test begins with an empty company.
  const box = await mailServer.boxes.open(`${account.email_addr}`, 'demo123')
  box?.pop()
})

it('tells in the words of the servers why a mailbox stays closed, and why a mail is not taken in', async () => {
  const { receiving, account } = await signIn('xuhan')
  class Closed extends ImapConversation {
    override async answer(line: string) {
      const [tag, command] = line.split(' ')
      return command === 'SELECT' ? `${tag} NO Unsafe login\r\n` : super.answer(line)
    }
  }
  const port = await listenForTest(lineServer(() => new Closed(mailServer.boxes)))
  await receiving.startMailReceiving([{ ...account, server_type: 1, port }])
  expect(receiving.summary).toContain('Unsafe login')

  await mailServer.boxes.deliver(`${account.email_addr}`, Buffer.from('Subject: refused\n\n'))
  // The refusal reaches fail() as a plain Error, so it counts against this mail alone, and
  // withTitle() puts the reason behind the subject.
  server.disturb('/file/upload/-200', { body: '{"err_code":1,"err_msg":"disk full"}' })
  await receiving.startMailReceiving([account])
  // beforeEach() takes back only `mail/save-uid`, so this has to go before an expectation can
  // fail.
  server.disturb('/file/upload/-200')
  expect(receiving.summary).toContain('refused (disk full)')
})

it('a folder without mails is no failure', async () => {
  const { receiving, account, levels } = await signIn('xuhan')
  const box = await mailServer.boxes.open(`${account.email_addr}`, 'demo123')
  // This empties the server's own list; the mails go back before the expectation, as the next test
  // needs some to begin with.
  const kept = box?.splice(0) ?? []
  const overImap = { ...account, server_type: 1, port: mailServer.ports.imap }
  await receiving.startMailReceiving([overImap])
  box?.push(...kept)
  expect(levels()).toEqual(['normal', 'normal'])
})

it('stops when the user signs out, and tells what keeps it from starting', async () => {
  const { receiving, account, levels } = await signIn('xuhan')
  const running = receiving.startMailReceiving([account])
  expect(await receiving.startMailReceiving([account])).toBe(false)
  await vi.waitUntil(() => receiving.current > 0, { timeout: 10_000 })
  currentSession().end()
  expect(await running).toBe(false)

  const again = await signIn('xuhan')
  await again.receiving.startMailReceiving([{ ...again.account, password: 'wrong' }])
  expect(again.receiving.lines.map(({ text }) => text)).toContainEqual(
    expect.stringContaining('wrong name or password'),
  )
  expect(again.receiving.summary).toContain('wrong name or password')
  expect(levels().at(-1)).toBe('normal')
})

it('brings the new mails of a mailbox that has given all of them new uids, and only those', async () => {
  const { receiving, account } = await signIn('boss')
  const { email_addr, password } = account
  const overImap = { ...account, server_type: 1, port: mailServer.ports.imap }
  await receiving.startMailReceiving([overImap])
  const before = await subjects('boss')

  const box = (await mailServer.boxes.open(`${email_addr}`, password)) ?? []
  const kept = box.splice(0).slice(-10)
  box.push(...kept.map((stored, index) => ({ ...stored, uid: `${index + 1}` })))
  // Uids hold only within one numbering. The next run sees the new name and marks the mails that
  // arrived up to its saved `latest` as received, under the new name, a dash and the new uid.
  mailServer.boxes.numbering += 1
  // Their mailbox tells seconds.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  // A mail counts as old if it arrived no later than `latest`, hence the wait before. The first
  // round meets the changed numbering, the second finds it saved together with its prefix.
  for (const subject of ['first after', 'second after']) {
    await mailServer.boxes.deliver(`${email_addr}`, Buffer.from(`Subject: ${subject}\n\n`))
    await receiving.startMailReceiving([overImap])
  }
  // The user's other device has never seen the mailbox, or has seen it last with its old uids.
  for (const known of [false, true]) {
    // With nothing stored there is no change to see, with the old numbering there is one. Either
    // way `mail/check-uid` tells that the first device has marked the bare prefix, so the other
    // takes up the prefix and marks nothing itself.
    vi.spyOn(preferences, 'get').mockImplementation(async (key) =>
      known && key.includes('numbering')
        ? JSON.stringify({ list: [{ name: '1', prefix: '', latest: 0 }] })
        : undefined,
    )
    await mailServer.boxes.deliver(`${email_addr}`, Buffer.from(`Subject: other ${known}\n\n`))
    const other = await signIn('boss')
    await other.receiving.startMailReceiving([overImap])
    vi.restoreAllMocks()
  }
  const after = await subjects('boss')
  expect(after).toHaveLength(before.length + 4)
  const brought = ['first after', 'second after', 'other false', 'other true']
  expect(after).toEqual(expect.arrayContaining(brought))
})

it('brings a mail that could not be taken in also after its mailbox has given new uids', async () => {
  const { receiving, account } = await signIn('linyue')
  const { email_addr, password } = account
  const overImap = { ...account, server_type: 1, port: mailServer.ports.imap }
  await receiving.startMailReceiving([overImap])
  await mailServer.boxes.deliver(`${email_addr}`, Buffer.from('Subject: refused at first\n\n'))
  server.disturb('/file/upload/-200', { body: '{"err_code":1,"err_msg":"disk full"}' })
  // finish() saves this mail's arrival in `missing`. Without that the mail, being no later than
  // `latest`, would be marked as received under its new uid and never be uploaded.
  await receiving.startMailReceiving([overImap])
  server.disturb('/file/upload/-200')

  const box = (await mailServer.boxes.open(`${email_addr}`, password)) ?? []
  for (const [index, mail] of box.entries()) mail.uid = `${index + 1000}`
  mailServer.boxes.numbering += 1
  const before = await subjects('linyue')
  await receiving.startMailReceiving([overImap])
  const after = await subjects('linyue')
  expect(after).toHaveLength(before.length + 1)
  expect(after).toContain('refused at first')
})
