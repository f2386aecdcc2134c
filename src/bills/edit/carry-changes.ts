import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { valuesOfRow, type ImportFieldValue } from '@/formulas/page'
import { loadFiles } from '../attachments/stored-files'
import { withBlocksBelow, type Bill, type BillBlock } from '../model/bill'
import { loadPictures } from '../product-images/pictures-part'
import { getFieldTypedValue } from './save/saved-value'

/** Formulas come to results of their own with what the newer version holds. */
interface Formulas {
  isCalculated: (field: FormField) => boolean
  /** What they have to hear of: the values of rows that come in. */
  values: ImportFieldValue[]
}

/**
 * Puts what the user has changed in a record into a newer version of it. What the newer one holds already is no change
 * any more: so nothing is doubled when a save has reached the server and its answer got lost.
 */
export async function carryChanges(from: Bill, to: Bill, formulas: Formulas) {
  if (from.head && to.head) carryValues(from.head, to.head, formulas)
  await carryBlocks(from.blocks, to.blocks, formulas)
}

/** `above`: the part whose records they belong to. */
async function carryBlocks(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  formulas: Formulas,
  above?: BillBlock,
) {
  for (const [index, block] of from.entries()) {
    const target = to[index]
    if (!target || !block.isModified) continue
    await loadChangedRecords(block, target)
    carryRows(block, target, formulas, !!above)
    await carryFiles(block, target, above)
    await carryBlocks(block.childBlocks, target.childBlocks, formulas, block)
  }
}

/** What belongs to the records of another part comes only when somebody looks at it. */
async function loadChangedRecords({ table, link }: BillBlock, target: BillBlock) {
  if (!link) return
  const changed = [
    ...[...table.rows.values()].filter(({ isModified }) => isModified),
    ...table.removedRows.values(),
  ]
  await Promise.all(
    changed.map(({ data }) => target.load({ [link.parentField]: data[link.field] })),
  )
}

function carryRows(block: BillBlock, targetBlock: BillBlock, formulas: Formulas, isBelow: boolean) {
  const { table } = block
  const { table: target } = targetBlock
  const others = new Set(target.rows.values())
  target.removeListRow(...table.removedRows.keys())
  for (const [id, row] of table.rows) {
    if (!row.isModified) continue
    const known =
      target.rows.get(id) ??
      [...others].find((other) => isStoredAs(block, row, other, isBelow && !!block.link))
    if (known) {
      carryValues(row, known, formulas)
      others.delete(known)
    } else if (row.isNew) {
      const added = target.putRowFromMap({ ...row.data }, { isNew: true })
      if (added) formulas.values.push(...valuesOfRow(targetBlock, added))
    }
  }
}

/** Whether the server has a new row by now. `isOwned`: it belongs to a record of the part above. */
function isStoredAs(
  { table, keyField, isCard, link, kind }: BillBlock,
  row: RecordRowModel,
  other: RecordRowModel,
  isOwned: boolean,
) {
  const isAlike = (name: string) => textOf(row.data[name]) === textOf(other.data[name])
  if (!row.isNew || (isOwned && link && !isAlike(link.field))) return false
  if (isCard) return true
  if (table.rows.has(other.recordId)) return false
  if (!link && row.findFormField('recguid')) return isAlike('recguid')
  // These have no guid of their own.
  const keys = [keyField, kind.masterKey]
  return row.fields.every(({ definition: { dataKey }, value }) => {
    return value === undefined || keys.includes(dataKey) || isAlike(dataKey)
  })
}

/** Those that the server has by now are known by their guids. */
async function carryFiles(block: BillBlock, target: BillBlock, above?: BillBlock) {
  const files = block.files.filter(({ editState }) => !['unchanged', 'dropped'].includes(editState))
  const directories = block.directories.filter(({ isModified }) => isModified)
  target.files.push(...files)
  target.directories.push(...directories)
  const load = block.kind.look === 'product_pictures' ? loadPictures : loadFiles
  for (const guid of new Set([...files, ...directories].map(({ rec_guid }) => textOf(rec_guid)))) {
    await load(
      target,
      guid ? above?.recordsOf().find(({ recguid }) => recguid === guid) : undefined,
    )
  }
}

function carryValues(from: RecordRowModel, to: RecordRowModel, { isCalculated }: Formulas) {
  for (const field of from.fields) {
    const target = field.assigned && !isCalculated(field) && to.findFormField(field.field_name)
    if (target && !isNumbering(field) && getFieldTypedValue(field) !== getFieldTypedValue(target)) {
      target.setFormFieldValue(field.value)
    }
  }
}

/** The server has put a number in place of the asterisks. */
function isNumbering({ field_name, autoNumber, row }: FormField) {
  return !!autoNumber || !!row.findFormField(field_name.replace(/^_+/, ''))?.autoNumber
}

const ownOfEachRecord = /^_*(recguid|guid|createtime|createdate|status|editno)$/
/** Some tables know their rows by these besides. */
const otherGuid = /^(supply|part)guid$/

/** Makes a new record with all that another one holds, but for what only one can have. */
export async function copyBill(from: Bill, to: Bill) {
  const { fields } = to.model.module
  const { id, bill_no, approve_status, approve_flow, exec_status, op_code, change_count } = fields
  const stages = [approve_status, approve_flow, exec_status, change_count ?? '']
  const own = [id, bill_no, ...stages, op_code, 'opname']
  // The fields by which the rows of a bill name it.
  const masterKeys = withBlocksBelow(from.blocks).flatMap(({ kind }) => kind.masterKey ?? [])
  const keysOfBill = ['billid', 'mainid', ...masterKeys]
  if (from.head && to.head) {
    const keysOfRows = from.blocks.map(({ keyField }) => keyField)
    const names = [...own.filter(Boolean), ...keysOfBill, ...keysOfRows]
    to.head.applyFormData(withoutOwn(from.head.data, names))
    to.head.isUnsaved = true
  }
  await copyBlocks(from.blocks, to.blocks, [bill_no, ...keysOfBill])
}

/** `owner`: a record and its copy, to copy only what belongs to it. */
async function copyBlocks(
  from: readonly BillBlock[],
  to: readonly BillBlock[],
  own: readonly string[],
  owner?: { from: RecordRowModel; to: RecordRowModel },
) {
  for (const [index, block] of from.entries()) {
    const target = to[index]
    if (!target || (owner && !block.link)) continue
    if (owner) await Promise.all([block.load(owner.from.data), target.load(owner.to.data)])
    for (const record of block.recordsOf(owner?.from.data)) {
      const row = block.table.rows.get(Number(record[block.keyField]))
      const copy = target.addRecord(withoutOwn(record, [block.keyField, ...own]), owner?.to)
      if (row && copy)
        await copyBlocks(block.childBlocks, target.childBlocks, own, { from: row, to: copy })
    }
  }
}

export function withoutOwn(data: JsonMap, names: readonly string[]) {
  return Object.fromEntries(
    Object.entries(data)
      .filter(([name]) => !ownOfEachRecord.test(name) && !names.includes(name.replace(/^_+/, '')))
      .map(([name, value]) => [name, otherGuid.test(name) ? newDatedGuid() : value]),
  )
}
