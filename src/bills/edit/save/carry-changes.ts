import { toRaw } from 'vue'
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

/** Something that the user has done to a record, ready to be done again in a newer version of it. */
export interface CarriedChange {
  /** Missing where it is about a whole record. */
  field?: FormField
  /**
   * What somebody else has done to the same meanwhile, so that one of the two has to give way. Empty where it doesn't
   * show, and follows from something that does.
   */
  rival?: string | undefined
  /** `values`: takes those that formulas have to hear of. */
  redo(values: ImportFieldValue[]): void
}

/** What the records held that a save has sent without hearing how it ended: the server may have it. */
export type SentRecords = ReadonlyMap<RecordRowModel, JsonMap>

interface Origin {
  /** Whether the field follows from others: it does so anew in the newer version. */
  isCalculated: (field: FormField) => boolean
  sent: SentRecords
}

/** Gets the newer version of what the user has changed: the record, and the tables that he has written in. */
export async function loadTouched(from: Bill, to: Bill) {
  const touched = from.blocks.filter(({ isModified }) => isModified)
  await Promise.all([
    to.loadForEditing(touched.map(({ name }) => name)),
    loadBelow(from.blocks, to.blocks),
  ])
}

/** `above`: the part whose records they belong to. */
async function loadBelow(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  above?: BillBlock,
): Promise<unknown> {
  return Promise.all(
    pairs(from, to).map(([block, target]) =>
      Promise.all([
        loadChangedRecords(block, target),
        carryFiles(block, target, above),
        loadBelow(block.childBlocks, target.childBlocks, block),
      ]),
    ),
  )
}

/** The parts in which the user has changed something, with those of the newer version. */
function pairs(from: readonly BillBlock[], to: readonly BillBlock[]) {
  return from.flatMap((block, index): [BillBlock, BillBlock][] => {
    const target = to[index]
    return target && block.isModified ? [[block, target]] : []
  })
}

/** Those of its records that the user has changed, or something that belongs to them. */
function touchedRows(
  { table, childBlocks }: BillBlock,
  isTouched = (row: RecordRowModel) => row.isModified,
): RecordRowModel[] {
  const changedBelow = childBlocks.flatMap((child) =>
    [...touchedRows(child, isTouched), ...child.table.removedRows.values()].map((row) =>
      child.ownerOf(row),
    ),
  )
  const owners = new Set(changedBelow)
  const guidsOfFiles = new Set(childBlocks.flatMap((child) => [...guidsOfChangedFiles(child)]))
  return [...table.rows.values()].filter(
    (row) => isTouched(row) || owners.has(row) || guidsOfFiles.has(textOf(row.data.recguid)),
  )
}

/** What belongs to the records of another part comes only when somebody looks at it. */
async function loadChangedRecords(block: BillBlock, target: BillBlock) {
  const { table, link } = block
  if (!link) return
  const changed = [...touchedRows(block), ...table.removedRows.values()]
  // Nobody else has put anything below a new record.
  const owners = new Set(changed.map(({ data }) => data[link.field])).values()
  const stored = [...owners].filter((owner) => !(Number(owner) < 1))
  await Promise.all(stored.map((owner) => target.load({ [link.parentField]: owner })))
}

/** Those that the server has by now are known by their guids. */
async function carryFiles(block: BillBlock, target: BillBlock, above?: BillBlock) {
  const { files, directories } = changedFiles(block)
  target.files.push(...files)
  target.directories.push(...directories)
  await Promise.all(
    [...guidsOfChangedFiles(block)].map((guid) =>
      block.type.loadFiles?.(
        target,
        guid ? above?.recordsOf().find(({ recguid }) => recguid === guid) : undefined,
      ),
    ),
  )
}

const changedFiles = ({ files, directories }: BillBlock) => ({
  files: files.filter(({ editState }) => !['unchanged', 'dropped'].includes(editState)),
  directories: directories.filter(({ isModified }) => isModified),
})

/** Those of the records that they belong to; an empty one for the bill. */
function guidsOfChangedFiles(block: BillBlock) {
  const { files, directories } = changedFiles(block)
  return new Set([...files, ...directories].map(({ rec_guid }) => textOf(rec_guid)))
}

/** Whether somebody has changed the record or its touched tables since the user got them, himself included. */
export function hasNews(from: Bill, to: Bill) {
  return !isAsReceived(from.head, to.head) || haveNews(from.blocks, to.blocks)
}

const haveNews = (from: readonly BillBlock[], to: readonly BillBlock[]): boolean =>
  pairs(from, to).some(
    ([block, target]) =>
      hasOtherRows(block, target) ||
      hasOtherFiles(block, target) ||
      haveNews(block.childBlocks, target.childBlocks),
  )

function hasOtherRows(block: BillBlock, { table: target }: BillBlock) {
  const { table, above } = block
  const known = new Map([...table.removedRows, ...table.rows])
  const touched = new Set([...touchedRows(block), ...table.removedRows.values()])
  const isOther = ([id, row]: [number, RecordRowModel]) => !isAsReceived(known.get(id), row)
  // What belongs to rows that nobody has touched was not asked for again.
  const isMissed = ([id, row]: [number, RecordRowModel]) =>
    id > 0 && !target.rows.has(id) && (!above || touched.has(row))
  return [...target.rows].some(isOther) || [...known].some(isMissed)
}

function hasOtherFiles(block: BillBlock, target: BillBlock) {
  const { files, directories } = changedFiles(block)
  return (
    // What others have done to some can change what has to be saved of them.
    changedFiles(target).files.length > files.length ||
    files.some((file) => !target.files.includes(file)) ||
    directories.some((directory) => !target.directories.includes(directory))
  )
}

const isAsReceived = (row: RecordRowModel | undefined, other: RecordRowModel | undefined) =>
  JSON.stringify(toRaw(row?.received)) === JSON.stringify(toRaw(other?.received))

/**
 * What the user has changed in a record and a newer version lacks. So nothing is doubled when a save has reached the
 * server and its answer got lost.
 */
export function findChanges(from: Bill, to: Bill, origin: Origin): CarriedChange[] {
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
  pairs(from, to).flatMap(([block, target]) => [
    ...changesOfRows(block, target, origin),
    ...changesOfBlocks(block.childBlocks, target.childBlocks, origin),
  ])

function changesOfRows(block: BillBlock, target: BillBlock, origin: Origin): CarriedChange[] {
  const others = new Map(target.table.rows)
  const removals = [...block.table.removedRows].flatMap(([id, row]) => {
    const other = others.get(id)
    if (!other) return []
    others.delete(id)
    const isChanged = !isAsReceived(row, other) && !origin.sent.has(row)
    const rival = isChanged ? translateKey('common.others_changed', nameOf(block, row)) : undefined
    return [{ rival, redo: () => target.table.removeListRow(id) }]
  })
  const ownWork = touchedRows(block, (row) => hasOwnValues(row, origin))
  const changes = touchedRows(block).flatMap((row) => {
    // It comes along with its owner.
    if (block.ownerOf(row) && !target.ownerOf(row)) return []
    const known =
      others.get(row.recordId) ??
      [...others.values()].find((other) => isStoredAs(block, row, other, origin.sent))
    // Nobody misses a deleted one that has only followed the rest of the record.
    if (!known) return ownWork.includes(row) ? [addition(block, target, row, origin)] : []
    others.delete(known.recordId)
    return changesOfValues(row, known, origin, block)
  })
  return [...removals, ...changes]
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
): CarriedChange {
  return {
    rival: row.isNew ? undefined : translateKey('common.others_deleted', nameOf(block, row)),
    redo: (values) => void values.push(...putIn(block, target, row, origin, target.ownerOf(row))),
  }
}

/** Answers what formulas have to hear of. */
function putIn(
  block: BillBlock,
  target: BillBlock,
  row: RecordRowModel,
  origin: Origin,
  owner?: RecordRowModel,
): ImportFieldValue[] {
  const added = target.addCopy({ ...row.data }, owner)
  if (!added) return []
  for (const { assigned, value, field_name } of row.fields) {
    if (assigned && value === undefined) added.findFormField(field_name)?.setFormFieldValue(value)
  }
  const values = valuesOfRow(target, added).map((value) => {
    const field = row.findFormField(value.fieldName)
    return { ...value, isCalculated: !!field && origin.isCalculated(field) }
  })
  const below = block.childBlocks.flatMap((child, index) => {
    const targetChild = target.childBlocks[index]
    const rows = [...child.table.rows.values()].filter((one) => child.ownerOf(one) === row)
    return targetChild ? rows.flatMap((one) => putIn(child, targetChild, one, origin, added)) : []
  })
  return [...values, ...below]
}

/** Whether the server has a new row by now. */
function isStoredAs(
  { table, keyField, isCard, link, kind, above }: BillBlock,
  row: RecordRowModel,
  other: RecordRowModel,
  sent: SentRecords,
) {
  const isAlike = (name: string) => textOf(row.data[name]) === textOf(other.data[name])
  if (!row.isNew || (above && link && !isAlike(link.field))) return false
  if (isCard) return true
  if (!sent.has(row) || table.rows.has(other.recordId)) return false
  if (!(above && link) && row.findFormField('recguid')) return isAlike('recguid')
  // These have no guid of their own.
  const keysOfBill = [kind.masterKey, above?.kind.masterKey].map((name) => name?.toLowerCase())
  const keys = [keyField, ...keysOfBill]
  return row.fields.every(({ definition: { dataKey }, value }) => {
    return value === undefined || keys.includes(dataKey) || isAlike(dataKey)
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
  const write = ({ field_name, value }: FormField) =>
    to.findFormField(field_name)?.setFormFieldValue(value)
  // What is the same in both stays so, whatever follows from the others.
  const same = own.filter(isSame)
  return own
    .filter((field) => !same.includes(field))
    .map((field) => ({
      field,
      rival: findRival(field, { from, to, sent: sent.get(from), block }),
      redo: () => [...same, field].forEach(write),
    }))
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
  if (!isTheirs || theirs === mine || (sent && theirs === show(sent[dataKey]))) return undefined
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
function isNumbering(field: FormField) {
  const { row, field_name } = field
  const numbered = field.autoNumber ? field : row.findFormField(field_name.replace(/^_+/, ''))
  return row.isNew && !!numbered?.autoNumber && numbered.text.includes('*')
}
