/*
 * Checks by table how file sizes are written and names taken apart, mostly at the limits.
 */
import { expect, it } from 'vitest'
import { formatFileSize, getFileExtension, shortFileName } from './file-names'

// A unit has to be exceeded: 1024 ** 2 bytes are still 1024.0 KB, one byte more makes 1.0 MB.
it.each([
  [undefined, '0 Byte'],
  [0, '0 Byte'],
  [1024, '1024 Byte'],
  [1025, '1.0 KB'],
  [1024 ** 2, '1024.0 KB'],
  [1024 ** 2 + 1, '1.0 MB'],
  [1024 ** 3 + 1, '1.0 GB'],
  [1.5 * 1024 ** 4, '1.5 TB'],
  [2000 * 1024 ** 5, '2000.0 PB'],
])('writes the size %s as %s', (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text)
})

it('writes a size without decimals', () => {
  // 1536 / 1024 is 1.5, which rounds to 2.
  expect(formatFileSize(1536, 0)).toBe('2 KB')
})

it.each([
  [undefined, '', ''],
  ['readme', 'readme', 'readme'],
  ['a.tar.gz', '.gz', 'tar.gz'],
  ['.profile', '.profile', '.profile'],
  ['http://host/x/abc.jpg', '.jpg', 'abc.jpg'],
  ['one.two.three.txt', '.txt', 'three.txt'],
  ['folder.d/', '.d/', ''],
])('finds extension and short name of %s', (path, extension, short) => {
  expect(getFileExtension(path)).toBe(extension)
  expect(shortFileName(path)).toBe(short)
})
