/*
 * Checks how lists are paged, filtered, searched and sorted, by calling `queryRows` and
 * `searchRows` directly, without a server. The sample customers serve as rows where numbers
 * matter, and small tables where single values do.
 */
import { expect, test } from 'vitest'
import { customers } from './data/customers.ts'
import { queryRows, searchRows } from './lists.ts'

const rows = customers().map(({ id, name, createdAt }) => ({ id, name, createdAt }))
const page = { page_size: 50, page_index: 1 }

test('the last page holds what is left', () => {
  // 133 full pages of 150 hold 19,950 of the 20,000 rows, which leaves 50 for page 134.
  const { rows: found, rowCount, pageCount } = queryRows(rows, { page_size: 150, page_index: 134 })
  expect([found.length, rowCount, pageCount]).toEqual([50, 20_000, 134])
})

test('rows are filtered by text and by date, the last day exclusive', () => {
  const inMay = { date_field: 'createdAt', date_range: ['2021-05-01', '2021-06-01'] }
  const newestFirst = { sort: [{ field_name: 'id', order: 1 }] }
  // The expected rows are reversed below, which matches descending ids only while the customers
  // are listed by ascending id.
  const may = rows.filter(({ createdAt }) => createdAt.startsWith('2021-05'))
  expect(queryRows(rows, { ...page, ...inMay, ...newestFirst })).toMatchObject({
    rows: may.toReversed().slice(0, 50),
    rowCount: may.length,
  })
  // The spaces belong to the text searched for, so this holds as long as `Garden` stands between
  // other words in the names.
  expect(searchRows(rows, ' GARDEN ', ['name'])).toEqual(
    rows.filter(({ name }) => name.includes('Garden')),
  )
})

test('an amount is found as it is written, and as lists show it', () => {
  const bills = [{ amount: 9547.8 }, { amount: 120 }]
  const find = (text: string) => searchRows(bills, text, ['amount'])
  // A number is searched as `9547.8 9547.80`, so either form is found.
  expect([find('9547.8'), find('9547.80')]).toEqual([bills.slice(0, 1), bills.slice(0, 1)])
  expect(find('120.00')).toEqual(bills.slice(1))
})

test('rows are sorted by several fields, numbers within texts by their value', () => {
  const goods = [
    { group: 'a', code: 'K10' },
    { group: 'b', code: 'K10' },
    { group: 'b', code: 'K9' },
  ]
  const sort = [
    { field_name: 'group', order: 1 },
    { field_name: 'code', order: 0 },
  ]
  // Descending groups put both `b` first; within them K9 precedes K10, which a comparison letter
  // by letter would turn round.
  expect(queryRows(goods, { ...page, sort }).rows).toEqual([goods[2], goods[1], goods[0]])
})

test.each([
  [{ page_size: 0, page_index: 1 }, 'page_size'],
  [{ page_size: 50, page_index: 0 }, 'page_index'],
  [{ ...page, sort: [{ field_name: 'price', order: 1 }] }, 'sort'],
])('an impossible query %j is refused', (query, field) => {
  // The message must name the field at fault.
  expect(() => queryRows(rows, query)).toThrow(field)
})
