/*
 * Checks what an answer or a forwarded mail takes to the compose page: its recipients, its
 * customer, and whether the page opens at all. A spy that resolves to undefined replaces
 * pages.push, so answerMail ends there and the arguments it passed can be read.
 */
import { expect, it, vi } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { parseMailRecord } from '../record/mail-record'

const server = await connectSampleServer()
await simulateBrowser()
/**
 * Imported only now, since a static import would run before the simulated browser is set up.
 */
const { answerMail } = await import('./answer')
setCurrentSession(await login('demo123', 'demo'))

it('passes on no mail whose text did not come', async () => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  server.disturb('/email/view/1', { loseAnswer: true })
  await answerMail(parseMailRecord({ id: 1 }), 'forward')
  expect(overlay.content?.text).toBe('common.request_error')
  expect(push).not.toHaveBeenCalled()
})

// Case is ignored when addresses are compared, so the first row keeps the sender's name; the list
// in the third differs from his address and is used whole.
it.each([
  ['ann@shop.example', '"Ann" <Ann@shop.example>'],
  ['office@shop.example', 'office@shop.example'],
  ['ann@shop.example;ben@shop.example', 'ann@shop.example;ben@shop.example'],
  ['', '"Ann" <Ann@shop.example>'],
])('a mail with answers to %j is answered to %s', async (reply_addr, to) => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  const mail = { in_out: '0', from_addr: '"Ann" <Ann@shop.example>', reply_addr }
  // An empty body counts as known, so none is loaded.
  await answerMail(parseMailRecord(mail), 'reply', { body: '' })
  expect(push).toHaveBeenCalledWith('/mail/compose', expect.objectContaining({ to }))
})

it('an answer belongs to the customer under whom others have filed the mail meanwhile', async () => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  const user = users.find(({ code }) => code === 'demo')
  const [stored] = user ? await server.store.mail.mailsOf(user) : []
  if (!stored) throw new Error('no mail')
  Object.assign(stored, { cust_id: 13, contact_id: 7 })
  // The copy handed over still says customer 1 and contact 2; the record fetched by its id says 13
  // and 7, and wins.
  await answerMail(parseMailRecord({ ...stored, cust_id: 1, contact_id: 2 }), 'reply', { body: '' })
  const now = { customer_id: 13, contact_id: 7 }
  expect(push).toHaveBeenCalledWith('/mail/compose', expect.objectContaining(now))
})
