/*
 * Checks how attachments are listed and fetched, with prepared answers in place of the sample
 * server's own. The main point is the difference between a file that is lost, which is named, and
 * a request that fails, which must stop the whole load. The rest is about pictures in mails
 * without HTML and about lists that come back empty.
 */
import { expect, it } from 'vitest'
import { login, setCurrentSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { parseMailRecord } from '../record/mail-record'
import { loadMailAttachments, loadSourceAttachments, mayHaveFiles } from './mail-files'

const server = await connectSampleServer()
setCurrentSession(await login('demo123', 'demo'))

it('asks again for the attachments of a mail that had none yet', async () => {
  const mail = parseMailRecord({ id: 1 })
  // The first answer is empty and leaves attachments unset, so the second load asks again and
  // finds a file. The third returns early, so its empty answer can't replace what was found.
  const answers = [[], [{ name: 'a.csv' }], []]
  for (const result of answers) {
    server.disturb('mail/get-attachments', { body: JSON.stringify({ err_code: 0, result }) })
    await loadMailAttachments(mail)
  }
  expect(mail.attachments).toMatchObject([{ name: 'a.csv' }])
})

it('names an attachment that the server has lost, and fails where only the way to it breaks', async () => {
  const result = ['a.csv', 'b.csv'].map((name) => ({ name, url: `/files/${name}`, is_atta: '1' }))
  server.disturb('mail/get-attachments', { body: JSON.stringify({ err_code: 0, result }) })
  // Only a.csv gets contents; b.csv is listed but can't be found, so its name ends up among the
  // missing.
  server.disturb('/files/a.csv', { body: '1,2' })
  const { signal } = new AbortController()
  const mail = parseMailRecord({ id: 1, attached: '1' })
  const { files, missing } = await loadSourceAttachments(mail, signal)
  expect([files.map(({ name }) => name), missing]).toEqual([['a.csv'], ['b.csv']])

  // A lost answer and a 503 say nothing about whether the file exists, so both reject. Naming it
  // as missing would drop a file that another try may bring.
  server.disturb('/files/b.csv', { loseAnswer: true })
  await expect(loadSourceAttachments(mail, signal)).rejects.toThrow('common.request_error')
  server.disturb('/files/b.csv', { status: 503 })
  await expect(loadSourceAttachments(mail, signal)).rejects.toThrow('common.request_exception')
})

it('a photo that came with a mere text shows below it, and goes along when the mail is passed on', async () => {
  const photo = { name: 'damage.jpg', url: '/files/damage.jpg', is_atta: '0' }
  const answer = { body: JSON.stringify({ err_code: 0, result: [photo] }) }
  server.disturb('mail/get-attachments', answer)
  server.disturb(photo.url, { body: 'photo' })
  // Neither attached nor is_atta speaks for the photo. It counts because the mail is received,
  // with in_out "0", and has content_type "1".
  const mail = parseMailRecord({ id: 1, in_out: '0', content_type: '1', attached: '0' })
  expect(mayHaveFiles(mail)).toBe(true)
  await loadMailAttachments(mail)
  expect(mail.attachments).toMatchObject([{ name: photo.name }])
  // Has to come before the next load, whose requests would then be the last ones.
  expect(server.requests.at(-1)?.body).toMatchObject({ include_image: true })
  const { files } = await loadSourceAttachments(mail, new AbortController().signal)
  expect(files.map(({ name }) => name)).toEqual([photo.name])
})

// The first row has a flag but an empty list, so a general caption stands for the unknown files.
// In the second the list isn't empty, so nothing is missing, though the logo isn't an attachment
// to pass on.
it.each([
  ['1', [], ['common.attachment_file']],
  ['1', [{ name: 'logo.png', is_atta: '0' }], []],
  ['0', [], []],
])(
  'tells when a mail has attachments and the server lists none: %#',
  async (attached, result, missing) => {
    server.disturb('mail/get-attachments', { body: JSON.stringify({ err_code: 0, result }) })
    const mail = parseMailRecord({ id: 1, attached })
    const loaded = await loadSourceAttachments(mail, new AbortController().signal)
    // The two go together here because no file is fetched. A listed file that is lost would be
    // named while isUnknown stays false.
    expect(loaded).toEqual({ files: [], missing, isUnknown: missing.length > 0 })
  },
)
