import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { Bill, type BillBlock } from '../model/bill'
import { loadImportFields, type ImportDetail, type ImportFieldMapping } from './definitions'

/** What an import can fill: the record itself, or one of its parts. */
export type ImportTable = Bill | BillBlock

/** The records that an import takes, and which of the rows below them; none: all. */
export interface ImportSource {
  ids: readonly string[]
  rowIds?: readonly string[]
}

/** All that fills one table, and the tables below it. */
export interface ImportNode {
  detail: ImportDetail
  table: ImportTable
  mappings: readonly ImportFieldMapping[]
  rows: readonly JsonMap[]
  below: readonly ImportNode[]
}

interface Condition {
  field_name: string
  data: readonly string[]
}

/** The value of a row under the name of a field as the server writes it. */
export const idUnder = (row: JsonMap, name: string) => textOf(row[name.toLowerCase()])

/** The rows below a record that can be chosen one by one. */
export function findMainDetail({ below }: ImportDetail): ImportDetail | undefined {
  const [first] = below.toSorted(
    (a, b) => Math.abs(a.import_detail_id) - Math.abs(b.import_detail_id),
  )
  return first
}

/** Gets everything that an import needs, before it changes anything. */
export async function loadImportNode(
  table: ImportTable,
  detail: ImportDetail,
  { ids, rowIds }: ImportSource,
  signal?: AbortSignal,
): Promise<ImportNode> {
  const { session, blocks } = table instanceof Bill ? table : table.bill
  const main = rowIds?.length ? findMainDetail(detail) : undefined

  async function load(
    target: ImportTable,
    node: ImportDetail,
    condition: Condition,
  ): Promise<ImportNode> {
    const [mappings, rows] = await Promise.all([
      loadImportFields(node),
      query(node, condition),
    ])
    const found = rows.map((row) => idUnder(row, node.bill_id_name)).filter(Boolean)
    const below = node.below.map((child) => {
      const block = findBlock(blocks, child.dest_table_catalog_id)
      const isChosen = child === main && rowIds
      return (
        block &&
        load(block, child, {
          field_name: isChosen ? child.bill_id_name : child.master_id_name,
          data: isChosen ? rowIds : found,
        })
      )
    })
    const nodes = await Promise.all(below)
    return { detail: node, table: target, mappings, rows, below: nodes.filter((child) => !!child) }
  }

  async function query({ import_detail_id }: ImportDetail, condition: Condition) {
    if (!condition.data.length) return []
    const data = { import_detail_id, condition }
    return (await session.loadDataList('import/data', { data, signal })).filter(isJsonMap)
  }

  return load(table, detail, { field_name: detail.bill_id_name, data: ids })
}

/** The table that an import fills: the one where it was begun, if that is possible. */
export function findImportTable(
  bill: Bill,
  { dest_table_catalog_id: catalogId }: ImportDetail,
  start: ImportTable = bill,
): ImportTable | undefined {
  const own = [start, bill].find(({ catalog_id }) => catalog_id === catalogId)
  return own ?? findBlock(bill.blocks, catalogId)
}

/** Only a part that the page shows. */
function findBlock(blocks: readonly BillBlock[], catalogId: number): BillBlock | undefined {
  for (const block of blocks) {
    if (!block.isShownInEdit) continue
    const found = block.catalog_id === catalogId ? block : findBlock(block.childBlocks, catalogId)
    if (found) return found
  }
  return undefined
}
