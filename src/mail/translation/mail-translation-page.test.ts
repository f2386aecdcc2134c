import { expect, it } from 'vitest'
import { currentSession, login, setCurrentSession } from '@/core/session'
import { users } from '../../../sample-server/data/users.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { fetchMailById } from '../record/fetch-mail'

const server = await connectSampleServer()
await simulateBrowser()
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
  Object.assign(file, { content: Buffer.from(content) })

  const page = new MailTranslationPage(mail)
  await page.start()
  expect(page.source).toContain(`\t${link}`)
  expect(page.translated).toContain(`\t${link}`)
  // The word before it, and the link in two pieces.
  expect(server.requests.filter(({ path }) => path === '/translate')).toHaveLength(3)
})
