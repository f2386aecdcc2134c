// The records whose goods have come into a bill, and what has come beside these: it goes with the last of them.
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { showConfirmDialog } from '@/ui/dialogs'
import { showWarningToast } from '@/ui/overlay'
import { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import { AgreedSums, type Leftover } from './agreed-sums'
import type { ImportWriter } from './import-writer'
import { addNumbers, dropNumbers } from './listed-numbers'
import {
  findCard,
  findGoods,
  findOrigin,
  guidsIn,
  hasGoods,
  keyOfRecord,
  keyOfRow,
  type ImportNode,
} from './source-rows'

/** So many fields tell which row it is. */
const TOLD_FIELDS = 4

interface GoodsSource {
  /** As it was imported. */
  readonly record: ImportNode
  /** The guids of its goods, there and here: copies keep those there, and rows for which others are chosen their own. */
  readonly goods: ReadonlySet<string>
  /** The field in which goods keep the guid there. */
  readonly origin: string | undefined
  /** The guids of the rows and files that have come beside them, with the keys that these have in the record. */
  readonly beside: ReadonlyMap<string, string>
  /** Its goods have gone, and the user knows what they have left. */
  isSettled?: boolean
}

/** Goods and what is beside them are known by their guids, which they keep in a newer version of the bill. */
export class GoodsSources {
  readonly sums = new AgreedSums()
  private readonly sources = new Map<string, GoodsSource>()
  /** The one that has filled the bill when it had no goods: what the bill says of itself was agreed for that one. */
  private first: string | undefined

  /** Whether another bill has come into this one as a whole: not only its goods, nor a customer with his terms. */
  get hasSome() {
    return this.sources.size > 0
  }

  /** The guids of the goods that the bill was made for, also if they have gone; undefined: it had them when it was opened. */
  get ofFirst() {
    return this.first === undefined ? undefined : (this.sources.get(this.first)?.goods ?? [])
  }

  /** A record is about to fill the bill. */
  begin(bill: Bill, record: ImportNode) {
    if (!hasGoods(bill)) this.first = keyOfRecord(record)
  }

  /**
   * What a record brings that isn't there yet. `isKnown`: goods of it have come before. As long as they are there only more
   * goods come: what lacks beside them the user has taken out himself.
   */
  findMissing(
    record: ImportNode,
    goods: ImportNode,
    bill: Bill,
    { isKnown }: { isKnown: boolean },
  ): readonly ImportNode[] {
    const source = this.sources.get(keyOfRecord(record))
    if (isKnown && (!source || !goods.rows.length || isThere(source, bill))) return [goods]
    const known = this.findKeysBeside(bill)
    return record.below.map((part) => {
      if (part === goods || findCard(part)) return part
      return { ...part, rows: part.rows.filter((row) => !known.has(keyOfRow(part.detail, row))) }
    })
  }

  /** Of the rows beside goods that are still there. */
  private findKeysBeside({ blocks }: Bill) {
    const guids = blocks.flatMap((block) => [...guidsIn(block.recordsOf(), 'recguid')])
    const sources = [...this.sources.values()]
    return new Set(sources.flatMap(({ beside }) => guids.flatMap((guid) => beside.get(guid) || [])))
  }

  /** `heads`: the records that have come, or those whose goods have. */
  remember(bill: Bill, heads: ImportNode, node: ImportNode, { records, beside }: ImportWriter) {
    const goods = findGoods(node)
    if (!goods) return
    const added = records.filter(({ table, isAdded }) => isAdded && table === goods.table)
    const guids = guidsIn([...goods.rows, ...added.map(({ row }) => row.data)], 'recguid')
    for (const row of heads.rows) {
      const record = { ...heads, rows: [row] }
      const key = keyOfRecord(record)
      const known = this.sources.get(key)
      // Goods alone leave nothing else in the bill.
      if (!known && !(node.table instanceof Bill)) continue
      if (goods.rows.length) addNumbers(bill, record)
      this.sources.set(key, {
        record,
        goods: new Set([...(known?.goods ?? []), ...guids]),
        origin: findOrigin(goods),
        beside: new Map([...(known?.beside ?? []), ...beside]),
      })
    }
  }

  /** The user has taken out goods. What has come with the last ones of a record goes as well, if he agrees. */
  async follow(bill: Bill) {
    const sources = [...this.sources.values()]
    const there = sources.filter((source) => isThere(source, bill))
    // Some have come without goods, as others had them all.
    const left = sources.filter(
      (source) => !source.isSettled && source.goods.size > 0 && !there.includes(source),
    )
    for (const source of left) source.isSettled = true
    dropNumbers(bill, left.map(recordOf), there.map(recordOf))
    // Several can have brought the same file.
    const isLeft = (guid: string) =>
      left.some(({ beside }) => beside.has(guid)) && !there.some(({ beside }) => beside.has(guid))
    const leftovers = this.findLeftovers(bill, left, isLeft)
    const details = leftovers.flatMap(({ text }) => text ?? [])
    const question = translateKey('common.goods_left_over')
    if (details.length && (await showConfirmDialog(question, { details })) !== 'yes') return
    changeRowsTogether(() => {
      for (const one of leftovers) one.takeOut()
    })
    const kept = bill.blocks
      .filter(({ isShownInEdit }) => isShownInEdit)
      .flatMap((block) => rowsLeft(block, isLeft).map((row) => tellRow(row, block)))
    if (kept.length) showWarningToast(translateKey('common.sums_to_check', kept.join(', ')))
  }

  private findLeftovers(
    bill: Bill,
    left: readonly GoodsSource[],
    isLeft: (guid: string) => boolean,
  ): Leftover[] {
    const beside = bill.blocks.flatMap((block) => {
      const found = [...findRows(block, isLeft), ...findFiles(block, isLeft)]
      return block.isShownInEdit ? found : found.map((one) => ({ ...one, text: undefined }))
    })
    return [...beside, ...this.sums.findLeftovers(bill, left.map(recordOf).map(keyOfRecord))]
  }
}

const recordOf = ({ record }: GoodsSource) => record

const isThere = ({ goods, origin = '' }: GoodsSource, { blocks }: Bill) =>
  blocks
    .filter(({ kind }) => kind.goods)
    .flatMap((block) => block.recordsOf())
    .some((row) => [row.recguid, row[origin]].some((guid) => goods.has(textOf(guid))))

const rowsLeft = ({ table }: BillBlock, isLeft: (guid: string) => boolean) =>
  [...table.rows.values()].filter(({ data }) => isLeft(textOf(data.recguid)))

/** What the user has changed stays. */
const findRows = (block: BillBlock, isLeft: (guid: string) => boolean): Leftover[] =>
  rowsLeft(block, isLeft)
    .filter(({ fields }) => !fields.some(({ isChangedByUser }) => isChangedByUser))
    .map((row) => ({
      text: tellRow(row, block),
      takeOut: () => block.removeRecords(row.recordId),
    }))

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
    .map((file) => ({ text: file.name, takeOut: () => file.markAttachmentRemoved() }))
