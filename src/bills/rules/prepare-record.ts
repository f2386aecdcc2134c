import { debugLog } from '@/core/log'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import { AutoNumberField } from '@/forms/auto-numbers/auto-number-field'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BlockKind } from '../model/block-kind'
import type { NumberSource } from '../model/module'
import type { EditRules, RecordPlace } from '../model/edit-rules'
import { setUpFields } from '../model/field-setups'

/** Makes a record ready for the user: whatever is done here counts as no change of his. */
export async function prepareRecord(
  row: RecordRowModel,
  { fields = {}, presets = {}, firstEntries = [], numbers = {}, rules = {}, prepare }: EditRules,
  place: RecordPlace,
) {
  setUpFields(row, fields)
  for (const [name, source] of Object.entries(numbers)) numberField(row, name, source)
  for (const [name, { fill, bring }] of Object.entries(rules)) {
    const field = fill || bring ? row.findFormField(name) : undefined
    if (field) field.filledFields = { ...fill, ...bring }
  }
  await row.loadRowDictionaries()
  await prepare?.(row, place)
  // It can have named other dictionaries.
  await row.loadRowDictionaries()
  if (!row.isNew) return
  const newGuid = { valueIfEmpty: newDatedGuid }
  setUpFields(row, { recguid: newGuid, specguid: newGuid, ...presets })
  // What a copy lacks was meant to be empty.
  if (row.isCopy) return
  for (const name of firstEntries) chooseFirstEntry(row.findFormField(name))
}

/** Gives a field automatic numbers. */
export function numberField(row: RecordRowModel, name: string, source: NumberSource) {
  const { module_id, rule, variables } = source
  const field = row.findFormField(name)
  if (!field) return undefined
  field.redefine({ dataType: 'dtAutoNum' })
  field.autoNumber = new AutoNumberField({ powerId: module_id, childNo: rule, field })
  if (variables) field.autoNumber.variables = variables
  return field
}

/** What the form itself says comes first. */
function chooseFirstEntry(field: FormField | undefined) {
  const first = field?.dictionary?.items[0]
  if (!field || !first || field.value !== undefined) return
  if (field.definition.default_value) field.applyDefaultValue()
  else field.applyDictionarySelection([first])
}

/** What the fields of a record are without the locks that depend. */
const openFields = new WeakMap<FormField, Pick<FormField, 'is_readonly' | 'is_visible'>>()

/** Locks what nobody may change as the record and its bill are now, and opens what was locked before. */
export async function applyLocks(
  row: RecordRowModel,
  { locks = [] }: EditRules,
  place: RecordPlace,
) {
  const isLocked = await Promise.all(locks.map(({ when }) => when(row, place)))
  const fieldsOf = (names: readonly string[]) =>
    names.flatMap((name) => row.findFormField(name) ?? [])
  for (const field of locks.flatMap(({ fields }) => fieldsOf(fields))) {
    const { is_readonly, is_visible } = openFields.get(field) ?? field
    openFields.set(field, { is_readonly, is_visible })
    Object.assign(field, { is_readonly, is_visible })
  }
  for (const [index, { fields, hidden }] of locks.entries()) {
    if (!isLocked[index]) continue
    for (const field of fieldsOf(fields)) {
      field.is_readonly = true
      if (hidden) field.is_visible = false
    }
  }
}

/** The numbers of some fields stand for a few texts. */
export function offerChoices(row: RecordRowModel, choices: BlockKind['choices'] = {}) {
  for (const [name, captions] of Object.entries(choices)) {
    const options = captions.map((text, key) => ({ key: `${key}`, text: translateKey(text) }))
    row.findFormField(name)?.offer(options)
  }
}

export function lockFields(row: RecordRowModel) {
  for (const field of row.fields) field.is_readonly = true
}

/** For those who may only look at the record: its fields show as they do to whoever may change them. */
export async function prepareToRead(row: RecordRowModel, rules: EditRules, place: RecordPlace) {
  try {
    await prepareRecord(row, { ...rules, numbers: {}, presets: {} }, place)
    await applyLocks(row, rules, place)
  } catch (error) {
    // What could not be found out keeps nobody from reading it.
    debugLog('prepareToRead: ', error)
  }
  lockFields(row)
}
