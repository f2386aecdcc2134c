/*
 * Checks the value that a contact field is saved with, by building a row of one field from a
 * definition and raw data and normalizing it.
 */
import { expect, test } from 'vitest'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { normalizeContactFields } from './contact-fields'

// A flag that is not set becomes 0 for isfinished, but null for reminded.
test.each([
  ['isbreak', 'TRUE', '1'],
  ['isbreak', 'false', '0'],
  ['isbreak', '2', '2'],
  ['isfinished', '1', 1],
  ['isfinished', undefined, 0],
  ['reminded', 'true', '1'],
  ['reminded', undefined, null],
  ['linkemail', 'a@x.de; b@x.de;', 'a@x.de;b@x.de'],
])('%s of a contact that holds %j is saved as %j', (field_name, value, saved) => {
  const row = new RecordRowModel(1, 1)
  const definitions = parseFieldDefinitions([{ field_name, sys_type: 'nvarchar' }])
  row.rebuildFormFields({ definitions, data: { [field_name]: value } })
  expect(normalizeContactFields(row)).toEqual({ [field_name]: saved })
})
