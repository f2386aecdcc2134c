/*
 * Checks that a value which a table has stored in its own way is still recognised when the same
 * raw value comes in through an import.
 */
import { expect, test } from 'vitest'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RowModels } from '@/forms/record/row-models'
import { checkImportRowAgainstTable } from './row-check'

test.each([
  ['bit', true],
  ['bit', '1'],
  ['decimal', '1.5000'],
  ['datetime', '2026-03-01T00:00:00'],
  ['nvarchar', 'K1097'],
  ['int', null],
])('a row is known again by its %s %j', (sys_type, value) => {
  const fields = parseFieldDefinitions([{ field_name: 'Mark', sys_type }])
  const table = new RowModels(1, () => ({ definitions: fields }))
  table.putRowFromMap({ mark: value })
  const mapping = { source: 'origin', target: 'mark', fixed: undefined }
  const records = [...table.rows.values()].map(({ data }) => data)
  // The first mark objects when the values agree and the second when they differ, so one equal
  // value has to give opposite answers.
  const check = (marks: { exists_check: boolean; same_check: boolean }) =>
    checkImportRowAgainstTable([{ ...mapping, ...marks }], { origin: value }, fields, () => records)
      ?.message
  expect(check({ exists_check: true, same_check: false })).toBe('common.import_check_duplicate')
  expect(check({ exists_check: false, same_check: true })).toBeUndefined()
})
