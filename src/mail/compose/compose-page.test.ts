/*
 * Runs the compose page against a sample server and a mail server, and checks what is stored,
 * asked and shown when answers fail, come late or get lost. The set-up runs once, so the tests
 * share one server and its store; they find their own mails by subject. A test disturbs a path to
 * change its answers, and names the path alone to end that. Dialogs are answered by a mock, so no
 * test waits for a user.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { users } from '../../../sample-server/data/users.ts'
import { startMailServer } from '../../../sample-server/mail/mail-server.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import type { MailControlSet } from '../accounts/control-set'
import { shownMailAddress } from '../accounts/masking'
import { fetchMailById } from '../record/fetch-mail'
import { boxIds, type MailRecord } from '../record/mail-record'
import { sendStoredMail } from '../send/stored-mail'
import type { MailComposeArgs } from './compose-args'

const server = await connectSampleServer()
const mailServer = await startMailServer()
server.store.mail.server = mailServer
await simulateBrowser()
/**
 * Static imports are hoisted and would run before the simulated browser exists, so the modules of
 * the pages are loaded here.
 */
const { MailComposePage } = await import('./compose-page')
const { composeDrafts } = await import('./drafts')
const { MailListPage } = await import('../list/mail-list-page')
const { MailViewPage } = await import('../view/mail-view-page')
// A compose page takes the current session while it is constructed, so one has to be set before
// the first test.
setCurrentSession(await login('demo123', 'demo'))

/** The user goes on, whatever he is asked, and keeps no draft. */
const ask = vi.spyOn(panels, 'show').mockImplementation(async ({ props }) => {
  // Texts appear as their keys here, which is how a question is recognised. `Object` makes a
  // missing `props` harmless.
  return `${Object(props).message}`.startsWith('mail.save_to_drafts') ? 'no' : 'other'
})
// Clearing forgets the calls but keeps the answers above. `void` matters: `mockClear` returns the
// mock, a function, and Vitest would run a returned function as clean-up.
beforeEach(() => void ask.mockClear())

/**
 * Gives a loaded page whose `leave` does nothing. Whatever stands in `more` replaces the defaults.
 */
async function write(subject: string, more: MailComposeArgs = {}) {
  const args = { to: 'buyer@example.com', subject, body: 'ten mugs', ...more }
  const page = new MailComposePage(args, () => {})
  await page.start()
  return page
}

/** What the server has under this subject, but for deleted mails. */
async function findStored(subject: string) {
  // Reads the store directly, so a disturbed path can't falsify what a test finds.
  const user = users.find(({ code }) => code === 'demo')
  const mails = user ? await server.store.mail.mailsOf(user) : []
  return mails.filter((mail) => mail.subject === subject && mail.group_id > boxIds.deleted)
}

/** The answer to what `send` sends does not come. */
async function loseAnswer(send: () => Promise<unknown>) {
  // The server still does its work: the mail can be found in the store afterwards.
  server.disturb('mail/add', { loseAnswer: true })
  await send()
  server.disturb('mail/add')
}

it.each([
  ['the server tells nothing of him', { customer_id: 7, contact_id: 3 }],
  ['the mail names no contact of his', { customer_id: 7, contact_id: null }],
])('an answer is stored under its customer, though %s', async (_, customer) => {
  // With this path failing, the ids in the request can only come from the arguments of the page.
  server.disturb('mail/get-customer-contact', { status: 500 })
  const leave = vi.fn()
  const args = { type: 'ctReply', to: 'buyer@example.com', subject: 'RE: offer' } as const
  const page = new MailComposePage({ ...args, ...customer }, leave)
  await page.start()
  await page.save()
  expect(leave).toHaveBeenCalledWith(true)
  // Requests of earlier tests are still in the list, so the latest one counts.
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  const { customer_id: cust_id, contact_id } = customer
  expect(body).toMatchObject({ mail: { cust_id, contact_id } })
})

it('opens a stored mail without its attachments only for those who try again, and sends none before it is there', async () => {
  const args = {
    to: 'buyer@example.com',
    subject: 'with a file',
    files: [new File(['a'], 'a.txt')],
  }
  const first = new MailComposePage(args, () => {})
  await first.start()
  await first.save()
  const [stored] = await findStored(args.subject)
  const existing = await fetchMailById(currentSession(), stored?.id ?? 0)
  const page = new MailComposePage({ type: 'ctEdit', ...(existing && { existing }) }, () => {})
  // A null result leaves it unknown whether the mail has files, which is not the same as having
  // none.
  server.disturb('mail/get-attachments', { body: '{"err_code":0,"result":null}' })
  const loading = page.start()
  // Not awaited yet: `canSend` has to be false while the page is loading.
  expect(page.canSend).toBe(false)
  await loading
  expect([page.loadError, page.canSend]).toEqual(['common.file_download_error', false])
  // The first failure was remembered, so this load goes through with an empty file list.
  await page.start()
  expect([page.loadState, page.files, page.canSend]).toEqual(['ready', [], true])
  server.disturb('mail/get-attachments')
})

it('asks before it sends once more what the server has sent without an answer', async () => {
  const page = await write('sent without an answer')
  await loseAnswer(() => page.sendByServer())
  expect(await findStored('sent without an answer')).toMatchObject([{ sent: '1' }])
  expect(overlay.content?.text).toContain('common.may_have_arrived')
  // No id came back, so the page looks for the mail by the body it handed over, finds it sent and
  // has to ask.
  await page.sendByServer()
  expect(ask.mock.lastCall?.[0].props).toMatchObject({ message: 'mail.send_again' })
})

it('asks before it sends what the server may still be sending', async () => {
  const page = await write('still at work')
  await loseAnswer(() => page.sendByServer())
  // It marks the mail once that has left.
  const [mail] = await findStored('still at work')
  // Puts the record back to the state before it left. The page then recognises its own body in a
  // mail that the server is to send.
  Object.assign(mail ?? {}, { sent: '0', group_id: boxIds.drafts })
  await page.sendMailFromPage()
  const questions = () => ask.mock.calls.map(([{ props }]) => Object(props).message)
  expect(questions()).toContain('mail.send_again')
  // Forgets the page's questions, so that the exact comparison below covers `sendStoredMail`
  // alone.
  ask.mockClear()
  const stored = await fetchMailById(currentSession(), mail?.id ?? 0)
  // The mocked answer is no consent, so nothing is sent. A mail that wasn't found would give
  // undefined and fail here too.
  expect(stored && (await sendStoredMail(stored))).toBe(false)
  expect(questions()).toEqual(['mail.send_again'])
})

it('asks before it sends a draft once more that has been sent from another device', async () => {
  await (await write('on two devices')).save()
  const [draft] = await findStored('on two devices')
  const existing = await fetchMailById(currentSession(), draft?.id ?? 0)
  const args = { to: 'buyer@example.com', subject: 'on two devices', existing } as const
  const page = new MailComposePage({ type: 'ctEdit', ...args }, () => {})
  await page.start()
  // Changes the server's record after the page has loaded, so the page still holds the unsent
  // copy.
  Object.assign(draft ?? {}, { group_id: boxIds.sent, sent: '1' })
  await page.sendMailFromPage()
  expect(ask.mock.lastCall?.[0].props).toMatchObject({ message: 'mail.send_again' })
  // The question was not answered with yes, so no second mail has been stored.
  expect(await findStored('on two devices')).toHaveLength(1)
})

it('leaves no draft of a mail that could not be sent and is given up', async () => {
  const page = await write('given up')
  // The mail server knows nobody of this name, so sending fails after the save has already stored
  // the mail.
  page.to.push({ name: '', address: 'nobody@example.com' })
  await page.sendMailFromPage()
  expect(await findStored('given up')).toHaveLength(1)
  // Answering "no" makes the page look up what its failed try stored and delete it, since it
  // wasn't opened from there.
  expect(await page.confirmLeave()).toBe(true)
  await vi.waitFor(async () => expect(await findStored('given up')).toEqual([]))
})

it('gives an edited draft back what it said when it could not be sent and its changes are given up', async () => {
  const first = new MailComposePage(
    { to: 'buyer@example.com', subject: 'prices', files: [new File(['10'], 'prices.csv')] },
    () => {},
  )
  await first.start()
  await first.save()
  const [draft] = await findStored('prices')
  const existing = await fetchMailById(currentSession(), draft?.id ?? 0)
  if (!existing) throw new Error('no draft')
  const args = { type: 'ctEdit', existing, to: 'buyer@example.com', subject: 'prices' } as const
  const page = new MailComposePage(args, () => {})
  await page.start()
  // A stored mail begins with its own state, unlike a new one with a given body, which counts as
  // changed from the start.
  expect(page.isChanged).toBe(false)
  const { sendingAccount } = page
  // The account is part of the state of a stored mail, but not of a new one.
  page.sendingAccount = undefined
  expect(page.isChanged).toBe(true)
  page.sendingAccount = sendingAccount
  // As large as the first one.
  page.files = [new File(['12'], 'prices.csv', { lastModified: 1 })]
  // Name and size are equal, two bytes each, so only `lastModified` tells the files apart.
  expect(page.isChanged).toBe(true)
  page.to.push({ name: '', address: 'nobody@example.com' })
  await page.sendMailFromPage()
  const stored = async () => {
    const [file] = server.store.mail.attachmentsOf(existing.id ?? 0)
    const [mail] = await findStored('prices')
    return [server.store.files.get(file?.guid ?? '')?.content.toString(), mail?.to_addr]
  }
  // The send failed, yet the save before it has replaced the file and the recipients.
  expect(await stored()).toEqual(['12', 'buyer@example.com;nobody@example.com'])
  // Of another try the server hears nothing.
  page.files = []
  // This save fails, so the server keeps "12". Giving up must still recognise the mail as the
  // page's own, by the copy it last stored.
  server.disturb('mail/edit', { status: 503 })
  await page.save()
  server.disturb('mail/edit')
  expect(await page.confirmLeave()).toBe(true)
  // The mail was opened for editing, so it isn't deleted but saved once more with what it said
  // when the page loaded.
  expect(await stored()).toEqual(['10', 'buyer@example.com'])
})

it('still tells that a picture got lost when the server has sent the mail', async () => {
  const page = await write('with a picture')
  page.editor.html.setEditorContent('<img src="data:image/png;base64,YQ==">')
  server.disturb('/file/upload/201', { status: 413 })
  await page.sendByServer()
  server.disturb('/file/upload/201')
  // The success toast is left out while a closable overlay shows, or it would replace this
  // warning.
  expect(overlay.content?.text).toContain('public.image_upload_failed')
})

it('goes by the rules and accounts that the server told only after the page had begun', async () => {
  setCurrentSession(await login('demo123', 'demo'))
  const answer = (path: string, result: unknown) =>
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  // Null answers make the page start with neither rules nor accounts.
  for (const path of ['mail/get-control-set', 'mail/get-smtp']) answer(path, null)
  const args = { to: 'buyer@example.com', subject: 'late rules', body: 'ten mugs' }
  const page = new MailComposePage(args, () => {})
  await page.start()
  answer('mail/get-control-set', { force_bcc_addr: 'archive@example.com' })
  server.disturb('mail/get-smtp')
  // Storing loads rules and accounts again when either is missing, and that adds the forced blind
  // copy before the mail is composed.
  await page.save()
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  expect(body).toMatchObject({
    mail: { subject: 'late rules', bcc_addr: 'archive@example.com', account: 'demo@example.com' },
  })
  server.disturb('mail/get-control-set')
})

it('a mail in which nothing is written can be left, whatever its account', async () => {
  const page = new MailComposePage({}, () => {})
  await page.start()
  expect(page.sendingAccount).toBeDefined()
  // The state of a new mail leaves its account out, so this is no change.
  page.sendingAccount = undefined
  expect(page.isChanged).toBe(false)
})

it('files can go without a word', async () => {
  const files = [new File(['a'], 'offer.pdf')]
  const page = new MailComposePage({ to: 'buyer@example.com', subject: 'offer', files }, () => {})
  await page.start()
  // Only a recipient and a subject are required; an empty text doesn't stop the save.
  page.editor.html.setEditorContent('')
  await page.save()
  const { body } = server.requests.findLast(({ path }) => path === 'mail/add') ?? {}
  expect(body).toMatchObject({ mail: { attached: '1' }, attachments: [{ name: 'offer.pdf' }] })
})

it('who is still being typed in when the app ends is not left out', async () => {
  const page = await write('half typed')
  // Sets the text of the field, not the list of recipients, as if the user hadn't finished the
  // entry.
  page.typed.cc = 'lee@mugs.example'
  // The draft is written from a copy of the list with the typed address added, so the field itself
  // stays as it is.
  await page.keepDraft()
  const draft = await composeDrafts().findUnfinished()
  expect(draft).toMatchObject({ subject: 'half typed', cc: 'lee@mugs.example' })
  page.close()
})

it('a mail that was finished in another window is not begun again by who is still asked about it', async () => {
  const page = await write('in two windows')
  await page.keepDraft()
  // Closing releases the draft without ending it, so the list page can still offer it.
  page.close()
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  // Ends the draft while the question is open, then says yes. Later questions get the usual
  // answers again.
  ask.mockImplementationOnce(async () => {
    const draft = await composeDrafts().findUnfinished()
    await composeDrafts().end(draft?.draft ?? '')
    return 'yes'
  })
  await new MailListPage().start()
  await vi.waitFor(() => expect(overlay.content?.text).toBe('mail.changed_meanwhile'))
  expect(push).not.toHaveBeenCalled()
})

it('an address that was hidden where it was chosen stays so, whatever becomes of the mail', async () => {
  const linkemail = 'nobody@example.com'
  const customer = { customer_id: 7, contact_id: 3 }
  // `secret` has the page keep this address hidden, although it is also the recipient.
  const args = { to: linkemail, secret: linkemail, subject: 'hidden', ...customer }
  const page = new MailComposePage(args, () => {})
  const shownIn = ({ rules }: { rules?: MailControlSet | undefined }) =>
    shownMailAddress(rules, linkemail, 1)
  await page.start()
  expect(shownIn(page)).toBe('******')
  await page.sendMailFromPage()
  expect(overlay.content?.text).toContain('nobody here is called ******')
  // The failed send has already stored the mail, so the next save is an edit, and its refusal
  // quotes the address.
  server.disturb('mail/edit', { body: `{"err_code":1,"err_msg":"refused: <${linkemail}>"}` })
  await page.sendByServer()
  expect(overlay.content?.text).toContain('refused: <******>')
  server.disturb('mail/edit')

  // Another device has only the draft, and what the server tells of the customer.
  const answer = (path: string, result: unknown) =>
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  answer('customer/get', { id: 7, operpurview: '0100' })
  answer('customer/contact', [{ linkemail }])
  // The defaults give id 0 if nothing was stored, and the check for an existing mail below then
  // fails the test.
  const [{ id = 0 } = {}] = await findStored('hidden')
  for (const open of [
    (existing: MailRecord) => new MailViewPage(existing, () => {}),
    (existing: MailRecord) => new MailComposePage({ type: 'ctEdit', existing }, () => {}),
  ]) {
    // Hidden addresses are looked up by session, so a new login has to learn this one from the
    // customer's answers.
    setCurrentSession(await login('demo123', 'demo'))
    const existing = await fetchMailById(currentSession(), id)
    if (!existing) throw new Error('no draft')
    const opened = open(existing)
    await opened.start()
    // The record keeps the full address; it is masked only where it is shown.
    expect(existing.to_addr).toContain(linkemail)
    expect(shownIn(opened)).toBe('******')
  }
  for (const path of ['customer/get', 'customer/contact']) server.disturb(path)
})

it('a list of the drafts, and one of the customer, shows what has been written above it', async () => {
  const ofCustomer = new MailListPage({ customer_id: 7 })
  // Both lists are loaded before the mail is written, so it can get into them only by an update.
  await ofCustomer.start()
  const list = new MailListPage()
  await list.prepareBoxes()
  const drafts = list.boxes.mainRootBox?.children.find(({ groupCode }) => groupCode === -3)
  if (!drafts) throw new Error('no drafts')
  await list.openBox(drafts)
  const page = await write('above a list', { customer_id: 7 })
  // After storing, the page fires `MailWritten` with the id of the mail.
  await page.save()
  for (const { rows } of [list, ofCustomer]) {
    const subjects = () => rows.list.rows.map(({ subject }) => subject)
    // The lists may refresh after `save` has resolved, so the rows are read anew until the subject
    // appears.
    await vi.waitFor(() => expect(subjects()).toContain('above a list'))
  }
})
