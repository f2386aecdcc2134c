import { SMTPServer } from 'smtp-server'
import { afterEach, expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { preferences } from '@/platform/preferences'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { listenForTest } from '../../../host/listen-for-test.ts'
import { connectSampleServer } from '../../../host/sample-server-for-test.ts'
import { startMailServer } from '../../../sample-server/mail/mail-server.ts'
import { readMail } from '../../../sample-server/mail/read-mail.ts'
import type { SmtpAccount } from '../accounts/accounts'
import { mailService } from '../mail-service'
import { buildMailMessage } from './build-message'
import type { MailRecord } from '../record/mail-record'
import type { ComposedMail } from './save-mail'
import { sendStoredMail } from './stored-mail'

const server = await connectSampleServer()
const mailServer = await startMailServer()
server.store.mail.server = mailServer

/** The user answers every question so; there is no screen here to show it on. */
const answer = (result: string) => vi.spyOn(panels, 'show').mockResolvedValue(result)

const picture = `data:image/png;base64,${btoa('no real picture')}`

afterEach(() => vi.restoreAllMocks())

async function signIn() {
  setCurrentSession(await login('demo123', 'demo'))
  const mail = mailService()
  const [account] = (await mail.ensureSmtpAccounts()) ?? []
  if (!account) throw new Error('no account')
  return { mail, account }
}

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

async function lastMailOf(address: string) {
  const box = await mailServer.boxes.open(address, 'demo123')
  return readMail(box?.at(-1)?.content ?? Buffer.alloc(0))
}

const storedOf = ({ id }: MailRecord) => server.store.mail.findAny(id ?? 0)

it('saves a mail, sends it to the colleagues and marks it as sent', async () => {
  const { mail, account } = await signIn()
  const saved = await mail.sending.saveComposedMail(compose(account))
  expect(saved).toMatchObject({ approver: '', mail: { group_id: -3, attached: '1' } })
  expect(await mail.sending.sendMail(saved)).toBe(true)

  const received = await lastMailOf('buyer@example.com')
  expect(received).toMatchObject({
    from: { name: 'Jenny Shen', address: 'demo@example.com' },
    to: [{ address: 'buyer@example.com' }, { address: 'boss@example.com' }],
    subject: '报价 Dew Mug Bcc: everybody@example.com',
  })
  expect(received.files.map(({ name, content }) => [name, content.toString()])).toEqual([
    ['1.png', 'no real picture'],
    ['价格表 2026.csv', 'a,b'],
  ])
  expect(received.html).toContain(`src="cid:${received.files[0]?.contentId}"`)
  expect((await lastMailOf('accountant@example.com')).subject).toBe(received.subject)
  expect(saved.mail).toMatchObject({ group_id: -2, sent: '1', read: true })
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -2, sent: '1' })

  // The same again from what the server keeps of it.
  const built = await buildMailMessage(currentSession(), saved.mail, account)
  expect(built).toMatchObject({ to: saved.message.to, html: saved.message.html })
  expect(built.attachments.map(({ name }) => name)).toEqual(['价格表 2026.csv', '1.png'])
})

it('sends a mail that has only copies, but none that only the company gets', async () => {
  const send = async (subject: string) => {
    const { mail, account } = await signIn()
    const composed = compose(account, { to: '', cc: '', bcc: 'buyer@example.com', subject })
    const saved = await mail.sending.saveComposedMail(composed)
    expect(await mail.sending.sendMail(saved, { transitCodes: ['boss'] })).toBe(true)
    return (await lastMailOf('buyer@example.com')).subject
  }
  expect(await send('only a copy')).toBe('only a copy')
  const rules = { force_bcc_addr: 'buyer@example.com' }
  server.disturb('mail/get-control-set', { body: JSON.stringify({ err_code: 0, result: rules }) })
  expect(await send('for colleagues')).toBe('only a copy')
  server.disturb('mail/get-control-set')
})

it('gives nobody a page of the server that a quoted mail names as its picture', async () => {
  const { mail, account } = await signIn()
  const address = currentSession().resolveServerUrl('/email/view/1')
  const body = `<img src="${address}"><img src="${picture}">`
  const { message } = await mail.sending.saveComposedMail(compose(account, { body, files: [] }))
  expect(message.attachments.map(({ name }) => name)).toEqual(['2.png'])
})

it('a mail that was sent stays sent, though the server could not be told', async () => {
  const { mail, account } = await signIn()
  const saved = await mail.sending.saveComposedMail(compose(account))
  server.disturb('mail/send-result', { status: 500 })
  const onSent = vi.fn(async () => {})
  expect(await mail.sending.sendMail(saved, { onSent })).toBe(true)
  expect(onSent).toHaveBeenCalledOnce()
  expect(storedOf(saved.mail)).toMatchObject({ group_id: -3 })

  // Whoever takes it for a draft is asked first.
  const count = (await mailServer.boxes.open('buyer@example.com', 'demo123'))?.length
  const question = answer('no')
  expect(await mail.sending.sendMail(saved)).toBe(false)
  expect(question).toHaveBeenCalledOnce()
  expect(await mailServer.boxes.open('buyer@example.com', 'demo123')).toHaveLength(count ?? 0)

  server.disturb('mail/send-result')
  await signIn()
  await vi.waitUntil(() => storedOf(saved.mail)?.group_id === -2)
})

it('asks before it sends what another device has sent', async () => {
  const { mail, account } = await signIn()
  const saved = await mail.sending.saveComposedMail(compose(account, { subject: 'once' }))
  const listed = { ...saved.mail, op_code: 'demo' }
  await mail.sending.sendMail(saved)
  const count = (await mailServer.boxes.open('buyer@example.com', 'demo123'))?.length
  const question = answer('no')
  expect(await sendStoredMail(listed, { isChecked: true })).toBe(false)
  expect(question).toHaveBeenCalledOnce()
  expect(listed).toMatchObject({ group_id: -2, sent: '1' })
  expect(await mailServer.boxes.open('buyer@example.com', 'demo123')).toHaveLength(count ?? 0)
})

it('a mail that must be approved waits, and a draft does not ask', async () => {
  const { mail, account } = await signIn()
  const composed = compose(account, { subject: '独家代理协议' })
  const saved = await mail.sending.saveComposedMail(composed)
  expect(saved).toMatchObject({ approver: '顾岚', mail: { approve_status: '1', group_id: -1 } })
  for (const approve_status of ['1', '3', '2']) {
    const listed = { ...saved.mail, op_code: 'demo', approve_status }
    expect(await sendStoredMail(listed, { isChecked: true })).toBe(approve_status === '2')
  }
  const draft = await mail.sending.saveComposedMail(composed, { skipApproval: true })
  expect(draft).toMatchObject({ approver: '', mail: { approve_status: '0', group_id: -3 } })
  const { id } = draft.mail
  const edited = { ...composed, existing: draft.mail, subject: 'x' }
  expect((await mail.sending.saveComposedMail(edited)).mail.id).toBe(id)
})

it('tells which addresses the mail server refuses, and sends to nobody', async () => {
  const { mail, account } = await signIn()
  const to = 'buyer@example.com;nobody@example.com;none@example.com'
  const saved = await mail.sending.saveComposedMail(compose(account, { to, subject: 'refused' }))
  await expect(mail.sending.sendMail(saved)).rejects.toThrow(
    '550: nobody here is called nobody@example.com\n550: nobody here is called none@example.com',
  )
  expect((await lastMailOf('buyer@example.com')).subject).not.toBe('refused')
})

it('says that it does not know when the mail server falls silent at the end', async () => {
  const silent = new SMTPServer({
    authOptional: true,
    disabledCommands: ['STARTTLS', 'AUTH'],
    onData(stream) {
      stream
        .resume()
        .on('end', () => silent.connections.forEach(({ _socket }) => _socket.destroy()))
    },
  })
  const port = await listenForTest(silent.server)
  const { mail, account } = await signIn()
  const saved = await mail.sending.saveComposedMail(compose({ ...account, port, user_id: '' }))
  vi.spyOn(preferences, 'set').mockRejectedValue(new Error('disk full'))
  await expect(mail.sending.sendMail(saved)).rejects.toMatchObject({ kind: 'unconfirmed' })
  const isBlocked: boolean[] = []
  vi.spyOn(panels, 'show').mockImplementation(async () => {
    isBlocked.push(overlay.blocks)
    return 'no'
  })
  expect(await runOperation(() => mail.sending.sendMail(saved), { waiting: 'wait' })).toBe(false)
  expect([...isBlocked, overlay.blocks]).toEqual([false, false])
})
