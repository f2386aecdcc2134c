/*
 * Checks how the width of a table is shared among columns, from definitions through their
 * preferred widths to the final ones.
 */
import { expect, test } from 'vitest'
import { FieldDefinition } from '../fields/definition'
import { computeGridColumnWidths, preferredFieldWidth, titleWidth } from './column-widths'

const date = new FieldDefinition({ sys_type: 'datetime', control_type: 31 })
const dateTime = new FieldDefinition({ sys_type: 'datetime' })
const customer = new FieldDefinition({ sys_type: 'nvarchar', dict_name: 'DictCustFast' })

test('columns share the width, and none is narrower than it needs, up to half the screen', () => {
  const widths = (
    fields: (FieldDefinition | undefined)[],
    available: number,
    screenWidth: number,
  ) => computeGridColumnWidths(fields.map(preferredFieldWidth), { available, screenWidth })
  // The share is 950 / 4 = 237.5, more than the 125 of a date or the 0 of a missing definition.
  expect(widths([date, date, date, undefined], 950, 1000)).toEqual([237.5, 237.5, 237.5, 237.5])
  // The share is only 100: the date keeps its 125, 250 is cut to 400 / 2, and the sum may exceed
  // 300.
  expect(widths([customer, dateTime, date], 300, 400)).toEqual([200, 200, 125])
  // A date's column is as wide as "合同日期" needs, but not "Quotation date".
  expect(titleWidth('合同日期')).toBeLessThan(preferredFieldWidth(date))
  // 24 + 14 × 8.5 = 143, against 125.
  expect(titleWidth('Quotation date')).toBeGreaterThan(preferredFieldWidth(date))
})
