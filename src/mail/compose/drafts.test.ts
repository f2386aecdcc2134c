/*
 * Saves a draft with two attachments, makes one of them unreadable and checks that findUnfinished
 * still returns the draft with the other.
 */
import { expect, it, vi } from 'vitest'
import { files } from '@/platform/files'
import { composeDrafts } from './drafts'

// query answers without held, which counts as no open window; a draft whose lock is held would be
// passed over.
vi.stubGlobal('navigator', { locks: { request: async () => {}, query: async () => ({}) } })

it('an unfinished mail comes back without what the device has lost of it, and names that', async () => {
  const drafts = composeDrafts()
  const id = drafts.begin()
  // The stroke in the second name must survive, though the name is cut from a path.
  const attachments = ['a.csv', 'offer 3/2026.csv'].map((name) => new File([name], name))
  await drafts.save(id, { subject: 'offer', files: attachments })
  drafts.release(id)
  // Bound before the spy takes its place, so that the other files are really read.
  const read = files.read.bind(files)
  vi.spyOn(files, 'read').mockImplementation(async (folder, path) => {
    if (path.endsWith('a.csv')) throw new Error('unreadable')
    return read(folder, path)
  })
  const found = await drafts.findUnfinished()
  expect(found).toMatchObject({ subject: 'offer', missing: ['a.csv'] })
  expect(found?.files).toMatchObject([{ name: 'offer 3/2026.csv' }])
})
