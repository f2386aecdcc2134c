import { expect, test } from 'vitest'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { findRowMistake } from './checks'

function makeField() {
  const definition = { field_name: 'days', sys_type: 'int', required: true }
  const row = new RecordRowModel(-1, 1)
  row.rebuildFormFields({ definitions: parseFieldDefinitions([definition]), data: { days: 0 } })
  const [field] = row.fields
  if (!field) throw new Error('no field')
  return { field, findMistake: () => findRowMistake(row, 'Contract')?.message }
}

test('a required whole number is 0 from the start, which is an answer only if somebody has given it', () => {
  const { field, findMistake } = makeField()
  expect(findMistake()).toBe('common.table_field_value_required')
  field.enterText('0')
  expect(findMistake()).toBeUndefined()
  field.clearInput()
  expect(findMistake()).toBe('common.table_field_value_required')
})

test('a choice is an answer, whatever its number', () => {
  const { field, findMistake } = makeField()
  field.offer([{ key: '0', text: 'before discount' }])
  expect(findMistake()).toBeUndefined()
  field.clearInput()
  expect(findMistake()).toBe('common.table_field_value_required')
})
