/*
 * Follows a bill's file from upload to removal, by its edit state and by the map that a save
 * sends. Both tests apply the same upload answer. The session set before each test supplies the
 * host and the user name that the first one expects.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setCurrentSession, UserSession } from '@/core/session'
import { BillFile, type FileEditState } from './bill-file'

const uploaded = {
  name: 'Contract.pdf',
  guid: 'g1',
  size: 12,
  suffix: '.pdf',
  date: undefined,
  url: 'file/download/1/g1',
  thumb_url: '',
}

beforeEach(() => {
  const session = new UserSession({ host: '10.0.0.1', port: 80 })
  session.userName = '001'
  setCurrentSession(session)
})

test('takes over what the server says of an upload, and saves it', () => {
  // Months count from 0, so 4 is May. The upload has no date, and both expected times come from
  // this clock.
  vi.useFakeTimers({ now: new Date(2024, 4, 3, 10, 30) })
  const onUploaded = vi.fn()
  const attachment = new BillFile('file', { rec_guid: 'r1', onUploaded })
  attachment.applyUploadResult(uploaded)
  expect(attachment.editState).toBe('added')
  vi.useRealTimers()

  expect(onUploaded).toHaveBeenCalledExactlyOnceWith(attachment)
  const url = 'http://10.0.0.1:80/file/download/1/g1'
  expect(attachment).toMatchObject({ url, thumb_url: url })
  expect(attachment.attachmentToMap()).toEqual({
    id: null,
    catalog_id: null,
    guid: 'g1',
    type: 1,
    name: 'Contract.pdf',
    suffix: '.pdf',
    remark: '',
    rec_guid: 'r1',
    size: 12,
    created_by: '001',
    edited_by: '001',
    file_date: '2024-05-03 10:30:00',
    edited_at: '2024-05-03 10:30:00',
    default: false,
    catalog: '',
    source: null,
  })
  // Without a guid from the server the file gets one of 8 digits and 32 hexadecimal ones.
  attachment.applyUploadResult({ ...uploaded, guid: '' })
  expect(attachment.guid).toMatch(/^\d{8}[\da-f]{32}$/)
})

test.each<[before: FileEditState, after: FileEditState]>([
  ['unchanged', 'removed'],
  ['changed', 'removed'],
  ['removed', 'removed'],
  ['added', 'dropped'],
  ['dropped', 'dropped'],
])('removing a file that is %s', (before, after) => {
  const onRemoved = vi.fn()
  const attachment = new BillFile('picture', { id: 7, onRemoved })
  attachment.applyUploadResult(uploaded)
  // Set only after the upload, which has just made the state `added` and would overwrite any
  // earlier one.
  attachment.editState = before
  attachment.markAttachmentRemoved()
  expect(attachment).toMatchObject({ editState: after, url: '', name: '', size: 0 })
  expect(onRemoved).toHaveBeenCalledOnce()
  if (after === 'removed') expect(attachment.attachmentToMap()).toEqual({ id: 7 })
})
