/*
 * Checks that number, boolean and text flags of a default picture are saved as "1" or "0", and
 * that the guid alone gives an address.
 */
import { expect, it } from 'vitest'
import { productImageFromMap } from './product-picture'

it.each([
  ['1', '1'],
  [1, '1'],
  [true, '1'],
  ['0', '0'],
  [false, '0'],
])('a picture that is the default by %j is saved with %j', (isdefault, saved) => {
  const picture = productImageFromMap({ productimageid: 1, isdefault })
  expect(picture.productImageToMap()).toMatchObject({ isdefault: saved })
})

it('a picture is found by its guid where the server does not tell its address', () => {
  const address = '/file/download/501/g-1'
  const { url, thumb_url } = productImageFromMap({ productimageid: 1, imageguid: 'g-1' })
  // With no thumbnail in the row, thumb_url takes url.
  expect([url, thumb_url]).toEqual([address, address])
})
