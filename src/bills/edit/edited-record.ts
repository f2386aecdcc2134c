import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/fields/form-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { setUpFields } from '@/formulas/field-setups'
import type { BillBlock } from '../model/bill'
import type { BlockKind } from '../model/block-kind'
import type { EditRules } from '../model/edit-rules'

/** Makes a record ready for the user: whatever is done here counts as no change of his. */
export async function prepareRecord(row: RecordRowModel, rules: EditRules = {}, block?: BillBlock) {
  const { fields = {}, presets = {}, firstEntries = [], prepare } = rules
  setUpFields(row, fields)
  await row.loadRowDictionaries()
  await prepare?.(row, block)
  if (!row.isNew) return
  setUpFields(row, { recguid: { valueIfEmpty: newDatedGuid }, ...presets })
  for (const name of firstEntries) chooseFirstEntry(row.findFormField(name))
}

/** What the form itself says comes first. */
function chooseFirstEntry(field: FormField | undefined) {
  const first = field?.dictionary?.items[0]
  if (!field || !first || field.value !== undefined) return
  if (field.definition.default_value) field.applyDefaultValue()
  else field.applyDictionarySelection([first])
}

/** The numbers of some fields stand for a few texts. */
export function offerChoices(row: RecordRowModel, choices: BlockKind['choices'] = {}) {
  for (const [name, captions] of Object.entries(choices)) {
    const field = row.findFormField(name)
    if (!field) continue
    field.redefine({ editorType: 'etSelectKey' })
    field.options = captions.map((text, key) => ({ key: `${key}`, text: translateKey(text) }))
  }
}

/** For those who may only look at the record. */
export function lockFields(row: RecordRowModel) {
  for (const field of row.fields) field.is_readonly = true
}
