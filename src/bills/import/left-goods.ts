// Two can take the same goods of another bill, such as a notice, before either has saved: the second one learns of it.
import { addDecimals, formatNumberText } from '@/core/decimals'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import type { BillBlock } from '../model/bill-block'
import type { ImportDetail } from '../model/import-scheme'
import { loadSourceRows } from './import-loader'
import type { ImportedRecord } from './import-writer'
import { findGoods, idUnder, type ImportNode } from './source-rows'

/** Goods that have come from a row of another bill. */
interface TakenGoods {
  block: BillBlock
  row: RecordRowModel
  detail: ImportDetail
  /** The key of the other row. */
  id: string
  /** The field in which that one says how many there are, and how many there were. */
  quantity: string
  left: number
  /** In another one they are not to be compared. */
  unit: unknown
}

export class LeftGoods {
  private taken: TakenGoods[] = []

  remember(node: ImportNode, records: readonly ImportedRecord[]) {
    const goods = findGoods(node)
    const fields = goods && fieldsOf(goods.table)
    const mapping = goods?.mappings.find(({ target }) => target === fields?.quantity)
    if (!fields || !mapping || mapping.fixed !== undefined) return
    const { detail, table: block } = goods
    const quantity = mapping.source
    for (const { row, source, table, isAdded } of records) {
      if (!isAdded || table !== block) continue
      const id = idUnder(source, detail.bill_id_name)
      const left = Number(source[quantity]) || 0
      this.taken.push({ block, row, detail, id, quantity, left, unit: row.data[fields.unit] })
    }
  }

  /** Answers whether the bill may be saved. Who takes more than there ever were means it. */
  async confirm() {
    const here = this.taken.filter(isThere)
    const imports = new Set(here.map(({ detail }) => detail.import_detail_id))
    const texts = [...imports].map((id) =>
      tellMissing(here.filter(({ detail }) => detail.import_detail_id === id)),
    )
    const details = (await Promise.all(texts)).flat()
    if (!details.length) return true
    const question = translateKey('common.goods_taken')
    const answer = await askMeanwhile(() => showConfirmDialog(question, { details }))
    if (answer === 'yes') this.taken = []
    return answer === 'yes'
  }
}

const fieldsOf = ({ kind }: BillBlock) => ({
  quantity: 'goodsnum',
  unit: 'goodsunit',
  ...kind.goods,
})

const isThere = ({ block, row, unit }: TakenGoods) =>
  row.isNew && block.table.rows.get(row.recordId) === row && row.data[fieldsOf(block).unit] === unit

/** Of which goods there are fewer by now, and fewer than the bill has, with both figures. One import has brought them. */
async function tellMissing(goods: readonly TakenGoods[]) {
  const [first] = goods
  if (!first) return []
  const { block, detail, quantity } = first
  const keys = [...new Set(goods.map(({ id }) => id))]
  const query = { field_name: detail.bill_id_name, keys }
  // A save that can't be sent either tells so itself.
  const sources = await loadSourceRows(block.bill.session, detail, query).catch((error: unknown) =>
    debugLog('tellMissing: ', error),
  )
  if (!sources) return []
  return keys.flatMap((id) => {
    const own = goods.filter((one) => one.id === id)
    const taken = sumOf(own.map(({ row }) => row.data[fieldsOf(block).quantity]))
    const others = sources.filter((source) => idUnder(source, detail.bill_id_name) === id)
    const left = sumOf(others.map((source) => source[quantity]))
    if (taken <= left || own.some((one) => one.left <= left)) return []
    const { goodscode, specno, goodscname } = own[0]?.row.data ?? {}
    const name = [goodscode, specno, goodscname].map(textOf).filter(Boolean).join(' ')
    return [
      translateKey('common.goods_left', name, formatNumberText(taken), formatNumberText(left)),
    ]
  })
}

const sumOf = (values: readonly unknown[]) =>
  values.map((value) => Number(value) || 0).reduce(addDecimals, 0)
