// Two can take the same goods of another bill, such as a notice, before either has saved: the second one learns of it.
import { addDecimals, formatNumberText, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import { LONGEST_CHECK } from '../model/block-type'
import type { ImportDetail } from '../model/import-scheme'
import { loadSourceRows } from './import-loader'
import type { ImportedRecord } from './import-writer'
import { findGoods, findOrigin, idUnder, type ImportNode } from './source-rows'

/** A row of another bill from which goods have come. */
interface TakenRow {
  detail: ImportDetail
  id: string
  guid: string
  /** The field in which goods keep that guid. */
  origin: string
  /** The field in which it says how many there are, and how many there were. */
  quantity: string
  left: number
}

export class LeftGoods {
  /** By their guids: goods can be copied, and are made anew when a colleague has saved the same bill. */
  private readonly taken = new Map<string, TakenRow>()

  remember(node: ImportNode, records: readonly ImportedRecord[]) {
    const goods = findGoods(node)
    const origin = goods && findOrigin(goods)
    const mapping = goods?.mappings.find(({ target }) => target === quantityOf(goods.table))
    if (!origin || !mapping) return
    const { detail, table: block } = goods
    const quantity = mapping.source
    for (const { source, table, isAdded } of records) {
      const id = idUnder(source, detail.bill_id_name)
      const guid = textOf(source.recguid)
      // Without its key nobody can ask for it again.
      if (!isAdded || table !== block || !id || !guid || this.taken.has(guid)) continue
      const left = Number(source[quantity]) || 0
      this.taken.set(guid, { detail, id, guid, origin, quantity, left })
    }
  }

  /** How many of the goods there were when they came. */
  before(guid: string) {
    return this.taken.get(guid)?.left
  }

  /** Answers whether the bill may be saved. Who takes more than there ever were means it. */
  async confirm({ goods: block }: Bill, signal?: AbortSignal) {
    if (!block?.table.rows.size) return true
    const taken = [...this.taken.values()]
    const imports = new Set(taken.map(({ detail }) => detail.import_detail_id))
    const texts = [...imports].map((id) => {
      const rows = taken.filter(({ detail }) => detail.import_detail_id === id)
      return tellMissing(block, rows, signal)
    })
    const details = (await Promise.all(texts)).flat()
    // Whoever has given up the save is asked nothing any more.
    if (signal?.aborted) return false
    if (!details.length) return true
    const question = translateKey('common.goods_taken')
    const answer = await askMeanwhile(() => showConfirmDialog(question, { details }))
    if (answer === 'yes') this.taken.clear()
    return answer === 'yes'
  }
}

const quantityOf = ({ kind: { goods } }: BillBlock) => goods?.quantity ?? 'goodsnum'

/** Of which rows there is less by now, and less than the bill has, with both figures. One import has brought them. */
async function tellMissing(block: BillBlock, taken: readonly TakenRow[], signal?: AbortSignal) {
  const [first] = taken
  if (!first) return []
  const { detail } = first
  const keys = [...new Set(taken.map(({ id }) => id))]
  const query = { field_name: detail.bill_id_name, keys, signal, timeout: LONGEST_CHECK }
  // A save that can't be sent either tells so itself.
  const sources = await loadSourceRows(block.bill.session, detail, query).catch((error: unknown) =>
    debugLog('tellMissing: ', error),
  )
  if (!sources) return []
  return taken.flatMap((row) => {
    const source = sources.find(({ recguid }) => textOf(recguid) === row.guid)
    const left = Number(source?.[row.quantity]) || 0
    if (row.left <= left) return []
    const sumOf = (records: readonly JsonMap[]) =>
      sumDecimals(records.map((one) => Number(one[quantityOf(block)]) || 0))
    const isOfRow = (goods: JsonMap) => textOf(goods[row.origin]) === row.guid
    const goods = block.recordsOf().filter(isOfRow)
    // What the bill has stored of them is no longer left, and what is taken out of it comes back.
    const here = addDecimals(sumOf(goods), -sumOf(block.storedRecords.filter(isOfRow)))
    if (here <= left) return []
    const { goodscode, specno, goodscname } = goods[0] ?? {}
    const name = [goodscode, specno, goodscname].map(textOf).filter(Boolean).join(' ')
    return [translateKey('common.goods_left', name, formatNumberText(here), formatNumberText(left))]
  })
}
