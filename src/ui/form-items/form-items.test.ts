/*
 * Checks how form fields turn a given value into text, when they tell of a problem, and which
 * texts pass as whole numbers of 32 bits. Messages are compared by their keys, so translateKey has
 * to answer the key itself here.
 */
import { expect, test } from 'vitest'
import {
  checkFormItems,
  DateFormItem,
  NumberFormItem,
  TextFormItem,
  validateInteger,
} from './form-items'

const required = (text: string) => (text ? undefined : 'required')

test.each([
  [TextFormItem, undefined, ''],
  [NumberFormItem, 3, '3'],
  [DateFormItem, '2024-05-01 10:20:30', '2024-05-01'],
  [DateFormItem, new Date(2024, 4, 1), '2024-05-01'],
  [DateFormItem, 'soon', ''],
])('%o shows %s as "%s"', (Item, value, text) => {
  expect(new Item({ label: '', value }).text).toBe(text)
})

test('problems show after the first check and go when the field is right', () => {
  const changes: string[] = []
  const item = new NumberFormItem({
    label: 'Days',
    checks: [required],
    onChange: (text) => changes.push(text),
  })
  expect(item.problem).toBeUndefined()
  expect(checkFormItems([item])).toBe(false)
  expect(item.problem).toBe('required')
  // This passes `required` and fails in validateInteger, which NumberFormItem puts before the
  // checks it is given.
  item.change('3.5')
  expect(item.problem).toBe('common.integer_required')
  item.change('3')
  expect(item.problem).toBeUndefined()
  expect(changes).toEqual(['3.5', '3'])
  item.change('')
  // The empty text is wrong again, but checkFormItems passes over a hidden field without calling
  // its check.
  item.shown = false
  expect(checkFormItems([item])).toBe(true)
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
  expect(validateInteger(text)).toBe(passes ? undefined : 'common.integer_required')
})
