// The records whose goods have come into a bill, and what has come beside these: it goes with the last of them.
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { showConfirmDialog } from '@/ui/dialogs'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import { findShares } from './brought-amounts'
import type { ImportWriter } from './import-writer'
import { addNumbers, dropNumbers } from './listed-numbers'
import { hasGoods } from './mixed-goods'
import {
  findCard,
  findGoods,
  findOrigin,
  guidsIn,
  idUnder,
  keyOfRecord,
  type ImportNode,
} from './source-rows'

/** So many fields tell which row it is. */
const TOLD_FIELDS = 4

interface GoodsSource {
  /** As it was imported. */
  readonly record: ImportNode
  /** The guids of its goods, and the field in which those of the bill keep them. */
  readonly goods: ReadonlySet<string>
  readonly origin: string
  /** The guids of the rows and files that have come beside them, with the keys that these have in the record. */
  readonly beside: ReadonlyMap<string, string>
  /** Its goods have gone, and the user knows what they have left. */
  isSettled?: true
  /** What was taken out with them, by those keys: it comes back with them. */
  gone?: ReadonlySet<string> | undefined
}

/** Something that has come beside goods, and that the user has not changed. */
export interface Leftover {
  /** Missing where he doesn't see it. */
  text: string | undefined
  /** That of a row or a file. */
  guid?: string
  takeOut(): void
}

/** Goods and what is beside them are known by their guids, which they keep in a newer version of the bill. */
export class GoodsSources {
  private readonly sources = new Map<string, GoodsSource>()
  /** Whether the bill was filled anew since it was opened: nothing in it belongs to the goods that it had then. */
  isAnew = false

  /** The guids of goods whose records are in the bill, also if these goods have gone: the first one has filled its head. */
  findKnown(bill: Bill) {
    const sources = [...this.sources.values()]
    const known = hasGoods(bill) ? sources : sources.slice(0, 1)
    return known.flatMap(({ goods }) => [...goods])
  }

  /** What comes with goods of a record that has been there before: only what has gone with them. */
  findRest(record: ImportNode, goods: ImportNode): readonly ImportNode[] {
    const gone = this.sources.get(keyOfRecord(record))?.gone
    if (!gone || !goods.rows.length) return [goods]
    return record.below.map((part) => {
      if (part === goods || findCard(part)) return part
      const { bill_id_name } = part.detail
      return { ...part, rows: part.rows.filter((row) => gone.has(idUnder(row, bill_id_name))) }
    })
  }

  /** A record is about to come in. The bill names it once for its goods: the user may have written that otherwise since. */
  makeReady(bill: Bill, record: ImportNode) {
    if (!record.isKept) this.makeRoom(bill)
    const known = this.sources.get(keyOfRecord(record))
    const isNamed = !!known && isThere(known, bill)
    const isAdded = record.isKept || hasGoods(bill)
    if (isAdded && !isNamed && findGoods(record)?.rows.length) addNumbers(bill, record)
  }

  /** `heads`: the records that have come, or those whose goods have. */
  remember(heads: ImportNode, node: ImportNode, { records, beside }: ImportWriter) {
    const goods = findGoods(node)
    if (!goods) return
    const origin = findOrigin(goods)
    const added = records.filter(({ table, isAdded }) => isAdded && table === goods.table)
    const guids = guidsIn(origin ? goods.rows : added.map(({ row }) => row.data), 'recguid')
    const isWhole = node.table instanceof Bill
    for (const row of heads.rows) {
      const record = { ...heads, rows: [row] }
      const key = keyOfRecord(record)
      const known = this.sources.get(key)
      // Goods alone leave nothing else in the bill.
      if (!known && !isWhole) continue
      this.sources.set(key, {
        record,
        goods: new Set([...(known?.goods ?? []), ...guids]),
        origin: origin ?? 'recguid',
        beside: new Map([...(known?.beside ?? []), ...beside]),
        gone: isWhole ? undefined : known?.gone,
      })
    }
  }

  /** The user has taken out goods. What has come with the last ones of a record goes as well, if he agrees. */
  async follow(bill: Bill) {
    // Some have come without goods, as others had them all.
    const left = this.findLeft(bill).filter(({ goods }) => goods.size > 0)
    dropNumbers(bill, left.map(recordOf), this.findThere(bill).map(recordOf))
    for (const source of left) source.isSettled = true
    const details = this.findLeftovers(left, bill).flatMap(({ text }) => text ?? [])
    const question = translateKey('common.goods_left_over')
    const isKept = details.length && (await showConfirmDialog(question, { details })) !== 'yes'
    if (!isKept) this.takeOut(left, bill)
  }

  /** What is left of others gives way to a record that fills the bill, unless the user has kept it. */
  private makeRoom(bill: Bill) {
    this.takeOut(this.findLeft(bill), bill)
    if (hasGoods(bill)) return
    this.sources.clear()
    this.isAnew = true
  }

  private findThere(bill: Bill) {
    return [...this.sources.values()].filter((source) => isThere(source, bill))
  }

  /** Those whose goods have gone since the last time. */
  private findLeft(bill: Bill) {
    return [...this.sources.values()].filter(
      (source) => !source.isSettled && !isThere(source, bill),
    )
  }

  private takeOut(left: readonly GoodsSource[], bill: Bill) {
    const leftovers = this.findLeftovers(left, bill)
    const sources = left.filter((source) => this.findLeftovers([source], bill).length)
    changeRowsTogether(() => {
      for (const one of leftovers) one.takeOut()
    })
    for (const source of sources) {
      source.gone = new Set(leftovers.flatMap(({ guid = '' }) => source.beside.get(guid) ?? []))
    }
  }

  /** Several can have brought the same file. */
  private findLeftovers(left: readonly GoodsSource[], bill: Bill): Leftover[] {
    const others = this.findThere(bill)
    const isLeft = (guid: string) =>
      left.some(({ beside }) => beside.has(guid)) && !others.some(({ beside }) => beside.has(guid))
    const records = left.map(({ record }) => keyOfRecord(record))
    return bill.blocks.flatMap((block) => {
      const found = [
        ...findRows(block, isLeft),
        ...findFiles(block, isLeft),
        ...findShares(block, records),
      ]
      return block.isShownInEdit ? found : found.map((one) => ({ ...one, text: undefined }))
    })
  }
}

const recordOf = ({ record }: GoodsSource) => record

const isThere = ({ goods, origin }: GoodsSource, { blocks }: Bill) =>
  blocks.some(
    (block) => block.kind.goods && block.recordsOf().some((row) => goods.has(textOf(row[origin]))),
  )

const findRows = (block: BillBlock, isLeft: (guid: string) => boolean): Leftover[] =>
  [...block.table.rows.values()].flatMap((row) => {
    const guid = textOf(row.data.recguid)
    if (!isLeft(guid) || row.fields.some(({ isChangedByUser }) => isChangedByUser)) return []
    return [{ text: tellRow(row, block), guid, takeOut: () => block.removeRecords(row.recordId) }]
  })

function tellRow({ fields, data }: RecordRowModel, block: BillBlock) {
  const texts = fields
    .filter((field) => editorKindOf(field) && field.value)
    .map(({ text, definition }) => block.rewrite(text, definition.dataKey, data))
  return texts.filter(Boolean).slice(0, TOLD_FIELDS).join(' ')
}

const findFiles = (block: BillBlock, isLeft: (guid: string) => boolean): Leftover[] =>
  block
    .filesOf()
    .filter(({ key }) => isLeft(key))
    .map((file) => ({
      text: file.name,
      guid: file.key,
      takeOut: () => file.markAttachmentRemoved(),
    }))
