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
