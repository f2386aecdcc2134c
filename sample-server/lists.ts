import { isMap, malformedField, Page } from './calls.ts'

type Row = Record<string, unknown>

/** What every call for one page of a list sends. */
export const pageFields = { page_size: 'integer', page_index: 'integer' } as const

/** What the lists of the modules send besides. */
export const listFields = {
  ...pageFields,
  sort: 'list?',
  date_field: 'text?',
  date_range: 'list?',
} as const

interface PageQuery {
  page_size: number
  page_index: number
}

interface ListQuery extends PageQuery {
  /** `{ field_name, order }` each; order 1 is descending. */
  sort?: unknown[] | null
  date_field?: string | null
  /** From and to, the latter exclusive; an empty text leaves that side open. */
  date_range?: unknown[] | null
}

/** The asked page of the rows in the asked range of dates, in the asked order. */
export function queryRows(rows: readonly Row[], query: ListQuery): Page {
  return pageRows(sortRows(filterByDate(rows, query), query.sort ?? []), query)
}

/** Most lists count their pages from 1. */
export function pageRows(
  rows: readonly Row[],
  { page_size, page_index }: PageQuery,
  firstPage = 1,
): Page {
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
  columns: (keyof Found)[],
): readonly Found[] {
  const wanted = text.trim().toLowerCase()
  if (!wanted) return rows
  return rows.filter((row) =>
    columns.some((column) => `${row[column] ?? ''}`.toLowerCase().includes(wanted)),
  )
}

/** Names are understood in any letter case. */
const columnOf = (rows: readonly Row[], name: string) => {
  const wanted = name.toLowerCase()
  return Object.keys(rows[0] ?? {}).find((column) => column.toLowerCase() === wanted)
}

function filterByDate(rows: readonly Row[], { date_field, date_range }: ListQuery) {
  const [from, to] = date_range ?? []
  if (!date_field || !rows.length || (!from && !to)) return rows
  const column = columnOf(rows, date_field)
  if (!column) throw malformedField('date_field', { zh: '已有字段', en: 'an existing field' })
  // Dates are texts that sort like the times they stand for.
  return rows.filter((row) => {
    const date = `${row[column] ?? ''}`
    return date !== '' && (!from || date >= `${from}`) && (!to || date < `${to}`)
  })
}

const textOrder = new Intl.Collator('zh', { numeric: true })

function sortRows(rows: readonly Row[], sort: unknown[]) {
  if (!rows.length) return rows
  const orders = sort.map((entry) => {
    const field = isMap(entry) && columnOf(rows, `${entry.field_name}`)
    if (!field) {
      throw malformedField('sort', { zh: '已有字段的列表', en: 'a list of existing fields' })
    }
    return { field, sign: entry.order === 1 ? -1 : 1 }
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
