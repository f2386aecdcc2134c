import { expect, test } from 'vitest'
import { checkFormItems, DateFormItem, NumberFormItem, TextFormItem } from './form-items'

const required = (text: string) => (text ? undefined : 'required')
const wholeNumber = (text: string) => (/^\d*$/.test(text) ? undefined : 'whole number')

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
    checks: [wholeNumber, required],
    onChange: (text) => changes.push(text),
  })
  expect(item.problem).toBeUndefined()
  expect(checkFormItems([item])).toBe(false)
  expect(item.problem).toBe('required')
  item.change('3.5')
  expect(item.problem).toBe('whole number')
  item.change('3')
  expect(item.problem).toBeUndefined()
  expect(changes).toEqual(['3.5', '3'])
  item.change('')
  item.shown = false
  expect(checkFormItems([item])).toBe(true)
})
