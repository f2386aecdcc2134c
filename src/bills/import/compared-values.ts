// What a bill and the records that come into it say in the same field.
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { isCurrency } from '@/formulas/field-values'
import type { ImportNode } from './source-rows'

export const findCurrency = (head: RecordRowModel | undefined) =>
  head?.fields.find(({ definition }) => isCurrency(definition))

/** Whether the first of the records has something else in a field than the bill. */
export function bringsOther(records: ImportNode, field: FormField) {
  const [first = {}] = records.rows
  const brought = readCaption(field, sourceValue(records, first, field))
  return !!brought && brought !== readCaption(field, field.value)
}

export function sourceValue({ mappings }: ImportNode, row: JsonMap, { definition }: FormField) {
  const mapping = mappings.find(({ target }) => target === definition.dataKey)
  return mapping?.fixed ?? row[mapping?.source ?? '']
}

export function readCaption({ dictionary }: FormField, value: unknown) {
  const text = textOf(value).trim()
  return ['0', '-1'].includes(text) ? '' : (dictionary?.captionsOf(text) ?? text)
}

export const tellReplaced = ({ label }: FormField, former: string, next: string) =>
  translateKey('common.import_replaces', label, former, next)
