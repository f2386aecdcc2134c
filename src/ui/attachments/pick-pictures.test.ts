/*
 * Checks that pickPictures judges files by their bytes and not by their names. The picker is
 * mocked, so the list passes straight to the conversion.
 */
import { expect, test, vi } from 'vitest'
import { pickFiles } from '@/platform/pickers'
import { overlay } from '@/ui/overlay'
import { pickPictures } from './index'

vi.mock('@/platform/pickers', () => ({ pickFiles: vi.fn(), mostPictures: Infinity }))

test('a picture that nobody could see is named and left out, whatever its name says', async () => {
  // Latin-1 keeps the first character a single byte; as UTF-8 text it would become two and spoil
  // the PNG signature.
  const png = new File(
    ['\u0089PNG'].map((text) => Buffer.from(text, 'latin1')),
    'plan.png',
  )
  const drawing = new File(['<svg/>'], 'logo.svg')
  const photo = new File(['\0\0\0\u0018ftypheic'], 'IMG_1.jpg', { type: 'image/jpeg' })
  vi.mocked(pickFiles).mockResolvedValue([png, photo, drawing])
  expect(await pickPictures(true)).toEqual([png, drawing])
  expect(overlay.content?.text).toBe('IMG_1.jpg\ncommon.picture_unreadable')
})
