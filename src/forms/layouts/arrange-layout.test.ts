/*
 * Runs one set of fields through the phone and tablet arrangements and compares column count,
 * groups and grid areas as plain arrays. The device kind is shared state that selects the
 * arrangement.
 */
import { afterEach, expect, it } from 'vitest'
import { screenSize } from '@/ui/theme/screen-size'
import { arrangeLayout } from './arrange-layout'
import { FormLayout, parseFormSetFields } from './form-layout'

afterEach(() => {
  // Without this reset, the tablet kind would leak into later tests.
  screenSize.deviceKind = 'mobile'
})

const fields = parseFormSetFields(
  [
    ['no', '', 0, 0],
    ['date', '', 0, 2],
    ['port', 'Shipping', 3, 1],
    ['vessel', 'Shipping', 3, 1],
    ['remark', '', 7, 0],
  ].map(([field_name, group_name, row_id, col_id], sort_id) => {
    return { field_name, group_name, row_id, col_id, sort_id }
  }),
)

function arrange() {
  const layout = new FormLayout(1, 0)
  layout.phone = layout.tablet = fields
  const { columns, groups } = arrangeLayout(layout)
  // An entry without an area keeps the trailing space from the join, as in 'port '.
  const places = groups.map(({ name, cells }) => [
    name,
    ...cells.map(({ entry, area }) => [entry.field_name, area].join(' ')),
  ])
  return [columns, ...places]
}

it('puts the fields of each group below each other on a phone', () => {
  expect(arrange()).toEqual([1, ['', 'no ', 'date ', 'remark '], ['Shipping', 'port ', 'vessel ']])
})

it('keeps the places of the layout on a tablet, without its empty rows', () => {
  screenSize.deviceKind = 'tablet'
  // Rows close up per group and count from one: remark's row 7 becomes 2, Shipping's row 3 becomes
  // 1.
  expect(arrange()).toEqual([
    3,
    ['', 'no 1 / 1', 'date 1 / 3', 'remark 2 / 1'],
    // Two fields in one place: both are needed.
    ['Shipping', 'port 1 / 2', 'vessel '],
  ])
})
