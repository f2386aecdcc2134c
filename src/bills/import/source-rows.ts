import { textOf, type JsonMap } from '@/core/json'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import type { EditRules, RecordPlace } from '../model/edit-rules'
import type { ImportSource, ImportDetail } from '../model/import-scheme'
import type { ImportFieldMapping } from './definitions'

/** What an import can fill: the record itself, or one of its parts. */
export type ImportTable = Bill | BillBlock

export const placeOf = (table: ImportTable): RecordPlace =>
  table instanceof BillBlock ? { bill: table.bill, block: table } : { bill: table }

export const rulesOf = (table: ImportTable): EditRules =>
  (table instanceof BillBlock ? table.kind.rows : table.model.module.head) ?? {}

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
  /** The user has chosen the records among those of another module, and not among products. */
  isFromBills?: boolean
  /** The one row that it is to fill, which the user may delete meanwhile. */
  row?: RecordRowModel
  signal?: AbortSignal
}

/** The key of a row under the name of a field as the server writes it. Some servers fill it up with blanks. */
export const idUnder = (row: JsonMap, name: string) => textOf(row[name.toLowerCase()]).trim()

/** By what the record of an import is known; of several the first one. */
export const keyOfRecord = ({ detail, rows: [record = {}] }: ImportNode) =>
  `${detail.source_module_id} ${idUnder(record, detail.bill_id_name)}`

/** The same for a row of one of its tables; empty: the server doesn't tell its key. */
export function keyOfRow({ import_detail_id, bill_id_name }: ImportDetail, row: JsonMap) {
  const id = idUnder(row, bill_id_name)
  return id && `${import_detail_id} ${id}`
}

/** The rows below a record that can be chosen one by one. */
export function getMainTableNode({ below }: ImportDetail): ImportDetail | undefined {
  const [first] = below.toSorted(
    (a, b) => Math.abs(a.import_detail_id) - Math.abs(b.import_detail_id),
  )
  return first
}

/** What an import brings for the goods of a bill. */
export const findGoods = (node: ImportNode) => [node, ...node.below].find(isOfGoods)

const isOfGoods = (node: ImportNode): node is ImportNode & { table: BillBlock } =>
  node.table instanceof BillBlock && !!node.table.kind.goods && !node.table.above

export const hasGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && table.rows.size > 0)

/** Whether a row is as old as the bill, or as the one that this is a copy of: nobody knows what it has come with. */
export const isFormer = ({ isNew, isCopy }: RecordRowModel, { head }: Bill) =>
  !isNew || (isCopy && !!head?.isCopy)

/** What a bill has held beside such goods can be for them. */
export const hasFormerGoods = (bill: Bill) =>
  bill.blocks.some(
    ({ kind, table }) => kind.goods && [...table.rows.values()].some((row) => isFormer(row, bill)),
  )

/** What was taken out of a stored bill is still no other's: the server offers it again once that is saved. */
export const lacksStoredGoods = ({ blocks }: Bill) =>
  blocks.some(({ kind, table }) => kind.goods && [...table.removedRows.keys()].some((id) => id > 0))

/** The record of a part of the bill with room for one, such as its costs. */
export function findCard({ table }: ImportNode) {
  const isCard = table instanceof BillBlock && table.isCard && !table.above
  const [card] = isCard ? table.table.rows.values() : []
  return card
}

/** The field in which rows keep the guid of the one that they have come from. */
export const findOrigin = ({ mappings }: ImportNode) =>
  mappings.find(({ source }) => source === 'recguid')?.target

export function guidsIn(records: readonly JsonMap[], field: string) {
  const guids = new Set(records.map((record) => textOf(record[field])))
  guids.delete('')
  return guids
}

/** Whether the bill says of itself what the first of the records does. */
export const fillsHead = ({ table, isKept }: ImportNode, bill: Bill) => table === bill && !isKept

/** What an import lets the bill say of where it comes from. */
export const originOf = ({ model }: Bill, { import_event_kind }: ImportDetail): JsonMap =>
  Object.fromEntries(
    Object.entries(model.module.head?.origins ?? {})
      .filter(([, values]) => import_event_kind in values)
      .map(([name, values]) => [name, values[import_event_kind]]),
  )

/** How many of the chosen records and rows the server has not given: they may be gone by now. */
export function countMissingRows(node: ImportNode, { ids, rowIds = [] }: ImportSource) {
  const main = node.below.find(
    ({ detail, isApart }) => !isApart && detail === getMainTableNode(node.detail),
  )
  return countMissing(node, ids) + (main ? countMissing(main, rowIds) : 0)
}

function countMissing({ detail, rows }: ImportNode, ids: readonly string[]) {
  const found = new Set(rows.map((row) => idUnder(row, detail.bill_id_name)))
  // Rows need not say which record they come from.
  return found.has('') ? 0 : ids.filter((id) => !found.has(id.trim())).length
}

/** The table that an import fills: the one where it was begun, if that is possible. */
export function findImportTargetTable(
  bill: Bill,
  { dest_table_catalog_id: catalogId }: Pick<ImportDetail, 'dest_table_catalog_id'>,
  start: ImportTable = bill,
): ImportTable | undefined {
  const own = [start, bill].find((table) => isKnownAs(table, catalogId))
  return own ?? findBlock(bill.blocks, catalogId)
}

/** The imports of some tables are listed under another number than the one by which the server knows the table. */
function isKnownAs(table: ImportTable, catalogId: number) {
  const { catalog_id } = table instanceof Bill ? table.model.structure : table.entry
  return catalogId > 0 && [table.catalog_id, Number(catalog_id ?? 0)].includes(catalogId)
}

/** Also one that the company hides, or locks, while the bill is edited. */
export function findBlock(blocks: readonly BillBlock[], catalogId: number): BillBlock | undefined {
  for (const block of blocks) {
    if (block.kind.isOnlyToView) continue
    const found = isKnownAs(block, catalogId) ? block : findBlock(block.childBlocks, catalogId)
    if (found) return found
  }
  return undefined
}
