import { textOf, type JsonMap } from '@/core/json'
import { Bill, type BillBlock } from '../model/bill'
import {
  loadImportFields,
  loadImportInterface,
  type ImportDetail,
  type ImportFieldMapping,
} from './definitions'

/** What an import can fill: the record itself, or one of its parts. */
export type ImportTable = Bill | BillBlock

/** The records that an import takes, and which of the rows below them; none: all. */
export interface ImportSource {
  ids: readonly string[]
  rowIds?: readonly string[] | undefined
  /** The bill was filled from the same record before: only rows come. Otherwise that is found out. */
  keepsHead?: boolean
  /** What the goods are known to have besides: an article of the stock lies in one place, and is of one lot. */
  goods?: JsonMap
}

/** All that fills one table, and the tables below it. */
export interface ImportNode {
  detail: ImportDetail
  table: ImportTable
  mappings: readonly ImportFieldMapping[]
  rows: readonly JsonMap[]
  below: readonly ImportNode[]
  /** Its rows belong to the bill, and to none that have come into the table above. */
  isApart?: boolean
  /** The record that it would fill stays as it is. */
  isKept?: boolean
}

export interface ImportRequest {
  table: ImportTable
  detail: ImportDetail
  source: ImportSource
  signal?: AbortSignal
}

/** The value of a row under the name of a field as the server writes it. */
export const idUnder = (row: JsonMap, name: string) => textOf(row[name.toLowerCase()])

/** The rows below a record that can be chosen one by one. */
export function getMainTableNode({ below }: ImportDetail): ImportDetail | undefined {
  const [first] = below.toSorted(
    (a, b) => Math.abs(a.import_detail_id) - Math.abs(b.import_detail_id),
  )
  return first
}

/** What an import lets the bill say of where it comes from. */
export const originOf = ({ model }: Bill, { import_event_kind }: ImportDetail): JsonMap =>
  Object.fromEntries(
    Object.entries(model.module.head?.origins ?? {})
      .filter(([, values]) => import_event_kind in values)
      .map(([name, values]) => [name, values[import_event_kind]]),
  )

/** Gets everything that an import needs, before it changes anything. */
export async function loadImportNode({
  table,
  detail,
  source,
  signal,
}: ImportRequest): Promise<ImportNode> {
  const bill = table instanceof Bill ? table : table.bill
  const { session, blocks } = bill
  const { ids, rowIds = [] } = source
  const main = rowIds.length ? getMainTableNode(detail) : undefined

  async function query(
    { import_detail_id }: ImportDetail,
    field_name: string,
    data: readonly string[],
  ) {
    if (!data.length) return []
    const options = { data: { import_detail_id, condition: { field_name, data } }, signal }
    return session.loadDataList('import/data', options)
  }

  async function load(
    filled: ImportTable,
    node: ImportDetail,
    asked: Promise<JsonMap[]>,
  ): Promise<ImportNode> {
    const [fields, rows] = await Promise.all([loadImportFields(node), asked, makeReady(filled)])
    // One record has room for the first of them, and only what belongs to that one comes with it.
    const owners = filled instanceof Bill || filled.isCard ? rows.slice(0, 1) : rows
    const below = await Promise.all(node.below.map((child) => loadBelow(child, node, owners)))
    const found = below.filter((child) => !!child)
    return { detail: node, table: filled, mappings: fields, rows, below: found }
  }

  async function loadBelow(child: ImportDetail, parent: ImportDetail, owners: JsonMap[]) {
    const block = findBlock(blocks, child.dest_table_catalog_id)
    if (!block) return undefined
    const ownerIds = owners.map((row) => idUnder(row, parent.bill_id_name)).filter(Boolean)
    const findRows = () =>
      child === main
        ? query(child, child.bill_id_name, rowIds)
        : query(child, child.master_id_name, ownerIds)
    if (!child.isFed) return load(block, child, findRows())
    const fed = await loadFed(child, parent, findRows)
    return {
      ...(fed ?? { detail: child, table: block, mappings: [], rows: [], below: [] }),
      isApart: true,
    }
  }

  async function loadFed(
    child: ImportDetail,
    parent: ImportDetail,
    findRows: () => Promise<JsonMap[]>,
  ) {
    const record = { ...bill.head?.data, ...originOf(bill, parent) }
    const { head } = bill.model.module
    const feed = await head?.feed?.(detail.import_kind, ids[0] ?? '', { bill, record })
    const other = feed && (await loadImportInterface(feed.importKind))
    const block = other && findBlock(blocks, other.dest_table_catalog_id)
    if (!block) return undefined
    const chosen = rowIds.length ? rowIds : feed.ids
    const taken = chosen ?? (await findRows()).map((row) => idUnder(row, child.bill_id_name))
    return load(block, other, query(other, other.bill_id_name, taken))
  }

  /** Whether rows of these records have come before: those in the bill keep the guids of theirs. */
  async function isKnown(records: ImportNode, { table: block, mappings }: ImportNode) {
    const child = getMainTableNode(detail)
    const origin = mappings.find(({ source: name }) => name === 'recguid')?.target
    if (!child || !origin || block instanceof Bill) return false
    const known = new Set(block.recordsOf().map((record) => textOf(record[origin])))
    known.delete('')
    if (!known.size) return false
    const owners = records.rows.map((row) => idUnder(row, detail.bill_id_name))
    const rows = await query(child, child.master_id_name, owners)
    return rows.some(({ recguid }) => known.has(textOf(recguid)))
  }

  const node = await load(table, detail, query(detail, detail.bill_id_name, ids))
  const goods = table === bill ? node.below.find(isMainNode(detail)) : undefined
  if (!goods || !(source.keepsHead || (await isKnown(node, goods)))) return node
  return { ...node, below: [goods], isKept: true }
}

/** Of the tables below a record, the one whose rows can be chosen. */
function isMainNode(above: ImportDetail) {
  const main = getMainTableNode(above)
  return ({ detail, isApart }: ImportNode) => detail === main || (!!main?.isFed && !!isApart)
}

/** Parts that don't show have not been loaded with the bill. */
const makeReady = (table: ImportTable) =>
  table instanceof Bill || table.above ? table.forms.load() : table.load()

/** How many of the chosen records and rows the server has not given: they may be gone by now. */
export function countMissingRows(node: ImportNode, { ids, rowIds = [] }: ImportSource) {
  const main = node.below.find(
    ({ detail, isApart }) => !isApart && detail === getMainTableNode(node.detail),
  )
  return countMissing(node, ids) + (main ? countMissing(main, rowIds) : 0)
}

function countMissing({ detail, rows }: ImportNode, ids: readonly string[]) {
  const found = new Set(rows.map((row) => idUnder(row, detail.bill_id_name)))
  return ids.filter((id) => !found.has(id)).length
}

/** The table that an import fills: the one where it was begun, if that is possible. */
export function findImportTargetTable(
  bill: Bill,
  { dest_table_catalog_id: catalogId }: ImportDetail,
  start: ImportTable = bill,
): ImportTable | undefined {
  const own = [start, bill].find(({ catalog_id }) => catalog_id === catalogId)
  return own ?? findBlock(bill.blocks, catalogId)
}

/** Also one that the company hides, or locks, while the bill is edited. */
function findBlock(blocks: readonly BillBlock[], catalogId: number): BillBlock | undefined {
  for (const block of blocks) {
    const { isOnlyToView, isLocked } = block.kind
    if (isOnlyToView || isLocked?.(block.bill)) continue
    const found = block.catalog_id === catalogId ? block : findBlock(block.childBlocks, catalogId)
    if (found) return found
  }
  return undefined
}
