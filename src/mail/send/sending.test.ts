/*
 * Takes mails all the way from writing to mailbox: a sample server keeps the stored mails, and an
 * SMTP server started here takes what leaves. A test signs in, has `saveComposedMail` store what
 * `compose` gives, passes the result to `sendMail` or to the stored-mail functions, and compares
 * the mailbox with the server's record. Failures come from `server.disturb`, which lasts until it
 * is called with the path alone, so the tests end their own disturbances. Mailboxes outlive a
 * test, which is why some tests compare counts or subjects instead of expecting an empty box.
 */
import { SMTPServer } from 'smtp-server'
import { afterEach, expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { files } from '@/platform/files'
import { preferences } from '@/platform/preferences'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { listenForTest } from '../../../tests/unit/listen.ts'
import { listLogFiles } from '../../../tests/unit/log-files.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { customers } from '../../../sample-server/data/customers.ts'
import { users, type User } from '../../../sample-server/data/users.ts'
import { startMailServer } from '../../../sample-server/mail/mail-server.ts'
import { readMail } from '../../../sample-server/mail/read-mail.ts'
import type { SmtpAccount } from '../accounts/accounts'
import { mailService } from '../mail-service'
import { buildMailMessage } from './build-message'
import type { MailRecord } from '../record/mail-record'
import { mailSending } from './mail-sending'
import type { ComposedMail } from './save-mail'
import { sendStoredMail, sendStoredMailByServer } from './stored-mail'

const server = await connectSampleServer()
const mailServer = await startMailServer()
// The SMTP accounts lead to whatever stands here; tests that need a dead or silent mail server put
// another object in its place.
server.store.mail.server = mailServer

/** The user answers every question so; there is no screen here to show it on. */
const answer = (result: string) => vi.spyOn(panels, 'show').mockResolvedValue(result)
/** Some recipients are on nobody's file. */
const sendAnyway = () => answer('other')

/**
 * The declared type decides the name: `kindOf` takes png from image/png without looking at the
 * bytes, so this becomes `1.png` when it is the first picture.
 */
const picture = `data:image/png;base64,${btoa('no real picture')}`

afterEach(() => vi.restoreAllMocks())

/**
 * A new session brings a new MailSending, and the rules are asked for anew. Tests that change the
 * rules on the server therefore call this afterwards.
 */
async function signIn() {
  setCurrentSession(await login('demo123', 'demo'))
  const [account] = (await mailService().ensureSmtpAccounts()) ?? []
  if (!account) throw new Error('no account')
  return { account }
}

/**
 * The defaults hold what is easily broken: a comma in a quoted name, a line break in the subject
 * that could begin a Bcc header, a `>` in an attribute ahead of `src`, and a file name beyond
 * ASCII.
 */
const compose = (account: SmtpAccount, more: Partial<ComposedMail> = {}): ComposedMail => ({
  composeType: 'ctNew',
  account,
  to: '"周启明, 采购" <buyer@example.com>;boss@example.com',
  cc: 'maria@customer.example.org',
  bcc: 'accountant@example.com',
  subject: '报价 Dew Mug\r\nBcc: everybody@example.com',
  body: `<html><body><p>您好</p><img alt="a > b" src="${picture}"></body></html>`,
  files: [new File(['a,b'], '价格表 2026.csv')],
  ...more,
})

/**
 * No box, or a box without mails, is read as zero bytes, so it is the caller's expectation that
 * fails.
 */
async function lastMailOf(address: string) {
  const box = await mailServer.boxes.open(address, 'demo123')
  return readMail(box?.at(-1)?.content ?? Buffer.alloc(0))
}

/**
 * Reads the server's own record, which the client's copy in `saved.mail` may differ from until the
 * server has been told.
 */
const storedOf = ({ id }: MailRecord) => server.store.mail.findAny(id ?? 0)

it('saves a mail, sends it to the colleagues and marks it as sent', async () => {
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  // A new mail starts in `boxIds.drafts`, which is -3 here; after sending, `report` changes that
  // to `boxIds.sent`, -2.
  expect(saved).toMatchObject({ approver: undefined, mail: { group_id: -3, attached: '1' } })
  expect(await mailSending().sendMail(saved)).toBe(true)

  const received = await lastMailOf('buyer@example.com')
  expect(received).toMatchObject({
    from: { name: 'Jenny Shen', address: 'demo@example.com' },
    to: [{ address: 'buyer@example.com' }, { address: 'boss@example.com' }],
    subject: '报价 Dew Mug Bcc: everybody@example.com',
  })
  // The picture arrives ahead of the file, though `saveComposedMail` lists the files first. What
  // is built from the server's record below has the file first again.
  expect(received.files.map(({ name, content }) => [name, content.toString()])).toEqual([
    ['1.png', 'no real picture'],
    ['价格表 2026.csv', 'a,b'],
  ])
  // The tag and the part must bear the same id, or a mail program can't put the picture in its
  // place.
  expect(received.html).toContain(`src="cid:${received.files[0]?.contentId}"`)
  // Blind copies go by the envelope, which `sendMailBySmtp` builds from `to`, `cc` and `bcc`
  // together.
  expect((await lastMailOf('accountant@example.com')).subject).toBe(received.subject)
  expect(saved.mail).toMatchObject({ group_id: -2, sent: '1', read: true })
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -2, sent: '1' })

  // The same again from what the server keeps of it.
  const built = await buildMailMessage(saved.mail, account)
  expect(built).toMatchObject({ to: saved.message.to, html: saved.message.html })
  expect(built.attachments.map(({ name }) => name)).toEqual(['价格表 2026.csv', '1.png'])
})

it('sends a mail that has only copies, but none that only the company gets', async () => {
  const send = async (subject: string) => {
    const { account } = await signIn()
    const composed = compose(account, { to: '', cc: '', bcc: 'buyer@example.com', subject })
    const saved = await mailSending().saveComposedMail(composed)
    expect(await mailSending().sendMail(saved, { transitCodes: ['boss'] })).toBe(true)
    return (await lastMailOf('buyer@example.com')).subject
  }
  // With `to` empty, `leavesCompany` looks at the copies. Here the buyer's address is no forced
  // copy, so the mail goes out by SMTP.
  expect(await send('only a copy')).toBe('only a copy')
  const rules = { force_bcc_addr: 'buyer@example.com' }
  server.disturb('mail/get-control-set', { body: JSON.stringify({ err_code: 0, result: rules }) })
  // Now the buyer's address is a forced copy, so `leavesCompany` says no and only the report is
  // made. `sendMail` still answers true, and the last mail in the box is the one from before.
  expect(await send('for colleagues')).toBe('only a copy')
  server.disturb('mail/get-control-set')
})

it('carries the pictures of a quoted mail along, but no page that it names as its picture', async () => {
  const { account } = await signIn()
  const address = currentSession().resolveServerUrl('/email/view/1')
  // The stored type names no image, so `kindOf` goes by the first four bytes, GIF8. The address
  // ends in `quoted`, which makes the name `quoted.gif`.
  const content = Buffer.from('GIF89a')
  const quoted = {
    guid: 'quoted',
    kind: '201',
    name: '',
    type: 'application/octet-stream',
    content,
  }
  server.store.files.set('quoted', quoted)
  const known = currentSession().resolveServerUrl('/file/download/201/quoted')
  const body = `<img src="${address}"><img src="${picture}"><img src="${known}">`
  const { message } = await mailSending().saveComposedMail(compose(account, { body, files: [] }))
  // Pictures are numbered by their place among the tags before any is dropped: the second stays 2
  // although the first brought nothing.
  expect(message.attachments.map(({ name }) => name)).toEqual(['2.png', 'quoted.gif'])

  // The page's address has given way to a content id too, though no part belongs to it, because
  // this isn't a draft. So no address of the server goes out with the mail.
  expect(message.html).not.toContain('http')
})

it('a picture that cannot be fetched holds up no draft, and no mail whose writer goes on without it', async () => {
  const { account } = await signIn()
  const path = '/file/download/201/quoted'
  const address = currentSession().resolveServerUrl(path)
  const composed = compose(account, { body: `<img src="${address}">`, files: [] })
  server.disturb(path, { status: 502 })
  const draft = await mailSending().saveComposedMail(composed, { skipApproval: true })
  // With approval skipped, the mail counts as a draft: the address stays in the text and
  // `unreachable` is empty, so no question comes up.
  expect(draft.message.html).toContain(address)
  const listed = { ...draft.mail, op_code: 'demo' }
  sendAnyway()
  // The server itself would only send the address.
  await sendStoredMailByServer(listed, () => {})
  expect([overlay.content?.text, listed.sent]).toEqual(['mail.pictures_missing', '0'])

  // `agreeToLack` turns 'no' into a RequestError with an empty message. It runs before `mail/add`,
  // so a mail that the user gives up here isn't stored.
  const question = answer('no')
  await expect(mailSending().saveComposedMail(composed)).rejects.toMatchObject({ message: '' })
  expect(question.mock.lastCall?.[0].props).toMatchObject({
    message: 'mail.go_on_without_pictures',
  })
  answer('yes')
  const { message } = await mailSending().saveComposedMail(composed)
  expect([message.html, message.attachments]).toEqual([expect.stringMatching(/src="cid:/), []])
  server.disturb(path)
  // Because the draft kept the address, the picture can still be fetched once the server answers
  // again.
  expect(await buildMailMessage(draft.mail, account)).toMatchObject({
    html: expect.stringMatching(/src="cid:/),
    attachments: [{ name: 'quoted.gif' }],
  })
})

it('a mail that was sent stays sent, though the server could not be told', async () => {
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  // The mail goes out but the report fails, so the note in `sentMails` stays, with `isSent` true.
  server.disturb('mail/send-result', { status: 500 })
  const onSent = vi.fn(async () => {})
  expect(await mailSending().sendMail(saved, { onSent })).toBe(true)
  expect(onSent).toHaveBeenCalledOnce()
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -3 })

  // Whoever takes it for a draft is asked first.
  const count = (await mailServer.boxes.open('buyer@example.com', 'demo123'))?.length
  const question = answer('no')
  // Both ways of sending look up that note first. After 'no' they try the report once more, in
  // vain here, and answer false.
  expect(await mailSending().sendMail(saved)).toBe(false)
  expect(await mailSending().sendByServer(saved.mail)).toBe(false)
  expect(question).toHaveBeenCalledTimes(2)
  expect(await mailServer.boxes.open('buyer@example.com', 'demo123')).toHaveLength(count ?? 0)

  server.disturb('mail/send-result')
  // The new session has a SentMails of its own, so the note must have outlived the old one for
  // `reportAll` to find it.
  await signIn()
  await mailSending().reportAll()
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -2 })
})

it('a mail that has left stays sent when sending it again fails', async () => {
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  server.disturb('mail/send-result', { status: 500 })
  await mailSending().sendMail(saved)
  answer('yes')
  // `sendMailBySmtp` fetches the accounts anew before it connects, so this port counts although
  // `saved` still holds the account from before.
  server.store.mail.server = { ...mailServer, ports: { ...mailServer.ports, smtp: 1 } }
  await expect(mailSending().sendMail(saved)).rejects.toMatchObject({ kind: 'unreachable' })
  server.store.mail.server = mailServer
  server.disturb('mail/send-result')
  // The failed try wrote its note with the earlier `isSent`, true, and didn't remove it, because
  // there had been an earlier one. So there is still something to report.
  await mailSending().reportAll()
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -2 })
})

it('a mail is filed under its customer, though the server hears of it only later', async () => {
  const { account } = await signIn()
  // Nothing was left to tell when the mails were opened.
  await mailSending().reportAll()
  const [customer] = customers(1)
  const saved = await mailSending().saveComposedMail(
    compose(account, { cc: customer?.contacts[0]?.email ?? '' }),
  )
  // With both failing, the server learns neither the customer nor that the mail has left. The note
  // keeps the recipients, and `report` looks for the customer again at the next try, which is how
  // `cust_id` comes out right.
  const paths = ['mail/get-merge-rule', 'mail/send-result']
  for (const path of paths) server.disturb(path, { status: 500 })
  await mailSending().sendMail(saved)
  for (const path of paths) server.disturb(path)
  await mailSending().reportAll()
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -2, cust_id: customer?.id })
})

it('a mail keeps its customer when the rules know nobody', async () => {
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  // Set only after saving, so the server can learn the 7 from the report alone. The rule's
  // `cust_id` of 0 adds nothing there, and the mail's own customer stays.
  saved.mail.cust_id = 7
  const result = { id: 0, cust_id: 0, link_id: 0, inner_op_code: '' }
  server.disturb('mail/get-merge-rule', { body: JSON.stringify({ err_code: 0, result }) })
  await mailSending().sendMail(saved)
  server.disturb('mail/get-merge-rule')
  expect([saved.mail.cust_id, storedOf(saved.mail)?.cust_id]).toEqual([7, 7])
})

it('the colleague who gets every mail gets it, though nobody tells whose customer it went to', async () => {
  const result = { force_inner: 'boss', auto_sended_merger: true }
  server.disturb('mail/get-control-set', { body: JSON.stringify({ err_code: 0, result }) })
  server.disturb('mail/get-merge-rule', { status: 500 })
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  await mailSending().sendMail(saved, { transitCodes: ['xuhan'] })
  for (const path of ['mail/get-control-set', 'mail/get-merge-rule']) server.disturb(path)
  // `fileUnderCustomer` joins the given colleague with the one in `force_inner`, which makes
  // `xuhan,boss`. Without a merge rule, the first of the given colleagues goes into
  // `inner_opcode`.
  const report = server.requests.findLast(({ path }) => path === 'mail/send-result')
  expect(report?.body).toMatchObject({ transit_opcode: 'xuhan,boss', inner_opcode: 'xuhan' })
})

it('asks before it sends what another device has sent', async () => {
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account, { subject: 'once' }))
  // Copied before the mail leaves: `report` marks `saved.mail`, while this copy still looks
  // unsent, like a list on another device.
  const listed = { ...saved.mail, op_code: 'demo' }
  await mailSending().sendMail(saved)
  const count = (await mailServer.boxes.open('buyer@example.com', 'demo123'))?.length
  const question = answer('no')
  expect(await sendStoredMail(listed)).toBe(false)
  expect(question).toHaveBeenCalledOnce()
  // The user's 'no' still brings the copy up to date.
  expect(listed).toMatchObject({ group_id: -2, sent: '1' })
  expect(await mailServer.boxes.open('buyer@example.com', 'demo123')).toHaveLength(count ?? 0)
})

it('leaves no time for a second tap before a stored mail has left', async () => {
  const { account } = await signIn()
  const { mail } = await mailSending().saveComposedMail(compose(account))
  sendAnyway()
  const isBlocked = new Set<boolean>()
  // The set must end up holding `true` alone: one unblocked moment during the sending would add
  // `false`, and no look at all would leave it empty.
  const watch = setInterval(() => isBlocked.add(overlay.blocks))
  expect(await sendStoredMail({ ...mail, op_code: 'demo' })).toBe(true)
  clearInterval(watch)
  expect([...isBlocked]).toEqual([true])
})

it('does not send what was thrown away on another device', async () => {
  const { account } = await signIn()
  const { mail } = await mailSending().saveComposedMail(compose(account))
  Object.assign(storedOf(mail) ?? {}, { group_id: -4 })
  // Any question would be answered in favour of sending, so the false below comes from the
  // server's record and not from the user.
  sendAnyway()
  expect(await sendStoredMail({ ...mail, op_code: 'demo' })).toBe(false)
})

it('a mail that must be approved waits, and a draft does not ask', async () => {
  const { account } = await signIn()
  const composed = compose(account, { subject: '独家代理协议' })
  const saved = await mailSending().saveComposedMail(composed)
  // A rule that applies moves a new mail out of the drafts: `group_id` goes from -3 to -1, and
  // `approve_status` becomes '1', waiting.
  expect(saved).toMatchObject({ approver: '顾岚', mail: { approve_status: '1', group_id: -1 } })
  sendAnyway()
  // '2' comes last because the mail really leaves with it; a try after that would be one to send
  // it again.
  for (const approve_status of ['1', '3', '2']) {
    Object.assign(storedOf(saved.mail) ?? {}, { approve_status })
    const listed = { ...saved.mail, op_code: 'demo' }
    expect(await sendStoredMail(listed)).toBe(approve_status === '2')
  }
  const draft = await mailSending().saveComposedMail(composed, { skipApproval: true })
  expect(draft).toMatchObject({ approver: undefined, mail: { approve_status: '0', group_id: -3 } })
  const { id } = draft.mail
  // A mail with `existing` goes through `mail/edit`, so its id must stay the same.
  const edited = { ...composed, existing: draft.mail, subject: 'x' }
  expect((await mailSending().saveComposedMail(edited)).mail.id).toBe(id)
})

it('who has approved a mail sends it for its writer, however the server marks it then', async () => {
  const { account } = await signIn()
  const composed = compose(account, { subject: '独家代理协议' })
  const { mail } = await mailSending().saveComposedMail(composed)
  setCurrentSession(await login('demo123', 'boss'))
  // The server's record no longer says that the mail was approved, so `isApproved` from the caller
  // has to be enough.
  Object.assign(storedOf(mail) ?? {}, { approve_status: '0', approve_op_code: '' })
  const approved = { ...mail, op_code: 'demo', approve_status: '2', approve_op_code: 'boss' }
  expect(await sendStoredMail(approved, { isApproved: true })).toBe(true)
  // The SMTP accounts are fetched for the mail's `op_code`, so the sender is the writer and not
  // the approver who is signed in.
  expect((await lastMailOf('buyer@example.com')).from?.address).toBe('demo@example.com')

  // On another device it still waited for him.
  const question = answer('no')
  expect(await sendStoredMail(approved, { isApproved: true })).toBe(false)
  expect(question).toHaveBeenCalledOnce()
})

it('what was approved is approved no more when it says something else', async () => {
  const { account } = await signIn()
  const composed = compose(account, { subject: '独家代理协议' })
  const { mail } = await mailSending().saveComposedMail(composed)
  const existing = { ...mail, op_code: 'demo', approve_status: '2' }
  // With approval skipped, an existing mail loses its status only if that was '2', passed. One
  // that still waits would go on waiting.
  const edited = await mailSending().saveComposedMail(
    { ...composed, existing, body: '<p>another price</p>' },
    { skipApproval: true },
  )
  expect(edited.mail).toMatchObject({ id: mail.id, approve_status: '0' })
  const onLeft = vi.fn()
  await sendStoredMailByServer({ ...edited.mail, op_code: 'demo' }, onLeft)
  expect(onLeft).not.toHaveBeenCalled()
  // The server would send it while it waits.
  const byServer = await mailSending().saveComposedMail({ ...composed, handleAtServer: true })
  expect(byServer.mail).toMatchObject({ approve_status: '1', handle_at_server: false })

  // With null for a result the client has no rules and can't tell whether approval is needed.
  // Saving then fails, instead of treating the mail as one that needs none.
  server.disturb('mail/get-control-set', { body: JSON.stringify({ err_code: 0, result: null }) })
  await signIn()
  await expect(mailSending().saveComposedMail(composed)).rejects.toThrow('mail.rules_missing')
  server.disturb('mail/get-control-set')
  await signIn()
})

it('a mail whose attachments were those of another one leaves with those that it was given', async () => {
  const { account } = await signIn()
  const composed = compose(account, { to: 'buyer@example.com' })
  const save = async (more: Partial<ComposedMail>) =>
    (await mailSending().saveComposedMail({ ...composed, ...more })).mail
  const origin = await save({})
  // This mail refers to another one for its attachments. Editing must set `origin_id` to 0, or the
  // price list of the other mail could come back in place of `new.csv`.
  const existing = { ...(await save({ files: [] })), origin_id: origin.id }
  const mail = await save({ existing, files: [new File(['b'], 'new.csv')] })
  sendAnyway()
  expect(await sendStoredMail({ ...mail, op_code: 'demo' })).toBe(true)
  const { files } = await lastMailOf('buyer@example.com')
  expect(files.map(({ name }) => name)).toEqual(['1.png', 'new.csv'])
})

it('a received mail keeps its sender, and the colleague under whom it is filed, when it is edited', async () => {
  const { account } = await signIn()
  const { mail } = await mailSending().saveComposedMail(compose(account))
  const received = {
    in_out: '0',
    from_addr: 'Hannah <xuhan@example.com>',
    inner_op_code: 'xuhan',
  }
  // With `in_out` '0', `fillRecord` skips the block that sets sender, account and colleague, so
  // these values come through while the subject changes.
  const edited = compose(account, { existing: { ...mail, ...received }, subject: 'Samples' })
  const saved = await mailSending().saveComposedMail(edited, { skipApproval: true })
  expect(storedOf(saved.mail)).toMatchObject({ ...received, subject: 'Samples' })
})

it('sends nothing but the whole mail, and names what it answers', async () => {
  const { account } = await signIn()
  const [answered] = await server.store.mail.mailsOf(
    users.find(({ code }) => code === 'demo') as User,
  )
  Object.assign(answered ?? {}, { message_id: '<one@x.example>\r\nBcc: x@x.example' })
  const composed = compose(account, { composeType: 'ctReply', sourceMailId: answered?.id ?? 0 })
  const { mail } = await mailSending().saveComposedMail(composed)
  const listed = { ...mail, op_code: 'demo' }
  const body = `/file/download/200/${mail.file_guid}`
  sendAnyway()
  // Without its text the mail must stay here; the same copy leaves as soon as the text can be had
  // again.
  server.disturb(body, { status: 404 })
  expect(await sendStoredMail(listed)).toBe(false)
  server.disturb(body)
  expect(await sendStoredMail(listed)).toBe(true)
  const box = await mailServer.boxes.open('buyer@example.com', 'demo123')
  const text = `${box?.at(-1)?.content}`
  // The line break, the space and the inner `>` are gone, so the whole id stands on one line and
  // no Bcc header comes of it.
  expect(text).toMatch(/^In-Reply-To: <one@x.exampleBcc:x@x.example>\r$/m)
})

it('a picture that the server refuses is left out, and an answer without a result is one', async () => {
  const { account } = await signIn()
  const save = () => mailSending().saveComposedMail(compose(account, { files: [] }))
  // The next try may get it there: that is for the writer to decide.
  for (const unanswered of [{ loseAnswer: true }, { status: 503 }]) {
    // A lost answer and a 503 both put the picture on the `lost` list, so the writer is asked
    // before anything is stored.
    server.disturb('/file/upload/201', unanswered)
    const question = answer('no')
    await expect(save()).rejects.toMatchObject({ message: '' })
    expect(question).toHaveBeenCalledOnce()
    // Otherwise `spyOn` would hand back the same spy in the second round, with the first question
    // already counted.
    question.mockRestore()
  }
  // This is a refusal and no loss: `leaveOut` logs it, and the mail is stored without a question.
  server.disturb('/file/upload/201', { status: 413 })
  await save()
  // It stumbles over some pictures, however often they come.
  server.disturb('/file/upload/201', { status: 500 })
  // The mail is stored, but the answer brings no id. `saveComposedMail` then looks the mail up by
  // the guid of its body, which is why the guids are compared below.
  server.disturb('mail/add', { loseAnswer: true, body: '{"err_code":0,"result":null}' })
  const { mail } = await save()
  server.disturb('/file/upload/201')
  server.disturb('mail/add')
  expect(storedOf(mail)).toMatchObject({ file_guid: mail.file_guid })
  expect(server.store.mail.attachmentsOf(mail.id ?? 0)).toEqual([])
  const logs = (await listLogFiles()).map(async (path) =>
    (await files.read('documents', path)).text(),
  )
  expect((await Promise.all(logs)).join('')).toContain('1.png\n')
})

it('no mail leaves without its attachments because the server lists none', async () => {
  const { account } = await signIn()
  const { mail } = await mailSending().saveComposedMail(compose(account))
  // Null isn't an empty list: taking it for one would send the mail without its price list.
  server.disturb('mail/get-attachments', { body: '{"err_code":0,"result":null}' })
  await expect(buildMailMessage(mail, account)).rejects.toThrow('common.file_download_error')
  server.disturb('mail/get-attachments')
})

it('is not stored without its text when the server does not name that', async () => {
  const { account } = await signIn()
  const count = () => server.requests.filter(({ path }) => path === 'mail/add').length
  const before = count()
  // The answer has an address but no guid, by which the mail would name its text. `upload` throws
  // on that before `mail/add` is reached, so the count stays.
  server.disturb('/file/upload/200', { body: '{"url":"/files/1"}' })
  await expect(mailSending().saveComposedMail(compose(account))).rejects.toThrow()
  server.disturb('/file/upload/200')
  expect(count()).toBe(before)
})

it('tells which addresses the mail server refuses, and sends to nobody', async () => {
  const { account } = await signIn()
  const to = 'buyer@example.com;nobody@example.com;none@example.com'
  const saved = await mailSending().saveComposedMail(compose(account, { to, subject: 'refused' }))
  // The error names both refused addresses on lines of their own. One refusal is enough to keep
  // the mail from the buyer too, as the subject in his box shows.
  await expect(mailSending().sendMail(saved)).rejects.toThrow(
    '550: nobody here is called nobody@example.com\n550: nobody here is called none@example.com',
  )
  expect((await lastMailOf('buyer@example.com')).subject).not.toBe('refused')
})

it('says that it does not know when the mail server falls silent at the end', async () => {
  const silent = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    onAuth: ({ username }, _, callback) => callback(null, { user: username }),
    // Reads the whole mail, then cuts the connections without calling back: the client has sent
    // everything and can't know whether it was accepted.
    onData(stream) {
      stream
        .resume()
        .on('end', () => silent.connections.forEach(({ _socket }) => _socket.destroy()))
    },
  })
  const { account } = await signIn()
  const saved = await mailSending().saveComposedMail(compose(account))
  // The company has changed the account since the user signed in.
  const ports = { ...mailServer.ports, smtp: await listenForTest(silent.server) }
  server.store.mail.server = { ...mailServer, ports }
  // Even when preferences can't be written, the first try must fail as 'unconfirmed' and not with
  // this error, and the second must still know of it.
  vi.spyOn(preferences, 'set').mockRejectedValue(new Error('disk full'))
  await expect(mailSending().sendMail(saved)).rejects.toMatchObject({ kind: 'unconfirmed' })
  const isBlocked: boolean[] = []
  // Notes whether the overlay blocks while the question is up. `runOperation` has put it there, so
  // `askMeanwhile` must lift it, or the user couldn't answer.
  vi.spyOn(panels, 'show').mockImplementation(async () => {
    isBlocked.push(overlay.blocks)
    return 'no'
  })
  // The note has `isSent` false, as nothing was confirmed. That it exists is enough for the
  // question, and after 'no' nothing is reported.
  expect(await runOperation(() => mailSending().sendMail(saved), { waiting: 'wait' })).toBe(false)
  expect([...isBlocked, overlay.blocks]).toEqual([false, false])
})
