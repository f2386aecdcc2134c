import { expect, it } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { fetchMailById } from '../record/fetch-mail'
import { updateOwningCustomer } from './customer-links'

const server = await connectSampleServer()
const session = await login('demo123', 'demo')
await startSignedInSession(session)

it.each([
  ['knows nobody', { err_code: 0, result: null }],
  ['refuses', { err_code: 1, err_msg: 'no' }],
])('a mail keeps its customer when the server %s', async (_, answer) => {
  const user = users.find(({ code }) => code === 'demo')
  const mails = user ? await server.store.mail.mailsOf(user) : []
  const stored = mails.find(({ in_out, cust_id }) => in_out === '0' && Number(cust_id) > 0)
  const mail = stored && (await fetchMailById(session, stored.id))
  if (!mail) throw new Error('no mail of a customer')
  const before = { ...mail }
  server.disturb('mail/update-customer-contact', { body: JSON.stringify(answer) })
  await updateOwningCustomer(mail)
  expect(overlay.snackBar || overlay.content?.text).toBe('mail.no_match')
  expect(mail).toEqual(before)
})
