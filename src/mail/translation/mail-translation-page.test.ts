/*
 * Lets the translation page work against the sample server and checks the text it shows and the
 * requests it makes. The server, the simulated browser and the session are set up once and shared,
 * so answers replaced for one case must be reset before the next.
 */
import { expect, it } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { fetchMailById } from '../record/fetch-mail'
import { parseMailRecord } from '../record/mail-record'

const server = await connectSampleServer()
await simulateBrowser()
/**
 * Loaded here because a static import would run before the simulated browser exists.
 */
const { MailTranslationPage } = await import('./mail-translation-page')
setCurrentSession(await login('demo123', 'demo'))

it('never asks for the translation of nothing, though a link fills a cell of a table', async () => {
  const user = users.find(({ code }) => code === 'demo')
  const [stored] = user ? await server.store.mail.mailsOf(user) : []
  const mail = stored && (await fetchMailById(currentSession(), stored.id))
  const file = stored && server.store.files.get(stored.file_guid)
  if (!mail || !file) throw new Error('no mail')
  const link = `https://example.com/${'x'.repeat(600)}`
  const content = `<p>Offer</p><table><tr><td>${link}</td></tr></table>`
  // Changes the stored file in place, so that the server hands out this content for the mail.
  Object.assign(file, { content: Buffer.from(content) })

  const page = new MailTranslationPage(mail)
  await page.start()
  expect(page.source).toContain(`\t${link}`)
  // The tab marks the table cell. Three requests leave none for a piece that holds only the tab.
  expect(page.translated).toContain(`\t${link}`)
  // The word before it, and the link in two pieces.
  expect(server.requests.filter(({ path }) => path === '/translate')).toHaveLength(3)
})

// The first case has three lines but only two translations: the blank line must come back without
// one. In the second, one entry is a bare object instead of a list, and its text must still be
// joined to the others.
it.each([
  [
    '<p>Dear Ms Shen,</p><p><br></p><p>500 mugs.</p>',
    [[{ tgt: '沈女士：' }], [{ tgt: '500 只杯子。' }]],
    '沈女士：\n\n500 只杯子。',
  ],
  ['<p>One. Two.</p>', [[{ tgt: 'A' }, { tgt: 'B' }], { tgt: 'C' }], 'ABC'],
])('keeps the lines of %s', async (html, translateResult, translated) => {
  server.disturb('/email/view/1', { body: html })
  server.disturb('/translate', { body: JSON.stringify({ errorCode: 0, translateResult }) })
  const page = new MailTranslationPage(parseMailRecord({ id: 1 }))
  await page.start()
  // Before the check, since a failing `expect` would skip it.
  for (const path of ['/email/view/1', '/translate']) server.disturb(path)
  expect(page.translated).toBe(translated)
})
