import { textOf, type JsonMap } from '@/core/json'
import type { FormField } from '@/forms/fields/form-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import type { Bill, BillBlock } from '../model/bill'
import { getFieldTypedValue } from './save/saved-value'

/**
 * Puts what the user has changed in a record into a newer version of it. What the newer one holds already is no change
 * any more: so nothing is doubled when a save has reached the server and its answer got lost.
 */
export function carryChanges(from: Bill, to: Bill) {
  if (from.head && to.head) carryValues(from.head, to.head)
  carryBlocks(from.blocks, to.blocks)
}

function carryBlocks(from: readonly BillBlock[], to: readonly BillBlock[]) {
  for (const [index, block] of from.entries()) {
    const target = to[index]
    if (!target) continue
    carryRows(block, target)
    target.files.push(...block.files.filter((file) => file.editState !== 'unchanged'))
    target.directories.push(...block.directories.filter(({ isModified }) => isModified))
    carryBlocks(block.childBlocks, target.childBlocks)
  }
}

function carryRows({ table, isCard, link }: BillBlock, { table: target }: BillBlock) {
  // Below a row of another part the guid is the one of that row.
  const rows = link ? [] : [...target.rows.values()]
  const byGuid = new Map(rows.map((row) => [textOf(row.data.recguid), row]))
  byGuid.delete('')
  for (const id of table.removedRows.keys()) target.removeListRow(id)
  for (const [id, row] of table.rows) {
    if (!row.isModified) continue
    const known =
      target.rows.get(id) ??
      byGuid.get(textOf(row.data.recguid)) ??
      (isCard ? [...target.rows.values()][0] : undefined)
    if (known) carryValues(row, known)
    else if (row.isNew) target.putRowFromMap({ ...row.data }, { isNew: true })
  }
}

function carryValues(from: RecordRowModel, to: RecordRowModel) {
  for (const field of from.fields) {
    const target = field.assigned && to.findFormField(field.field_name)
    if (target && !isNumbering(field) && getFieldTypedValue(field) !== getFieldTypedValue(target)) {
      target.setFormFieldValue(field.value)
    }
  }
}

/** The server has put a number in place of the asterisks. */
function isNumbering({ field_name, autoNumber, row }: FormField) {
  return !!autoNumber || !!row.findFormField(field_name.replace(/^_+/, ''))?.autoNumber
}

const ownOfEachRecord = /^_*(recguid|createtime|createdate|status|editno)$/

/** Makes a new record with all that another one holds, but for what only one can have. */
export function copyBill(from: Bill, to: Bill) {
  const { fields } = to.model.module
  const { id, bill_no, approve_status, exec_status, op_code } = fields
  const own = [id, bill_no, approve_status, exec_status, op_code, 'opname']
  if (from.head && to.head) {
    const { data } = from.head
    to.head.applyFormData(withoutOwn(data, own.filter(Boolean)))
    to.head.isUnsaved = true
  }
  for (const [index, block] of from.blocks.entries()) {
    const { keyField, table } = to.blocks[index] ?? block
    for (const { data } of block.table.rows.values()) {
      table.putRowFromMap(withoutOwn(data, [keyField]), { isNew: true })
    }
  }
}

export function withoutOwn(data: JsonMap, names: readonly string[]) {
  return Object.fromEntries(
    Object.entries(data).filter(
      ([name]) => !ownOfEachRecord.test(name) && !names.includes(name.replace(/^_+/, '')),
    ),
  )
}
