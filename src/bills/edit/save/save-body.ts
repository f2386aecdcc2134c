/*
 * Turns an edited bill into the JSON that a save sends, without sending anything itself. The head
 * record makes the base object, and the parts are laid into it: fixed ones under keys of their
 * own, other custom forms grouped by name, custom tables as a list. Rows with parts below them are
 * built by recursion, and an empty object coming back from below means that nothing there has
 * changed. Values and log texts are read from the same fields, but the values go whole while the
 * log tells only of changes.
 */
import { editModes } from '@/core/edit-modes'
import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../../model/bill'
import { withBlocksBelow, type BillBlock } from '../../model/bill-block'
import { changeLine, plainChangeLine, removalLog, rowLog } from './change-log'
import { getFieldTypedValue, toCustomField, toFilledField } from './saved-value'

/**
 * For a record that has nothing of its own to save. Entries get it by spreading, so they all share
 * this one `fields` object and this one list: nobody may write into them.
 */
const noChange = {
  edit_mode: editModes.unchanged,
  fields: {},
  custom_fields: [],
  log_info: null,
}

/** All that a save sends: the record with what has changed in its parts. */
export function buildSaveBody(bill: Bill): JsonMap {
  // The head has to come first, since the parts are merged into the same object.
  const data = buildEditPayload(bill)
  const all = withBlocksBelow(bill.blocks)
  for (const block of bill.blocks) {
    // Only the parts directly under the bill are asked here. Those deeper down are left to the
    // payload of the part above, as in `buildRowsPayload`.
    if (isFixed(block) && !block.kind.isOnlyToView) {
      Object.assign(data, buildBlockSavePayload(block))
    }
  }
  // A custom form whose kind is fixed has gone its own way above and would otherwise be sent
  // twice. Without forms the key is left out, while `customize_table` is sent even when empty.
  const forms = all.filter((block) => block.origin === 'customForm' && !isFixed(block))
  if (forms.length) data.customize_form = groupCustomForms(forms)
  data.customize_table = all
    .filter(({ origin }) => origin === 'customTable')
    .map((block) => buildCustomTablePayload(block))
  return { bill_id: bill.id, data }
}

const isFixed = ({ origin, kind }: BillBlock) => origin === 'fixed' || !!kind.isFixed

/**
 * A bill without a head counts as unchanged, so its parts can still be saved.
 */
function buildEditPayload({ id, head, model }: Bill): JsonMap {
  const row_id = newDatedGuid()
  if (!head || !(head.isNew || head.isModified)) {
    return { id, row_id, ...noChange }
  }
  // Pictures are kept out of the log text only; their values still go with `fields`.
  const lines = head.fields
    .filter(({ assigned, fieldType }) => assigned && fieldType !== 'ftImage')
    .map((field) => `${changeLine(field)}; `)
  const { fields, custom_fields } = valuesOf(head)
  // What `savedWith` gives is spread last and so replaces a field of the same name.
  return {
    edit_mode: head.isNew ? editModes.added : editModes.changed,
    row_id,
    fields: { ...fields, ...model.module.savedWith?.(head) },
    custom_fields,
    log_info: `APP编辑${translateKey(model.module.title)} ${lines.join('')}`,
  }
}

/** What a part says of itself, or what belongs to this row of the part above. */
export function buildBlockSavePayload(block: BillBlock, parent?: RecordRowModel): JsonMap {
  // The kind's own builder goes before that of the type. With neither, the empty object says that
  // there is nothing to save.
  const { kind, type } = block
  return (kind.buildPayload ?? type.buildPayload)?.(block, parent) ?? {}
}

/** The rows that were added, changed or removed. */
export function buildRowsPayload(block: BillBlock, parent?: RecordRowModel): JsonMap {
  const { table, name, childBlocks } = block
  const isAsked = ({ data }: RecordRowModel) => block.belongsTo(data, parent?.data)
  const removed = [...table.removedRows.values()]
    .filter(isAsked)
    .map((row) => removedEntry(block, row))
  const children = childBlocks.filter(isFixed)
  // Empty lists for the parts shown beside the fields. They are no sign of a change, as only
  // `below` is asked for that, and a list with content replaces them.
  const noPictures = Object.fromEntries(
    children.filter(({ type }) => type.isBesideFields).map((child) => [child.name, []]),
  )
  // An unchanged row goes along if something below it has changed: row 5 is then sent with
  // `noChange` and its child's rows. With nothing below it is dropped.
  const kept = [...table.rows.values()].filter(isAsked).flatMap((row) => {
    const below = Object.assign({}, ...children.map((child) => buildBlockSavePayload(child, row)))
    if (!block.isToSave(row) && !Object.keys(below).length) return []
    return [{ ...rowEntry(block, row), ...noPictures, ...below }]
  })
  const data = [...removed, ...kept]
  return data.length ? { [name]: { data } } : {}
}

function removedEntry(block: BillBlock, row: RecordRowModel) {
  const { masterKey } = block.kind
  // Row data has its keys in lower case, but the server gets the kind's own spelling.
  const owner = masterKey && { [masterKey]: row.data[masterKey.toLowerCase()] ?? null }
  return {
    edit_mode: editModes.removed,
    id: row.recordId,
    fields: { [block.keyField]: row.recordId, ...owner },
    log_info: removalLog(block, row),
  }
}

function rowEntry(block: BillBlock, row: RecordRowModel) {
  const key = { id: row.recordId, row_id: newDatedGuid() }
  // Reached only for a row that carries changes from below.
  if (!block.isToSave(row)) return { ...key, ...noChange }
  const { fields, custom_fields } = valuesOf(row)
  return {
    ...key,
    edit_mode: row.isNew ? editModes.added : editModes.changed,
    fields: { ...fields, ...block.kind.savedWith?.(row, block) },
    custom_fields,
    log_info: rowLog(block, row),
  }
}

/** All fields, changed or not: the server writes the whole record. */
function valuesOf({ fields }: RecordRowModel) {
  const isCustom = ({ definition }: FormField) => definition.is_custom
  const ordinary = fields.filter((field) => !isCustom(field))
  return {
    fields: Object.fromEntries(
      ordinary.map((field) => [field.field_name, getFieldTypedValue(field)]),
    ),
    custom_fields: fields.filter(isCustom).map(toCustomField),
  }
}

/** Forms of one name go together. */
function groupCustomForms(blocks: readonly BillBlock[]) {
  // Two forms named `a` give one entry whose `object` holds what both have under `a`. A form with
  // nothing there adds nothing.
  const names = new Set(blocks.map(({ name }) => name))
  return [...names].map((name) => ({
    name,
    object: blocks
      .filter((block) => block.name === name)
      .flatMap((block) => buildBlockSavePayload(block)[name] ?? []),
  }))
}

/** A table that the company has added takes only what has changed. `ownerField`: the one that tells whose a row is. */
export function buildCustomTablePayload(block: BillBlock, ownerField = block.link?.field ?? '') {
  const { entry, table, keyField, kind } = block
  // The server knows whose they are.
  const keys = [keyField, kind.masterKey]
  const changed = [...table.rows]
    .filter(([, row]) => block.isToSave(row))
    .map(([id, row]) => {
      // A new row also sends what was filled in without the user, apart from its keys. A stored
      // row sends assigned fields only.
      const isFilled = ({ definition, value }: FormField) =>
        row.isNew && value !== undefined && !keys.includes(definition.dataKey)
      const fields = row.fields.filter((field) => field.assigned || isFilled(field))
      // Whose row it is stands in no field of the form.
      const guid = textOf(row.data[ownerField])
      // The owner is added only if there is one and no sent field names it already, so that it
      // never stands there twice.
      const isTold = !guid || fields.some(({ field_name }) => field_name === ownerField)
      const owner = isTold ? [] : [{ name: ownerField, value: guid }]
      const lines = fields
        .filter(({ fieldType }) => fieldType !== 'ftImage')
        .map((field) => `${plainChangeLine(field)}; `)
      return {
        id,
        edit_mode: row.isNew ? editModes.added : editModes.changed,
        fields: [...fields.map(toFilledField), ...owner],
        log_Info: `APP编辑${textOf(entry.customize_table)} ${lines.join('')}`,
      }
    })
  // The key alone tells which row is to go.
  const removed = [...table.removedRows.keys()].map((id) => ({
    id,
    edit_mode: editModes.removed,
    fields: [],
    log_Info: '',
  }))
  return { table_id: Number(entry.id), data: [...changed, ...removed] }
}
