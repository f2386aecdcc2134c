import { expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { users } from '../../../sample-server/data/users.ts'
import { startMailServer } from '../../../sample-server/mail/mail-server.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { fetchMailById } from '../record/fetch-mail'

const server = await connectSampleServer()
const mailServer = await startMailServer()
server.store.mail.server = mailServer
await simulateBrowser()
const { MailComposePage } = await import('./compose-page')
setCurrentSession(await login('demo123', 'demo'))

it.each([
  ['the server tells nothing of him', { customer_id: 7, contact_id: 3 }],
  ['the mail names no contact of his', { customer_id: 7, contact_id: null }],
])('an answer is stored under its customer, though %s', async (_, customer) => {
  server.disturb('mail/get-customer-contact', { status: 500 })
  const leave = vi.fn()
  const args = { type: 'ctReply', to: 'buyer@example.com', subject: 'RE: offer' } as const
  const page = new MailComposePage({ ...args, ...customer }, leave)
  await page.start()
  await page.save()
  expect(leave).toHaveBeenCalledWith(true)
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  const { customer_id: cust_id, contact_id } = customer
  expect(body).toMatchObject({ mail: { cust_id, contact_id } })
})

it('opens a stored mail without its attachments only for those who try again', async () => {
  const args = {
    to: 'buyer@example.com',
    subject: 'with a file',
    files: [new File(['a'], 'a.txt')],
  }
  const first = new MailComposePage(args, () => {})
  await first.start()
  await first.save()
  const user = users.find(({ code }) => code === 'demo')
  const mails = user ? await server.store.mail.mailsOf(user) : []
  const stored = mails.find(({ subject }) => subject === args.subject)
  const existing = await fetchMailById(currentSession(), stored?.id ?? 0)
  const page = new MailComposePage({ type: 'ctEdit', ...(existing && { existing }) }, () => {})
  server.disturb('mail/get-attachments', { body: '{"err_code":0,"result":null}' })
  await page.start()
  expect(page.loadError).toBe('common.file_download_error')
  await page.start()
  expect([page.loadState, page.files]).toEqual(['ready', []])
  server.disturb('mail/get-attachments')
})

it('asks before it sends once more what the server has sent without an answer', async () => {
  const args = { to: 'buyer@example.com', subject: 'offer', body: 'ten mugs' }
  const page = new MailComposePage(args, () => {})
  await page.start()
  // The recipient is on nobody's file.
  const show = vi.spyOn(panels, 'show').mockResolvedValue('other')
  server.disturb('mail/add', { loseAnswer: true })
  await page.sendByServer()
  server.disturb('mail/add')
  await page.sendByServer()
  expect(show.mock.lastCall?.[0].props).toMatchObject({ message: 'mail.send_again' })
})

it('goes by the rules and accounts that the server told only after the page had begun', async () => {
  setCurrentSession(await login('demo123', 'demo'))
  const answer = (path: string, result: unknown) =>
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  for (const path of ['mail/get-control-set', 'mail/get-smtp']) answer(path, null)
  const args = { to: 'buyer@example.com', subject: 'late rules', body: 'ten mugs' }
  const page = new MailComposePage(args, () => {})
  await page.start()
  answer('mail/get-control-set', { force_bcc_addr: 'archive@example.com' })
  server.disturb('mail/get-smtp')
  await page.save()
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  expect(body).toMatchObject({
    mail: { subject: 'late rules', bcc_addr: 'archive@example.com', account: 'demo@example.com' },
  })
  server.disturb('mail/get-control-set')
})

it('files can go without a word', async () => {
  const files = [new File(['a'], 'offer.pdf')]
  const page = new MailComposePage({ to: 'buyer@example.com', subject: 'offer', files }, () => {})
  await page.start()
  page.editor.html.setEditorContent('')
  await page.save()
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  expect(body).toMatchObject({ mail: { attached: '1' }, attachments: [{ name: 'offer.pdf' }] })
})
