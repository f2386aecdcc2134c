/*
 * Drives MailViewPage against a sample server whose stored mail and file are changed behind the
 * page's back. One test follows an approval that is noticed when the page starts, the other a
 * forward after the new text failed to load. Both edit the server's own objects and share one
 * signed-in session.
 */
import { expect, it, vi } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { pages } from '@/ui/page-stack/pages'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { fetchMailById } from '../record/fetch-mail'

const server = await connectSampleServer()
await simulateBrowser()
/**
 * Imported after the simulated browser is set up, so that whatever its modules read from the
 * browser while loading is already there.
 */
const { MailViewPage } = await import('./mail-view-page')
setCurrentSession(await login('demo123', 'demo'))

const user = users.find(({ code }) => code === 'demo')
const [stored, other] = user ? await server.store.mail.mailsOf(user) : []

it('a mail that was approved while its list stood open can be sent', async () => {
  Object.assign(other ?? {}, { in_out: '1', group_id: -1, approve_status: '1' })
  const mail = await fetchMailById(currentSession(), other?.id ?? 0)
  if (!mail) throw new Error('no mail')
  const page = new MailViewPage(mail, () => {})
  expect(page.canSend).toBe(false)
  Object.assign(other ?? {}, { approve_status: '2' })
  await page.start()
  // The start doesn't cover this: load calls refreshMail without awaiting it, so the new status
  // may come later.
  await vi.waitUntil(() => page.canSend)
})

it('an answer quotes no text that the mail has lost, though the new one comes late', async () => {
  const push = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
  const mail = stored && (await fetchMailById(currentSession(), stored.id))
  const file = stored && server.store.files.get(stored.file_guid)
  if (!mail || !file) throw new Error('no mail')
  const write = (text: string) => Object.assign(file, { content: Buffer.from(text) })

  write('secret price')
  const page = new MailViewPage(mail, () => {})
  await page.start()
  await vi.waitUntil(() => page.body.html?.includes('secret'))
  // The user has edited it, and its new text doesn't come at once.
  write('offer')
  const path = `/email/view/${mail.id}`
  server.disturb(path, { status: 503 })
  await page.start()
  await vi.waitUntil(() => page.body.loadState === 'failed')
  server.disturb(path)
  // The failed load had already cleared html, so "secret price" can't be quoted. A state of
  // "failed" isn't held back as "loading" is, and the forward has to get "offer" by itself.
  page.actions.find(({ icon }) => icon === 'forward')?.action?.()
  await vi.waitUntil(() => push.mock.calls.length)
  expect(push.mock.lastCall?.[1]).toMatchObject({ body: expect.stringContaining('offer') })
})
