import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { Bill } from '../model/bill'
import { withPlainGuids } from '../model/plain-guids'
import { loadImportFields, loadImportInterface } from './definitions'
import type { ImportDetail } from '../model/import-scheme'
import type { GoodsSources } from './goods-sources'
import { tellOtherOwners } from './mixed-goods'
import {
  findBlock,
  findGoods,
  findOrigin,
  getMainTableNode,
  guidsIn,
  hasGoods,
  idUnder,
  originOf,
  type ImportNode,
  type ImportRequest,
  type ImportTable,
} from './source-rows'
import { addUpTotals, bringsTypedTotals } from './typed-totals'

/** Gets everything that an import needs, before it changes anything. */
export class ImportLoader {
  private readonly bill: Bill
  /** The rows that were chosen one by one; none: all come. */
  private readonly rowIds: readonly string[]

  constructor(
    private readonly request: ImportRequest,
    /** Whether the bill may have been filled from the same records: then only their rows come. */
    private readonly isFilled: boolean,
    private readonly sources: GoodsSources,
  ) {
    const { table, source } = request
    this.bill = table instanceof Bill ? table : table.bill
    this.rowIds = source.rowIds ?? []
  }

  async load(): Promise<ImportNode> {
    const { table, detail, source } = this.request
    const node = await this.loadTable(
      table,
      detail,
      this.query(detail, detail.bill_id_name, source.ids),
    )
    const rows = table === this.bill ? node.below.find(isMainNode(detail)) : undefined
    if (!rows) return node
    const goods = hasGoods(this.bill) ? findGoods(node) : undefined
    // Nothing else of a record whose goods others have by now belongs to a bill with goods of its own.
    const isUsedUp = goods?.rows.length === 0
    const isKnown = source.keepsHead || isUsedUp || (await this.isKnown(node, rows))
    // What a bill says of itself was agreed for its goods: more of them for the same people change none of it.
    const isAgreed = !!goods && this.isFilled && !this.isForOthers(node)
    const below = this.sources.findMissing(node, rows, this.bill, { isKnown })
    const isWhole = !hasGoods(this.bill) && (await this.isWhole(node))
    return { ...node, below: isWhole ? below : below.map(addUpTotals), isKept: isKnown || isAgreed }
  }

  /** Whether all goods of the record come, if that matters. */
  private async isWhole(records: ImportNode) {
    const child = getMainTableNode(records.detail)
    if (!this.rowIds.length || !child || !bringsTypedTotals(records)) return true
    return (await this.findAllRows(records, child)).length <= this.rowIds.length
  }

  private findAllRows({ rows, detail }: ImportNode, child: ImportDetail) {
    const owners = rows.map((row) => idUnder(row, detail.bill_id_name))
    return this.query(child, child.master_id_name, owners)
  }

  private isForOthers(records: ImportNode) {
    return tellOtherOwners(this.bill, records).length > 0
  }

  private query(detail: ImportDetail, field_name: string, keys: readonly string[]) {
    const { bill, request } = this
    return loadSourceRows(bill.session, detail, { field_name, keys, signal: request.signal })
  }

  /** `asked`: the rows that fill it. */
  private async loadTable(
    table: ImportTable,
    detail: ImportDetail,
    asked: Promise<JsonMap[]>,
  ): Promise<ImportNode> {
    const [mappings, rows] = await Promise.all([loadImportFields(detail), asked, makeReady(table)])
    // One record has room for the first of them, and only what belongs to that one comes with it.
    const isSingle = table instanceof Bill || (table.isCard && !table.above)
    const owners = isSingle ? rows.slice(0, 1) : rows
    const below = await Promise.all(
      detail.below.map((child) => this.loadBelow(child, detail, owners)),
    )
    return { detail, table, mappings, rows, below: below.filter((child) => !!child) }
  }

  private async loadBelow(
    child: ImportDetail,
    parent: ImportDetail,
    owners: readonly JsonMap[],
  ): Promise<ImportNode | undefined> {
    const block = findBlock(this.bill.blocks, child.dest_table_catalog_id)
    if (!block) return undefined
    const findRows = () => this.findRowsBelow(child, parent, owners)
    if (!child.isFed) return this.loadTable(block, child, findRows())
    const fed = await this.loadFed(child, parent, findRows)
    const nothing = { detail: child, table: block, mappings: [], rows: [], below: [] }
    return { ...(fed ?? nothing), isApart: true }
  }

  private findRowsBelow(child: ImportDetail, parent: ImportDetail, owners: readonly JsonMap[]) {
    const { rowIds, request } = this
    if (rowIds.length && child === getMainTableNode(request.detail)) {
      return this.query(child, child.bill_id_name, rowIds)
    }
    const ownerIds = owners.map((row) => idUnder(row, parent.bill_id_name)).filter(Boolean)
    return this.query(child, child.master_id_name, ownerIds)
  }

  /** What another import brings for the table, as the module says. */
  private async loadFed(
    child: ImportDetail,
    parent: ImportDetail,
    findRows: () => Promise<JsonMap[]>,
  ) {
    const { bill, rowIds } = this
    const { detail, source } = this.request
    const record = { ...bill.head?.data, ...originOf(bill, parent) }
    const { head } = bill.model.module
    const feed = await head?.feed?.(detail.import_kind, source.ids[0] ?? '', { bill, record })
    const other = feed && (await loadImportInterface(feed.importKind))
    const block = other && findBlock(bill.blocks, other.dest_table_catalog_id)
    if (!block) return undefined
    const chosen = rowIds.length ? rowIds : feed.ids
    const taken = chosen ?? (await findRows()).map((row) => idUnder(row, child.bill_id_name))
    return this.loadTable(block, other, this.query(other, other.bill_id_name, taken))
  }

  /** Whether rows of these records have come before: those in the bill keep the guids of theirs. */
  private async isKnown(records: ImportNode, goods: ImportNode) {
    const child = getMainTableNode(records.detail)
    const known = this.findKnown(records, goods)
    if (!this.isFilled || !child || !known.size) return false
    const rows = await this.findAllRows(records, child)
    return rows.some(({ recguid }) => known.has(textOf(recguid)))
  }

  /** Where goods were taken out again, the bill still holds what it says of them, unless it is for somebody else by now. */
  private findKnown(records: ImportNode, goods: ImportNode): ReadonlySet<string> {
    const { table } = goods
    const origin = findOrigin(goods)
    if (!origin || table instanceof Bill) return new Set()
    const here = guidsIn(table.recordsOf(), origin)
    if (this.isForOthers(records)) return here
    const removed = [...table.table.removedRows.values()].map(({ data }) => data)
    return new Set([...here, ...(this.sources.ofFirst ?? guidsIn(removed, origin))])
  }
}

interface SourceQuery {
  field_name: string
  keys: readonly string[]
  signal?: AbortSignal | undefined
  /** In milliseconds. */
  timeout?: number
}

/** The rows that have one of these values in a field. */
export async function loadSourceRows(
  session: UserSession,
  { import_detail_id }: ImportDetail,
  { field_name, keys, ...options }: SourceQuery,
) {
  // An empty one could stand for all rows without a key.
  const data = keys.filter(Boolean)
  if (!data.length) return []
  const query = { import_detail_id, condition: { field_name, data } }
  const rows = await session.loadDataList('import/data', { data: query, ...options })
  return rows.map(withPlainGuids)
}

/** Of the tables below a record, the one whose rows can be chosen. */
function isMainNode(above: ImportDetail) {
  const main = getMainTableNode(above)
  return ({ detail, isApart }: ImportNode) => detail === main || (!!main?.isFed && !!isApart)
}

/** Parts that don't show have not been loaded with the bill, nor have the cards of rows that nobody opened. */
const makeReady = (table: ImportTable) =>
  table instanceof Bill || (table.above && !table.isCard) ? table.forms.load() : table.loadRows()
