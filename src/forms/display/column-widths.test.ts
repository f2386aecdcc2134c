import { expect, test } from 'vitest'
import { FormField } from '../fields/form-field'
import { computeGridColumnWidths, preferredFieldWidth } from './column-widths'

const date = new FormField({ sys_type: 'datetime', control_type: 31 })
const dateTime = new FormField({ sys_type: 'datetime' })
const customer = new FormField({ sys_type: 'nvarchar', dict_name: 'DictCustFast' })

test('columns share the width, and none is narrower than it needs, up to half the screen', () => {
  const widths = (fields: (FormField | undefined)[], available: number, screenWidth: number) =>
    computeGridColumnWidths(fields.map(preferredFieldWidth), { available, screenWidth })
  expect(widths([date, date, date, undefined], 950, 1000)).toEqual([237.5, 237.5, 237.5, 237.5])
  expect(widths([customer, dateTime, date], 300, 400)).toEqual([200, 200, 125])
})
