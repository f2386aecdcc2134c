/*
 * Checks the form in which field values are saved, on rows built from bare definitions. `toBe`
 * compares strictly, so the number 5 and the text '5' count as different results.
 */
import { expect, test } from 'vitest'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { getFieldTypedValue, toCustomField } from './saved-value'

// Several keys stay text, but '1;' loses its separator and becomes the number 1. 9007199254740993
// is beyond the safe integers and would be rounded as a number, so it stays text too.
test.each([
  ['int', '5', 5],
  ['int', '1;2', '1;2'],
  ['int', '1;4;', '1;4'],
  ['int', '1;', 1],
  ['int', '9007199254740993', '9007199254740993'],
  ['int', 'Ningbo', 0],
  ['int', undefined, 0],
  ['decimal', '7.25', 7.25],
  ['bit', 'true', '1'],
  ['bit', undefined, '0'],
  ['char', '3', '3'],
  ['datetime', undefined, null],
  ['nvarchar', undefined, ''],
])('a field of type %s that holds %j is saved as %j', (sys_type, value, saved) => {
  const row = new RecordRowModel(1, 1)
  const definitions = parseFieldDefinitions([{ field_name: 'x', sys_type, dict_name: 'DictX' }])
  row.rebuildFormFields({ definitions, data: { x: value } })
  const field = row.findFormField('x')
  expect(field && getFieldTypedValue(field)).toBe(saved)
})

test('a custom picture that was removed is saved as an empty text, one that never was as null', () => {
  const row = new RecordRowModel(1, 1)
  const definitions = parseFieldDefinitions([{ field_name: 'photo', sys_type: 'image' }])
  row.rebuildFormFields({ definitions, data: {} })
  const field = row.findFormField('photo')
  expect(field && toCustomField(field)).toEqual({ name: 'photo', value: null })
  // Entering a picture and then nothing leaves the field assigned, which alone tells "removed"
  // from "never there".
  field?.enterValue(new Uint8Array([1]))
  field?.enterValue(undefined)
  expect(field && toCustomField(field)).toEqual({ name: 'photo', value: '' })
})
