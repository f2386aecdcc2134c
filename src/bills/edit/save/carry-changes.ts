import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { valuesOfRow, type ImportFieldValue } from '@/formulas/page'
import type { Bill } from '../../model/bill'
import type { BillBlock } from '../../model/bill-block'
import { getFieldTypedValue } from './saved-value'
import { haveSameGuid, isAsReceived, showsSame, touchedPairs, touchedRows } from './touched'

/** Something that the user has done to a record, ready to be done again in a newer version of it. */
export interface CarriedChange {
  /** Missing where it is about a whole record. */
  field?: FormField
  /**
   * What somebody else has done to the same meanwhile, so that one of the two has to give way. Empty where it doesn't
   * show, and follows from something that does.
   */
  rival?: string | undefined
  /** The newer version has it by now: it only has to stay so, whatever follows from the other changes. */
  isThere?: boolean
  /** `values`: takes those that formulas have to hear of. */
  redo(values: ImportFieldValue[]): void
}

/** What the records held that a save has sent without hearing how it ended: the server may have it. */
export type SentRecords = ReadonlyMap<RecordRowModel, JsonMap>

interface Origin {
  /** Whether the field follows from others: it does so anew in the newer version. */
  isCalculated: (field: FormField) => boolean
  sent: SentRecords
  /** The new records that the server has by now, as it has them: maybe under other keys. */
  stored: Map<RecordRowModel, RecordRowModel>
}

/**
 * What the user has changed in a record and a newer version lacks. So nothing is doubled when a save has reached the
 * server and its answer got lost.
 */
export function findChanges(from: Bill, to: Bill, given: Omit<Origin, 'stored'>): CarriedChange[] {
  const origin: Origin = { ...given, stored: new Map() }
  const own = from.head && to.head ? changesOfValues(from.head, to.head, origin) : []
  const changes = [...own, ...changesOfBlocks(from.blocks, to.blocks, origin)]
  const contested = new Set(
    changes.flatMap(({ field, rival }) => (field && rival !== undefined ? [field] : [])),
  )
  // What a choice has brought along gives way with it.
  return changes.map((change) => {
    const cause = change.field?.cause
    return cause && contested.has(cause) ? { ...change, rival: change.rival ?? '' } : change
  })
}

const changesOfBlocks = (
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  origin: Origin,
): CarriedChange[] =>
  touchedPairs(from, to).flatMap(([block, target]) => [
    ...changesOfRows(block, target, origin),
    ...changesOfBlocks(block.childBlocks, target.childBlocks, origin),
  ])

function changesOfRows(block: BillBlock, target: BillBlock, origin: Origin): CarriedChange[] {
  const others = new Map(target.table.rows)
  const told = new Set([...others.values()].flatMap(({ data }) => Object.keys(data)))
  const findStored = (row: RecordRowModel) =>
    [...others.values()].find((other) => isStoredAs(block, row, other, { ...origin, told }))
  const removals = [...block.table.removedRows].flatMap(([id, row]) => {
    const other = others.get(id) ?? findStored(row)
    if (!other) return []
    others.delete(other.recordId)
    const isChanged = !isAsReceived(row, other) && !origin.sent.has(row)
    const rival = isChanged ? translateKey('common.others_changed', nameOf(block, row)) : undefined
    return [{ rival, redo: () => target.table.removeListRow(other.recordId) }]
  })
  const changed = touchedRows(block, (row) => hasOwnValues(row, origin))
  const isMadeAnew =
    block.type.isMadeAtOnce && changed.some(({ recordId }) => !target.table.rows.has(recordId))
  const ownWork = isMadeAnew ? [...block.table.rows.values()] : changed
  const changes = (isMadeAnew ? ownWork : touchedRows(block)).flatMap((row) => {
    const storedOwner = findStoredOwner(block, row, origin)
    const owner = target.ownerOf(row) ?? storedOwner
    // It comes along with its owner.
    if (block.ownerOf(row) && !owner) return []
    const known = others.get(row.recordId) ?? findStored(row)
    // Nobody misses a deleted one that has only followed the rest of the record, or has arrived with its owner.
    const isMissed = ownWork.includes(row) && !(storedOwner && origin.sent.has(row))
    if (!known) return isMissed ? [addition(block, target, row, origin, owner)] : []
    others.delete(known.recordId)
    if (row.isNew) origin.stored.set(row, known)
    return changesOfValues(row, known, origin, block)
  })
  const all = [...removals, ...changes]
  return isMadeAnew ? replaceAll(target, [...others.keys()], all) : all
}

/** What is put together all at once is so by one of the two: with the rows of both it would count everything twice. */
function replaceAll(
  { table, caption }: BillBlock,
  others: readonly number[],
  changes: readonly CarriedChange[],
): CarriedChange[] {
  const isContested = others.length > 0 || changes.some(({ rival }) => rival)
  const rival = isContested ? translateKey('common.others_changed', caption) : undefined
  const removal = { redo: () => table.removeListRow(...others) }
  return [removal, ...changes].map((change) => ({ ...change, rival }))
}

/** Whether the user has written something in a row himself, or has put it in. */
function hasOwnValues(row: RecordRowModel, { isCalculated }: Origin) {
  const changed = [...row.loadedValues.keys()].flatMap((name) => row.findFormField(name) ?? [])
  const isOwn = (field: FormField) => !field.cause && !isCalculated(field)
  return row.isNew || row.isUnsaved || changed.some(isOwn)
}

/** Puts a new row in, or once more one that somebody else has deleted, with all that belongs to it. */
function addition(
  block: BillBlock,
  target: BillBlock,
  row: RecordRowModel,
  origin: Origin,
  owner: RecordRowModel | undefined,
): CarriedChange {
  return {
    rival: row.isNew ? undefined : translateKey('common.others_deleted', nameOf(block, row)),
    redo: (values) => void values.push(...putIn(block, target, row, origin, owner)),
  }
}

/** The record of the part above that a row belongs to, if that has come to the server as a new one. */
function findStoredOwner(block: BillBlock, row: RecordRowModel, { stored }: Origin) {
  const owner = block.ownerOf(row)
  return owner && stored.get(owner)
}

/** Answers what formulas have to hear of. */
function putIn(
  block: BillBlock,
  target: BillBlock,
  row: RecordRowModel,
  origin: Origin,
  owner?: RecordRowModel,
): ImportFieldValue[] {
  const added = target.addCopy({ ...row.data, [block.keyField]: undefined }, owner)
  if (!added) return []
  for (const field of row.fields) {
    // What was emptied stays so, and a choice whose data have not come has to be made again.
    const isOpen = field.value === undefined || field.isIncomplete || field.isUnanswered
    if (field.assigned && isOpen) added.findFormField(field.field_name)?.takeOver(field)
  }
  const values = valuesOfRow(target, added).map((value) => {
    const field = row.findFormField(value.fieldName)
    return { ...value, isCalculated: !!field && origin.isCalculated(field) }
  })
  const below = block.childBlocks.flatMap((child, index) => {
    const targetChild = target.childBlocks[index]
    if (!targetChild) return []
    const rows = [...child.table.rows.values()].filter((one) => child.ownerOf(one) === row)
    return rows.flatMap((one) => putIn(child, targetChild, one, origin, added))
  })
  return [...values, ...below]
}

/** Whether the server has a new row by now. `told`: the fields that it names at all in such rows. */
function isStoredAs(
  block: BillBlock,
  row: RecordRowModel,
  other: RecordRowModel,
  { told, ...origin }: Origin & { told: ReadonlySet<string> },
) {
  const { table, keyField, isCard, link, kind, above } = block
  const { sent } = origin
  // The user may have changed it since.
  const data = sent.get(row) ?? row.data
  const owner = link && { [link.parentField]: data[link.field] }
  const ownerThere = findStoredOwner(block, row, origin)?.data ?? owner
  if (!row.isNew || (above && !block.belongsTo(other.data, ownerThere))) return false
  if (isCard) return true
  if (!sent.has(row) || table.rows.has(other.recordId)) return false
  const hasGuid = !(above && link) && row.findFormField('recguid')
  const isSame = hasGuid ? haveSameGuid(data, other.data) : undefined
  if (isSame !== undefined) return isSame
  // These have no guid of their own. What nobody sees may have been filled in by the save itself.
  const keysOfBill = [kind.masterKey, above?.kind.masterKey].map((name) => name?.toLowerCase())
  const keys = [keyField, 'recguid', ...keysOfBill]
  return row.fields.every((field) => {
    const { definition, is_visible } = field
    const { dataKey } = definition
    const isCompared = kind.knownBy?.includes(dataKey) ?? (is_visible && !keys.includes(dataKey))
    const isOpen = !isCompared || data[dataKey] === undefined || !told.has(dataKey)
    return isOpen || isNumbering(field, data) || showsSame(definition, data, other.data)
  })
}

/** `block`: the part whose row it is; missing for the record itself. */
function changesOfValues(
  from: RecordRowModel,
  to: RecordRowModel,
  { isCalculated, sent }: Origin,
  block?: BillBlock,
): CarriedChange[] {
  const own = from.fields.filter(
    (field) => field.assigned && !isCalculated(field) && !isNumbering(field),
  )
  const isSame = (field: FormField) => {
    // Some fields are only there once another one has changed.
    const target = to.findFormField(field.field_name)
    return !!target && getFieldTypedValue(field) === getFieldTypedValue(target)
  }
  return own.map((field) => {
    const isThere = isSame(field)
    const rival = isThere ? undefined : findRival(field, { from, to, sent: sent.get(from), block })
    const redo = () => to.findFormField(field.field_name)?.takeOver(field)
    return { field, rival, isThere, redo }
  })
}

interface Versions {
  from: RecordRowModel
  to: RecordRowModel
  sent: JsonMap | undefined
  block: BillBlock | undefined
}

/** What somebody else has put into a field that the user has changed, too. */
function findRival(field: FormField, { from, to, sent, block }: Versions) {
  const { dataKey } = field.definition
  const show = (value: unknown) => formatFieldValueForDisplay(field.definition, value)
  const [mine, theirs] = [show(field.value), show(to.data[dataKey])]
  const before = receivedValue(from, dataKey)
  const isTheirs = from.isNew
    ? !!block?.isCard && !['', show(0)].includes(theirs)
    : textOf(before) !== textOf(receivedValue(to, dataKey))
  const isOwn = !!sent && showsSame(field.definition, sent, to.data)
  if (!isTheirs || theirs === mine || isOwn) return undefined
  if (field.is_readonly || !editorKindOf(field)) return ''
  const place = block ? `${nameOf(block, from)}, ` : ''
  return translateKey('common.others_wrote', `${place}${field.label}`, theirs, mine)
}

/** The server writes names in any letter case. */
function receivedValue({ received }: RecordRowModel, dataKey: string) {
  const name = Object.keys(received).find((key) => key.toLowerCase() === dataKey)
  return name === undefined ? undefined : received[name]
}

/** By what the user knows a row again. */
function nameOf({ isCard, caption, caption_detail }: BillBlock, row: RecordRowModel) {
  if (isCard) return caption
  return row.fields.find((field) => editorKindOf(field) && field.text)?.text ?? caption_detail
}

/** The server has put a number in place of the asterisks. One that the user has typed is a change like any other. */
function isNumbering(field: FormField, data = field.row.data) {
  const { row, field_name } = field
  const numbered = field.autoNumber ? field : row.findFormField(field_name.replace(/^_+/, ''))
  const isNumbered = row.isNew && !!numbered?.autoNumber
  return isNumbered && textOf(data[numbered.definition.dataKey]).includes('*')
}
