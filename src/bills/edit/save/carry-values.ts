import { addDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { ImportFieldValue } from '@/formulas/page'
import { joinLists } from '../../import/listed-numbers'
import { Bill } from '../../model/bill'
import type { BillBlock } from '../../model/bill-block'
import { unitFieldOf } from '../../model/block-kind'
import type { CarriedChange, FormerVersion } from './carried-change'
import { getFieldTypedValue } from './saved-value'
import { isNumbering } from './stored-rows'
import { showsSame } from './touched'

interface Versions {
  from: RecordRowModel
  to: RecordRowModel
  /** What the last save has sent of it. */
  sent: JsonMap | undefined
  /** The newer version of the part whose row it is; missing for the record itself. */
  block: BillBlock | undefined
}

/** What the user has changed in a record, with the results that have followed from it. */
export function changesOfValues(
  from: RecordRowModel,
  to: RecordRowModel,
  { isCalculated, sent, stored, contested }: FormerVersion,
  target: Bill | BillBlock,
): CarriedChange[] {
  const block = target instanceof Bill ? undefined : target
  const versions = { from, to, sent: sent.get(from), block }
  const product = from.findFormField('productid')
  // Another size of the same product has brought once more what was there.
  const isSameAgain = (field: FormField) =>
    (!!field.cause || !field.isChangedByUser) &&
    field.value === field.loadedValue &&
    product?.value === product?.loadedValue
  const isOwn = (field: FormField) =>
    !isSameAgain(field) && !isCorrected(field, versions) && !isOfSameChoice(field, versions)
  const changed = from.fields.filter((field) => field.assigned && isOwn(field))
  const own = changed.filter((field) => !isCalculated(field) && !isNumbering(field))
  const results = changed.filter((field) => isCalculated(field) && !field.isWorkedOut)
  const mixed = findMixedCount(own, versions)
  if (mixed.size) contested.add(from)
  const others = [...mixed.keys()].filter((field) => !own.includes(field))
  return [
    ...own.map((field) => {
      const add = findAddition(field, versions, target, stored)
      if (add) return { field, redo: add }
      // What is no value looks like an empty one.
      const isThere = isSame(field, to) && !(field.isBeingTyped && field.message)
      const rival = (isThere ? undefined : findRival(field, versions)) ?? mixed.get(field)
      const redo = () => to.findFormField(field.field_name)?.takeOver(field)
      return { field, rival, isThere, redo }
    }),
    ...others.map((field) => {
      const redo = (values: ImportFieldValue[]) => {
        to.findFormField(field.field_name)?.takeOver(field)
        const place = { block: target, row: to, fieldName: field.field_name }
        if (isCalculated(field)) values.push({ ...place, isCalculated: true })
      }
      return { field, rival: mixed.get(field), redo }
    }),
    ...results
      .filter((field) => !others.includes(field))
      .flatMap((field) => carryResult(field, versions, target))
      // What has followed from the goods of the user gives way with them.
      .map((change) => (mixed.size ? { ...change, rival: change.rival ?? '' } : change)),
  ]
}

/**
 * The fields that one of two users has to settle, where one says in what goods are counted, or which ones they are, and the
 * other how many there are or what they cost: half of each is true for nobody. Answers what tells the user of each.
 */
function findMixedCount(own: readonly FormField[], versions: Versions): Map<FormField, string> {
  const { from, to, block } = versions
  const { kind } = block ?? {}
  if (!kind?.goods) return new Map()
  const { quantity = 'goodsnum' } = kind.goods
  const article = ['productid', 'goodscode', 'specno']
  const isMine = (field: FormField) => own.includes(field) && !isSame(field, to)
  const isOthers = (field: FormField) =>
    isTheirs(field, versions) && !showsSame(field.definition, from.data, to.data)
  const find = (names: readonly string[]) =>
    from.fields.filter(({ definition }) => names.includes(definition.dataKey))
  const rates = find(['unitrate'])
  // A corrected rate alone is right for any quantity; of two only one is.
  const isContested = (field: FormField) => isMine(field) && isOthers(field)
  const measures = [...find([...article, unitFieldOf(kind)]), ...rates.filter(isContested)]
  const counted = [...new Set([...measures, ...rates, ...find([quantity, 'price'])])]
  const isMixed =
    (measures.some(isOthers) && counted.some(isMine)) ||
    (measures.some(isMine) && counted.some(isOthers))
  if (!isMixed) return new Map()
  // With another product all has changed that goods say of themselves.
  const isReplaced = find(article).some(isOthers)
  const isOfGoods = ({ definition }: FormField) => definition.dataKey !== 'remark'
  const fields = isReplaced ? from.fields.filter(isOfGoods) : counted
  const mixed = fields.filter((field) => isMine(field) || isOthers(field))
  // What follows from another product need not be read line by line.
  const tell = (field: FormField) => (counted.includes(field) ? tellRival(field, versions) : '')
  return new Map(mixed.map((field) => [field, tell(field)]))
}

/** Whether others have corrected what has arrived of a new record, and the user has not been there since. */
function isCorrected({ definition }: FormField, { from, to, sent, block }: Versions) {
  if (!sent || !from.isNew || block?.isCard) return false
  const isAsSent = ({ data }: RecordRowModel) => showsSame(definition, sent, data)
  return isAsSent(from) && !isAsSent(to)
}

/** Others have made the same choice, and have corrected since what follows from it. */
function isOfSameChoice(field: FormField, versions: Versions) {
  const { cause } = field
  return cause?.row === versions.from && isSame(cause, versions.to) && isTheirs(field, versions)
}

/** Some fields are only there once another one has changed. */
function isSame(field: FormField, to: RecordRowModel) {
  const target = to.findFormField(field.field_name)
  return !!target && getFieldTypedValue(field) === getFieldTypedValue(target)
}

/**
 * A formula that fails in the newer version, or keeps what it finds, would leave what stood there before. What others have
 * written there stays, unless it was for goods in whose place the user has chosen others.
 */
function carryResult(
  field: FormField,
  versions: Versions,
  target: Bill | BillBlock,
): CarriedChange[] {
  const { from, to } = versions
  const { field_name } = field
  const there = to.findFormField(field_name)
  const product = from.findFormField('productid')
  const chosen = product?.assigned && !isSame(product, to) ? product : undefined
  if (!there || isSame(field, to) || (!chosen && isTheirs(field, versions))) return []
  const redo = (values: ImportFieldValue[]) => {
    there.takeOver(field)
    values.push({ block: target, row: to, fieldName: field_name, isCalculated: true })
  }
  // It gives way with the goods.
  return [{ field, rival: chosen && isTheirs(chosen, versions) ? '' : undefined, redo }]
}

/** Sums that two users have agreed for goods of their own are both for the record, and so are the numbers of their orders. */
function findAddition(
  field: FormField,
  versions: Versions,
  target: Bill | BillBlock,
  stored: FormerVersion['stored'],
) {
  const { to, sent } = versions
  const { dataKey } = field.definition
  const newer = to.findFormField(field.field_name)
  if (!newer || field.isChangedByUser || !isTheirs(field, versions)) return undefined
  if (target instanceof Bill) return joinLists(field, newer, target)
  const isSum = target.kind.rows?.rules?.[dataKey]?.isAgreedSum?.(to.data)
  if (!isSum) return undefined
  return () => {
    const counted = sent && hasArrived(target.bill, stored) ? sent[dataKey] : field.loadedValue
    const added = addDecimals(Number(field.value) || 0, -(Number(counted) || 0))
    newer.setFormFieldValue(addDecimals(Number(newer.value) || 0, added))
  }
}

/** Whether the goods of a save without an answer are there, and then their sums are, too. */
const hasArrived = ({ goods }: Bill, stored: FormerVersion['stored']) =>
  [...stored.values()].some((row) => goods?.table.rows.get(row.recordId) === row)

/** What somebody else has put into a field that the user has changed, too. */
function findRival(field: FormField, versions: Versions) {
  const { from, to, sent, block } = versions
  const { dataKey } = field.definition
  const [mine, theirs, none] = [field.value, to.data[dataKey], 0].map((value) =>
    formatFieldValueForDisplay(field.definition, value),
  )
  const isThere = block?.isCard ? !['', none].includes(theirs) : !!sent
  if ((from.isNew && !isThere) || theirs === mine) return undefined
  if (!isTheirs(field, versions)) return undefined
  // There it has only followed from a rate.
  if (block?.kind.rows?.rules?.[dataKey]?.isAgreedSum?.(to.data) === false) return undefined
  return tellRival(field, versions)
}

/** Both values; empty for what the user can't see or change. */
function tellRival(field: FormField, { from, to, block }: Versions) {
  const { definition } = field
  const [mine, theirs] = [field.value, to.data[definition.dataKey]].map((value) =>
    formatFieldValueForDisplay(definition, value),
  )
  if (field.is_readonly || !editorKindOf(field) || mine === theirs) return ''
  const place = block ? `${nameOf(block, from)}, ` : ''
  return translateKey('common.others_wrote', `${place}${field.label}`, theirs, mine)
}

/** Whether somebody else has written a value meanwhile. What the last save of the user has sent is his own. */
function isTheirs({ definition }: FormField, { from, to, sent }: Versions) {
  if (sent && showsSame(definition, sent, to.data)) return false
  const [before, now] = [from, to].map((row) => receivedValue(row, definition.dataKey))
  return textOf(before) !== textOf(now)
}

/** The server writes names in any letter case. */
function receivedValue({ received }: RecordRowModel, dataKey: string) {
  const name = Object.keys(received).find((key) => key.toLowerCase() === dataKey)
  return name === undefined ? undefined : received[name]
}

/** By what the user knows a row again. */
export function nameOf({ isCard, caption, caption_detail, kind }: BillBlock, row: RecordRowModel) {
  if (isCard) return caption
  const shown = row.fields.filter((field) => editorKindOf(field) && field.text)
  const own = shown.find(({ definition }) => kind.knownBy?.includes(definition.dataKey))
  return (own ?? shown[0])?.text ?? caption_detail
}
