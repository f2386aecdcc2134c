import { expect, test } from 'vitest'
import { validateInteger32, validateRequired } from './index'

test.each([undefined, null, false, '', [], {}])('%j does not fill a required field', (value) => {
  expect(validateRequired(value)).toBe('common.field_required')
})

test.each([' ', 0, true, [0], { id: 1 }, new Date(0)])('%j fills a required field', (value) => {
  expect(validateRequired(value)).toBeUndefined()
})

test.each([
  ['', true],
  ['70000', true],
  ['2147483647', true],
  ['2147483648', false],
  ['-2147483648', true],
  ['-2147483649', false],
  ['1.5', false],
  ['0x10', false],
  ['port', false],
])('%j reads as an integer of 32 bits: %s', (text, passes) => {
  expect(validateInteger32(text)).toBe(passes ? undefined : 'common.integer_required')
})
