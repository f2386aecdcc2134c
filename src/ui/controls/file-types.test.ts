/*
 * Checks which picture a suffix gets; "pdf" without a dot has no part to look up.
 */
import { expect, test } from 'vitest'
import { fileTypePicture } from './file-types'

test.each([
  ['.docx', 'word'],
  ['.backup.zip', 'zip'],
  ['.tar.gz', 'file'],
  ['.default', 'file'],
  ['pdf', 'file'],
  ['', 'file'],
  ['.folder', 'folder'],
])('%s is drawn as %s', (suffix, picture) => {
  expect(fileTypePicture(suffix)).toBe(picture)
})
