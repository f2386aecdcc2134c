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
import { giveUpCurrency } from './kept-values'
import { addNumbers, dropNumbers } from './listed-numbers'
import { hasGoods } from './mixed-goods'
import { findReplaced } from './replaced-terms'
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
  /** The guids of its goods, there and here: copies keep those there, and rows for which others are chosen their own. */
  goods: ReadonlySet<string>
  /** The field in which goods keep the guid there. */
  readonly origin: string | undefined
  /** The guids of the rows and files that have come beside them, with the keys that these have in the record. */
  readonly beside: ReadonlyMap<string, string>
  /** Its goods have gone, and the user knows what they have left. */
  isSettled?: boolean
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
  /** The user wants it without the goods, too. */
  keep?(): void
}

/** Goods and what is beside them are known by their guids, which they keep in a newer version of the bill. */
export class GoodsSources {
  private readonly sources = new Map<string, GoodsSource>()
  /** The one that has filled the bill while it was open: what had come before has nothing to do with its head. */
  filledBy: string | undefined

  /** Whether another bill has come into this one as a whole: not only its goods, nor a customer with his terms. */
  get hasSome() {
    return this.sources.size > 0
  }

  /** The records of which the bill has goods, by their keys. */
  findRecords(bill: Bill) {
    return this.findThere(bill).map(keyOf)
  }

  /** The guids of goods to which the bill is made, also if they have gone. */
  findKnown(bill: Bill) {
    const first = hasGoods(bill) ? undefined : this.sources.get(this.filledBy ?? '')
    return (first ? [first] : [...this.sources.values()]).flatMap(({ goods }) => [...goods])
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

  /** A record is about to come in as a whole. What is left of goods gives way to it: of others the user may have kept that. */
  makeRoom(bill: Bill, record: ImportNode) {
    const key = keyOfRecord(record)
    this.takeOut(this.findLeft(bill, this.sources.get(key)), bill)
    if (hasGoods(bill)) return
    for (const source of this.sources.values()) source.goods = new Set()
    this.filledBy = key
  }

  /** `heads`: the records that have come, or those whose goods have. */
  remember(bill: Bill, heads: ImportNode, node: ImportNode, { records, beside }: ImportWriter) {
    const goods = findGoods(node)
    if (!goods) return
    const added = records.filter(({ table, isAdded }) => isAdded && table === goods.table)
    const guids = guidsIn([...goods.rows, ...added.map(({ row }) => row.data)], 'recguid')
    const isWhole = node.table instanceof Bill
    for (const row of heads.rows) {
      const record = { ...heads, rows: [row] }
      const key = keyOfRecord(record)
      const known = this.sources.get(key)
      // Goods alone leave nothing else in the bill.
      if (!known && !isWhole) continue
      // The bill names it once for its goods: the user may have written that otherwise since.
      if (goods.rows.length && (!known || known.isSettled)) addNumbers(bill, record)
      this.sources.set(key, {
        record,
        goods: new Set([...(known?.goods ?? []), ...guids]),
        origin: findOrigin(goods),
        beside: new Map([...(known?.beside ?? []), ...beside]),
        gone: isWhole ? undefined : known?.gone,
      })
    }
  }

  /** The user has taken out goods. What has come with the last ones of a record goes as well, if he agrees. */
  async follow(bill: Bill) {
    // Some have come without goods, as others had them all.
    const left = this.findLeft(bill).filter(({ goods }) => goods.size > 0)
    giveUpCurrency(bill)
    dropNumbers(bill, left.map(recordOf), this.findThere(bill).map(recordOf))
    for (const source of left) source.isSettled = true
    const leftovers = this.findLeftovers(left, bill)
    const details = leftovers.flatMap(({ text }) => text ?? [])
    const question = translateKey('common.goods_left_over')
    const isKept = details.length && (await showConfirmDialog(question, { details })) !== 'yes'
    if (isKept) for (const { keep } of leftovers) keep?.()
    else this.takeOut(left, bill)
  }

  private findThere(bill: Bill) {
    return [...this.sources.values()].filter((source) => isThere(source, bill))
  }

  /** Those whose goods have gone since the last time. `again`: this one also if they had before. */
  private findLeft(bill: Bill, again?: GoodsSource) {
    return [...this.sources.values()].filter(
      (source) => (source === again || !source.isSettled) && !isThere(source, bill),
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
    const records = left.map(keyOf)
    return bill.blocks.flatMap((block) => {
      const found = [
        ...findRows(block, isLeft),
        ...findFiles(block, isLeft),
        ...findReplaced(block, records, others.map(keyOf)),
        ...findShares(block, records),
      ]
      return block.isShownInEdit ? found : found.map((one) => ({ ...one, text: undefined }))
    })
  }
}

const recordOf = ({ record }: GoodsSource) => record
const keyOf = ({ record }: GoodsSource) => keyOfRecord(record)

const isThere = ({ goods, origin = '' }: GoodsSource, { blocks }: Bill) =>
  blocks
    .filter(({ kind }) => kind.goods)
    .flatMap((block) => block.recordsOf())
    .some((row) => [row.recguid, row[origin]].some((guid) => goods.has(textOf(guid))))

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
