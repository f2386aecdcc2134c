/*
 * Runs the linking of mails to customers against a sample server, from the request sent to the
 * fields changed in the mail. Server, session and spies are shared by the tests, so what one does
 * to the store or to an answer can reach the next. Pages and the dictionary picker are replaced,
 * since nobody is there to fill them in. Most checks compare the caller's own mail, which the
 * actions change in place.
 */
import { expect, it, vi } from 'vitest'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { login, startSignedInSession } from '@/core/session'
import { pickDictionaryItems } from '@/dict/picker'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { fetchMailById } from '../record/fetch-mail'
import type { MailRecord } from '../record/mail-record'
import { addAsContact, addAsCustomer, updateOwningCustomer } from './customer-links'

// Only the picker itself is replaced; the module's other exports stay real.
vi.mock('@/dict/picker', async (load) => ({
  ...(await load<object>()),
  pickDictionaryItems: vi.fn(),
}))

const server = await connectSampleServer()
const session = await login('demo123', 'demo')
await startSignedInSession(session)

/**
 * Takes a received mail from the store but returns it as the client fetches it, so changing the
 * result leaves the server's copy alone.
 */
async function findCustomerMail() {
  const user = users.find(({ code }) => code === 'demo')
  const mails = user ? await server.store.mail.mailsOf(user) : []
  const stored = mails.find(({ in_out, cust_id }) => in_out === '0' && Number(cust_id) > 0)
  const mail = stored && (await fetchMailById(session, stored.id))
  if (!mail) throw new Error('no mail of a customer')
  return mail
}

/** Takes a mail off its customer, on the server and in a row. */
function forget(mail: MailRecord) {
  // Both copies must change: the filing reads the mail anew and stops with
  // 'mail.changed_meanwhile' if the server still has a customer for it.
  const nobody = { cust_id: 0, contact_id: 0 }
  Object.assign(server.store.mail.findAny(mail.id ?? 0) ?? {}, nobody)
  return Object.assign(mail, nobody)
}

it.each([
  ['knows nobody', { err_code: 0, result: null }],
  ['refuses', { err_code: 1, err_msg: 'no' }],
])('a mail keeps its customer when the server %s', async (_, answer) => {
  const mail = await findCustomerMail()
  // A copy, as linkMail would write into the mail itself.
  const before = { ...mail }
  server.disturb('mail/update-customer-contact', { body: JSON.stringify(answer) })
  await updateOwningCustomer(mail)
  expect(overlay.snackBar || overlay.content?.text).toBe('mail.no_match')
  expect(mail).toEqual(before)
})

it('a mail goes to the customer behind the platform that sent it, and leaves the old names', async () => {
  const mail = await findCustomerMail()
  mail.reply_addr = 'buyer@shop.example'
  const answer = (path: string, result: unknown) =>
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  // Type 1 on the account whose address equals mail.account makes findCounterpart take reply_addr
  // instead of from_addr.
  answer('mail/get-pop3', [{ email_addr: mail.account, email_from_type: 1 }])
  answer('mail/get-merge-rule', { id: 0, cust_id: 99, link_id: 3 })
  answer('mail/update-customer-contact', { customer_id: 99, contact_id: 3, customer_name: 'Shop' })
  await updateOwningCustomer(mail)
  const asked = server.requests.findLast(({ path }) => path === 'mail/get-merge-rule')
  expect(asked?.body).toMatchObject({ email: 'buyer@shop.example' })
  // The answer brings no short name. As 99 is not the former customer, the old one is cleared
  // rather than kept.
  expect(mail).toMatchObject({ cust_id: 99, customer_name: 'Shop', customer_short_name: null })
})

it.each([
  ['a sender with a name', { from_addr: ' "Li, Wei" <li@shop.example> ' }, 'li@shop.example'],
  ['a bare sender', { from_addr: 'li@shop.example' }, 'li@shop.example'],
  [
    'a recipient of a written mail',
    { in_out: '1', to_addr: 'Wei <wei@shop.example>' },
    'wei@shop.example',
  ],
])('%s becomes a new customer, once he is saved', async (_, from, email) => {
  const mail = Object.assign(forget(await findCustomerMail()), from)
  // The server's list of requests grows through the whole file, so only the difference between two
  // counts tells anything.
  const linked = () =>
    server.requests.filter(({ path }) => path === 'mail/update-customer-contact').length
  const before = linked()
  // The page opens and closes without reporting a saved record, so no customer may be linked.
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  await addAsCustomer(mail)
  expect(linked()).toBe(before)

  // Now the page reports customer 88 to its opener, as it would after saving.
  push.mockImplementation(async (_route, args) => {
    if (args instanceof BillEditRouteArgs) args.opener?.onRecordSaved(88, {})
    return undefined
  })
  server.disturb('mail/update-customer-contact', {
    body: JSON.stringify({ err_code: 0, result: { customer_id: 88, contact_id: 5 } }),
  })
  await addAsCustomer(mail)
  // The new contact has no id yet, hence null; the guid tells the server which one is meant.
  expect(server.requests.at(-1)?.body).toMatchObject({
    mail_id: mail.id,
    customer_id: 88,
    contact_id: null,
    email,
    guid: expect.any(String),
  })
  expect(mail).toMatchObject({ cust_id: 88, contact_id: 5 })

  // Whoever heard nothing of it would put him on file once more.
  server.disturb('mail/update-customer-contact', { loseAnswer: true })
  // The canned answer changed only the mail here, not the server's copy, so the filing gets as far
  // as linking again. That call has no catch around it, and the failure reaches the caller.
  await expect(addAsCustomer(mail)).rejects.toThrow('common.request_error')
})

it('the sender of an earlier mail is no second time put on file at the same customer', async () => {
  server.disturb('mail/update-customer-contact')
  const mail = await findCustomerMail()
  const { cust_id, contact_id } = mail
  forget(mail)
  // The user picks the very customer the mail had, where findContact then meets the sender's
  // address.
  const chosen = { key: `${cust_id}`, value: '', filter: '' }
  vi.mocked(pickDictionaryItems).mockResolvedValue([chosen])
  // The spy of the test before is handed back with its calls, which would spoil the counts below.
  const push = vi.spyOn(pages, 'push').mockClear()
  server.disturb('mail/update-customer-contact', { body: '{"err_code":1,"err_msg":"closed"}' })
  await addAsContact(mail)
  expect(overlay.snackBar || overlay.content?.text).toBe('closed')
  server.disturb('mail/update-customer-contact')
  await addAsContact(mail)
  expect(push).not.toHaveBeenCalled()
  expect(mail).toMatchObject({ cust_id, contact_id })
  // The link just made has to be undone first. No contact has this address, so findContact gives 0
  // and the edit page opens.
  await addAsContact({ ...forget(mail), from_addr: 'New <new@shop.example>' })
  expect(push).toHaveBeenCalledOnce()
})

it('whom others have put on file meanwhile becomes no second customer', async () => {
  const mail = await findCustomerMail()
  const { cust_id } = mail
  const push = vi.spyOn(pages, 'push').mockClear()
  // Only the client's copy loses its customer, unlike with forget; the server's still has one, and
  // it is taken over.
  mail.cust_id = 0
  await addAsCustomer(mail)
  expect(push).not.toHaveBeenCalled()
  expect([mail.cust_id, overlay.content?.text]).toEqual([cust_id, 'mail.changed_meanwhile'])
})
