/*
 * Checks when `findRowMistake` takes a required field for unanswered. Each test makes a row with a
 * single field, changes the field and asks again, as `findMistake` looks at the row afresh on each
 * call.
 */
import { expect, test } from 'vitest'
import type { JsonMap } from '@/core/json'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { findRowMistake } from './checks'

function makeField(type: JsonMap, value?: number) {
  const definition = { ...type, field_name: 'days', required: true }
  const row = new RecordRowModel(-1, 1)
  row.rebuildFormFields({ definitions: parseFieldDefinitions([definition]), data: { days: value } })
  const [field] = row.fields
  if (!field) throw new Error('no field')
  return { field, findMistake: () => findRowMistake(row, 'Contract')?.message }
}

test('a required whole number is 0 from the start, which is an answer only if somebody has given it', () => {
  // The text is "0" and nobody has assigned it, so it counts as missing.
  const { field, findMistake } = makeField({ sys_type: 'int' }, 0)
  expect(findMistake()).toBe('common.table_field_value_required')
  // The value stays 0; what changes is that somebody has entered it.
  field.enterText('0')
  expect(findMistake()).toBeUndefined()
  field.clearInput()
  expect(findMistake()).toBe('common.table_field_value_required')
})

test('a choice is an answer, whatever its number', () => {
  const { field, findMistake } = makeField({ sys_type: 'int' }, 0)
  // Nothing is entered here: offering the choice that belongs to the value is enough.
  field.offer([{ key: '0', text: 'before discount' }])
  expect(findMistake()).toBeUndefined()
  field.clearInput()
  expect(findMistake()).toBe('common.table_field_value_required')
})

test('a required picture must be there, and so must a choice in a column for flags', () => {
  const picture = makeField({ sys_type: 'image' })
  expect(picture.findMistake()).toBe('common.table_field_value_required')
  // Bytes have no text, so the check must accept them before it looks for one.
  picture.field.enterValue(new Uint8Array([1]))
  expect(picture.findMistake()).toBeUndefined()
  const choice = makeField({ sys_type: 'char', dict_name: 'DictUser' })
  expect(choice.findMistake()).toBe('common.table_field_value_required')
  // Without a list to choose from, the same column is no longer missed when empty.
  expect(makeField({ sys_type: 'char' }).findMistake()).toBeUndefined()
})
