import type { FieldDefinition } from '@/forms/fields/definition'
import type { FieldValue } from '@/forms/fields/types'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'

/** What a page wants of a field otherwise than its form. */
export interface FieldSetup {
  readOnly?: boolean
  /** Another dictionary, editor or parent field. */
  definition?: Partial<FieldDefinition>
  /** Takes the place of what the field holds. */
  value?: FieldValue | (() => FieldValue)
  /** Only for a field that holds nothing. */
  valueIfEmpty?: FieldValue | (() => FieldValue)
}

/** Done once, before the user edits: it counts as no change. Fields that the form lacks are passed over. */
export function setUpFields(row: RecordRowModel, setups: Readonly<Record<string, FieldSetup>>) {
  for (const [name, { readOnly, definition, value, valueIfEmpty }] of Object.entries(setups)) {
    const field = row.findFormField(name)
    if (!field) continue
    if (readOnly) field.is_readonly = true
    if (definition) field.redefine(definition)
    const given = value ?? (field.value === undefined ? valueIfEmpty : undefined)
    if (given !== undefined) field.setFieldValue(typeof given === 'function' ? given() : given)
  }
}
