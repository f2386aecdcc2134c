import { malformedField, Page, type Body } from './calls.ts'
import type { Field } from './data/forms/form.ts'

type Row = Record<string, unknown>

/** What every call for one page of a list sends. */
export const pageFields = { page_size: 'integer', page_index: 'integer' } as const

/** What the lists of the modules send besides. */
export const listFields = {
  ...pageFields,
  /** Order 1 is descending. */
  sort: [{ field_name: 'text', order: 'integer' }, '?'],
  date_field: 'text?',
  /** From and to, the latter exclusive; an empty text leaves that side open. */
  date_range: 'texts?',
} as const

/** What a search by any text sends: one text for all fields, or one for each of some. */
export const quickSearchFields = {
  module_id: 'integer',
  query_kind: 'integer',
  value: 'text?',
  data: [{ id: 'integer', value: 'text' }, '?'],
  ...pageFields,
} as const

type PageQuery = Body<typeof pageFields>
type ListQuery = PageQuery & Partial<Body<typeof listFields>>

/**
 * The asked page of the rows in the asked range of dates, in the asked order. `columns`: what rows can have although none
 * does yet.
 */
export function queryRows(
  rows: readonly Row[],
  query: ListQuery,
  columns: readonly string[] = [],
): Page<Row> {
  return pageRows(sortRows(filterByDate(rows, query), query.sort ?? [], columns), query)
}

/** Most lists count their pages from 1. */
export function pageRows<Found>(
  rows: readonly Found[],
  { page_size, page_index }: PageQuery,
  firstPage = 1,
): Page<Found> {
  const atLeast = (least: number) => ({
    zh: `不小于 ${least} 的整数`,
    en: `a whole number from ${least} on`,
  })
  if (page_size < 1) throw malformedField('page_size', atLeast(1))
  if (page_index < firstPage) throw malformedField('page_index', atLeast(firstPage))
  const start = (page_index - firstPage) * page_size
  return new Page(
    rows.slice(start, start + page_size),
    rows.length,
    Math.ceil(rows.length / page_size),
  )
}

/** The rows that have the text in one of the columns, in capitals or not. */
export function searchRows<Found extends Row>(
  rows: readonly Found[],
  text: string,
  columns: string[],
): readonly Found[] {
  const wanted = text.toLowerCase()
  if (!wanted) return rows
  return rows.filter((row) =>
    columns.some((column) => searchedText(row[column]).toLowerCase().includes(wanted)),
  )
}

/** Lists show amounts with two decimals. */
const searchedText = (value: unknown) =>
  typeof value === 'number' ? `${value} ${value.toFixed(2)}` : `${value ?? ''}`

/** A field that a search by any text looks into. */
export interface QuickField {
  id: number
  field: Field
}

export function quickSearch<Found extends Row>(
  rows: readonly Found[],
  { value, data }: Body<typeof quickSearchFields>,
  fields: readonly QuickField[],
): readonly Found[] {
  const conditions = data ?? [{ id: 0, value: value ?? '' }]
  return conditions.reduce((found, condition) => {
    const asked = fields.filter(({ id }) => !condition.id || id === condition.id)
    if (!asked.length) {
      throw malformedField('data', {
        zh: '快速查询字段的列表',
        en: 'a list of quick-search fields',
      })
    }
    return searchRows(
      found,
      condition.value,
      asked.map(({ field }) => field.name.toLowerCase()),
    )
  }, rows)
}

/** Whether a time lies in a range of dates, the last one exclusive; an empty text leaves that side open. */
export const isWithin = (time: unknown, [from, to]: readonly string[]) =>
  (!from || `${time}` >= from) && (!to || `${time}` < to)

/** Names are understood in any letter case. */
const columnOf = (rows: readonly Row[], name: string, others: readonly string[] = []) => {
  const wanted = name.toLowerCase()
  const columns = [...Object.keys(rows[0] ?? {}), ...others]
  return columns.find((column) => column.toLowerCase() === wanted)
}

function filterByDate(rows: readonly Row[], { date_field, date_range }: ListQuery) {
  if (!date_field || !rows.length || !date_range?.some(Boolean)) return rows
  const column = columnOf(rows, date_field)
  if (!column) throw malformedField('date_field', { zh: '已有字段', en: 'an existing field' })
  // Dates are texts that sort like the times they stand for.
  return rows.filter((row) => row[column] && isWithin(row[column], date_range))
}

const textOrder = new Intl.Collator('zh', { numeric: true })

function sortRows(
  rows: readonly Row[],
  sort: NonNullable<ListQuery['sort']>,
  columns: readonly string[],
) {
  if (!rows.length) return rows
  const orders = sort.map(({ field_name, order }) => {
    const field = columnOf(rows, field_name, columns)
    if (!field) {
      throw malformedField('sort', { zh: '已有字段的列表', en: 'a list of existing fields' })
    }
    return { field, sign: order === 1 ? -1 : 1 }
  })
  return rows.toSorted((a, b) => {
    for (const { field, sign } of orders) {
      const order = compareValues(a[field], b[field])
      if (order) return order * sign
    }
    return 0
  })
}

function compareValues(a: unknown, b: unknown): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  return textOrder.compare(`${a ?? ''}`, `${b ?? ''}`)
}
