import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { valuesOfCopy, type ImportFieldValue } from '@/formulas/page'
import type { Bill } from '../../model/bill'
import type { BillBlock } from '../../model/bill-block'
import type { CarriedChange, FormerVersion } from './carried-change'
import { changesOfValues, nameOf } from './carry-values'
import { findStoredOwner, isStoredAs } from './stored-rows'
import { isAsReceived, touchedPairs, touchedRows } from './touched'

/**
 * What the user has changed in a record and a newer version lacks. So nothing is doubled when a save has reached the
 * server and its answer got lost.
 */
export function findChanges(
  from: Bill,
  to: Bill,
  given: Omit<FormerVersion, 'stored' | 'contested'>,
): CarriedChange[] {
  const former: FormerVersion = { ...given, stored: new Map(), contested: new Set() }
  const own = from.head && to.head ? changesOfValues(from.head, to.head, former, to) : []
  const changes = [...own, ...changesOfBlocks(from.blocks, to.blocks, former)]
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
  former: FormerVersion,
): CarriedChange[] =>
  touchedPairs(from, to).flatMap(([block, target]) => [
    ...changesOfRows(block, target, former),
    ...changesOfBlocks(block.childBlocks, target.childBlocks, former),
  ])

function changesOfRows(
  block: BillBlock,
  target: BillBlock,
  former: FormerVersion,
): CarriedChange[] {
  const others = new Map(target.table.rows)
  const told = new Set([...others.values()].flatMap(({ data }) => Object.keys(data)))
  const findStored = (row: RecordRowModel) =>
    [...others.values()].find((other) => isStoredAs(block, row, other, { ...former, told }))
  const withOwner = (row: RecordRowModel, changes: readonly CarriedChange[]): CarriedChange[] => {
    const owner = block.ownerOf(row)
    const isContested = !!owner && former.contested.has(owner)
    return changes.map((one) => (isContested ? { ...one, rival: one.rival ?? '' } : one))
  }
  const removals = [...block.table.removedRows].flatMap(([id, row]) => {
    const other = others.get(id) ?? findStored(row)
    if (!other) return []
    others.delete(other.recordId)
    const isChanged = !isAsReceived(row, other) && !former.sent.has(row)
    const rival = isChanged ? translateKey('common.others_changed', nameOf(block, row)) : undefined
    return withOwner(row, [{ rival, redo: () => target.table.removeListRow(other.recordId) }])
  })
  const changed = touchedRows(block, (row) => hasOwnValues(row, former))
  const isMadeAnew =
    block.type.isMadeAtOnce && changed.some(({ recordId }) => !target.table.rows.has(recordId))
  const ownWork = isMadeAnew ? [...block.table.rows.values()] : changed
  const changes = (isMadeAnew ? ownWork : touchedRows(block)).flatMap((row) => {
    const storedOwner = findStoredOwner(block, row, former)
    const owner = target.ownerOf(row) ?? storedOwner
    // It comes along with its owner.
    if (block.ownerOf(row) && !owner) return []
    const known = others.get(row.recordId) ?? findStored(row)
    // Nobody misses a deleted one that has only followed the rest of the record, or has arrived with its owner.
    const isMissed = ownWork.includes(row) && !(storedOwner && former.sent.has(row))
    if (!known) return isMissed ? withOwner(row, [addition(block, target, row, former, owner)]) : []
    others.delete(known.recordId)
    if (row.isNew) former.stored.set(row, known)
    return withOwner(row, changesOfValues(row, known, former, target))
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
function hasOwnValues(row: RecordRowModel, { isCalculated }: FormerVersion) {
  const changed = [...row.loadedValues.keys()].flatMap((name) => row.findFormField(name) ?? [])
  const isOwn = (field: FormField) => !field.cause && !isCalculated(field)
  return row.isNew || row.isUnsaved || changed.some(isOwn)
}

/** What was emptied stays so, and a choice whose data have not come has to be made again. */
const isOpen = ({ value, isIncomplete, isUnanswered }: FormField) =>
  value === undefined || isIncomplete || isUnanswered

/** Puts a new row in, or once more one that somebody else has deleted, with all that belongs to it. */
function addition(
  block: BillBlock,
  target: BillBlock,
  row: RecordRowModel,
  former: FormerVersion,
  owner: RecordRowModel | undefined,
): CarriedChange {
  return {
    rival: row.isNew ? undefined : translateKey('common.others_deleted', nameOf(block, row)),
    isSentAgain: row.isNew && former.sent.has(row),
    redo: (values) => void values.push(...putIn(block, target, row, former, owner)),
  }
}

/** Answers what formulas have to hear of. */
function putIn(
  block: BillBlock,
  target: BillBlock,
  row: RecordRowModel,
  former: FormerVersion,
  owner?: RecordRowModel,
): ImportFieldValue[] {
  const changed = row.fields.filter(
    (field) => field.assigned && (isOpen(field) || !former.isCalculated(field)),
  )
  // It begins as it did here: what has been written since still counts as such.
  const before = changed.map(({ definition, loadedValue }) => [definition.dataKey, loadedValue])
  const data = { ...row.data, ...Object.fromEntries(before), [block.keyField]: undefined }
  const added = target.addCopy(data, owner)
  if (!added) return []
  for (const field of changed) added.findFormField(field.field_name)?.takeOver(field)
  const values = valuesOfCopy(target, { from: row, to: added }, former.isCalculated)
  const below = block.childBlocks.flatMap((child, index) => {
    const targetChild = target.childBlocks[index]
    if (!targetChild) return []
    const rows = [...child.table.rows.values()].filter((one) => child.ownerOf(one) === row)
    return rows.flatMap((one) => putIn(child, targetChild, one, former, added))
  })
  return [...values, ...below]
}
