/*
 * Runs the field checks on tables of sample values and expects translation keys as messages, so it
 * relies on translateKey giving back the bare key here.
 */
import { expect, test } from 'vitest'
import { checkDecimalScale, checkNumberText, validateEmailList, validateRequired } from './index'

test.each([undefined, null, false, '', [], {}])('%j does not fill a required field', (value) => {
  expect(validateRequired(value)).toBe('common.field_required')
})

// Zero counts as entered although false does not, and a lone blank is not trimmed away.
test.each([' ', 0, true, [0], { id: 1 }, new Date(0)])('%j fills a required field', (value) => {
  expect(validateRequired(value)).toBeUndefined()
})

test.each([
  ['', true],
  ['12.5', true],
  ['1,234.50', true],
  ['999999999', true],
  ['1000000000', false],
  ['-1000000000', false],
  ['1,23', true],
  ['1,23,4', false],
  ['abc', false],
])('%j reads as a number: %s', (text, passes) => {
  expect(checkNumberText(text)).toBe(passes ? undefined : 'common.number_required')
})

// Rounded to 6 decimals, 0.1234567 becomes 0.123457 and is refused, while 0.1234560 keeps its
// value.
test.each([
  ['1.23', 2, true],
  ['1.2300', 2, true],
  ['1.234', 2, false],
  ['0.10001', 2, false],
  ['1,234.5', 2, true],
  ['0.1234567', 6, false],
  ['0.1234560', 6, true],
  ['', 2, true],
])('%j has no more than %i decimals: %s', (text, decimals, passes) => {
  expect(checkDecimalScale(text, decimals)).toBe(passes ? undefined : 'common.number_scale')
})

// A separator at the end leaves an empty last part, which is no address.
test.each([
  ['', true],
  ['a.b@x.example', true],
  ['a@x.example; b@y.example,c@z.example', true],
  ['a@x', false],
  ['a b@x.example', false],
  ['a@x.example;', false],
])('%j reads as addresses: %s', (text, passes) => {
  expect(validateEmailList(text)).toBe(passes ? undefined : 'common.mail_invalid')
})
