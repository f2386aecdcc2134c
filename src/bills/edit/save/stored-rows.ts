import { textOf } from '@/core/json'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../../model/bill-block'
import type { FormerVersion } from './carried-change'
import { haveSameGuid, showsSame } from './touched'

/** The record of the part above that a row belongs to, if that has come to the server as a new one. */
export function findStoredOwner(block: BillBlock, row: RecordRowModel, { stored }: FormerVersion) {
  const owner = block.ownerOf(row)
  return owner && stored.get(owner)
}

/** Whether the server has a row under another key by now. `told`: the fields that it names at all in such rows. */
export function isStoredAs(
  block: BillBlock,
  row: RecordRowModel,
  other: RecordRowModel,
  { told, ...former }: FormerVersion & { told: ReadonlySet<string> },
) {
  const { table, keyField, isCard, link, kind, above } = block
  const { sent } = former
  // Somebody has put back goods that were deleted.
  if (!row.isNew) return !!kind.goods && !above && !!haveSameGuid(row.data, other.data)
  // The user may have changed it since.
  const data = sent.get(row) ?? row.data
  const owner = link && { [link.parentField]: data[link.field] }
  const ownerThere = findStoredOwner(block, row, former)?.data ?? owner
  if (above && !block.belongsTo(other.data, ownerThere)) return false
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

/** The server has put a number in place of the asterisks. One that the user has typed is a change like any other. */
export function isNumbering(field: FormField, data = field.row.data) {
  const { row, field_name } = field
  const numbered = field.autoNumber ? field : row.findFormField(field_name.replace(/^_+/, ''))
  const isNumbered = row.isNew && !!numbered?.autoNumber
  return isNumbered && textOf(data[numbered.definition.dataKey]).includes('*')
}
