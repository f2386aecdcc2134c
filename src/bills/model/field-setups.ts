import type { FieldDefinition } from '@/forms/fields/definition'
import type { FieldValue } from '@/forms/fields/types'
import type { FieldValidator } from '@/forms/validators/field-validators'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'

type Given = FieldValue | ((row: RecordRowModel) => FieldValue)

/** What a page wants of a field otherwise than its form. */
export interface FieldSetup {
  readOnly?: boolean
  hidden?: boolean
  /** Another dictionary, editor or parent field. */
  definition?: Partial<FieldDefinition>
  /** What it chooses from where the form names no dictionary. */
  fallbackDictionary?: string
  /** The only texts that the field can have. */
  options?: readonly string[]
  /** What else must be right in it. */
  validators?: readonly FieldValidator[]
  /** The field that takes the key of what is chosen in this one. */
  linkedField?: string
  /** The import that a choice is for: the server offers only what that one can take. */
  importDetailId?: number
  /** Takes the place of what the field holds. */
  value?: Given
  /** Only for a field that holds nothing. */
  valueIfEmpty?: Given
}

/** One may choose, or type what the dictionary lacks. */
export const typedChoice: FieldSetup = { definition: { editorType: 'etDictInput' } }

/** By the names of the fields. */
export type FieldSetups = Readonly<Record<string, FieldSetup>>

/** Whether a field can take a proposal. What the user has emptied stays so when his row is put into a newer version. */
export const isOpen = (field: FormField, { isCopy }: RecordRowModel) =>
  field.value === undefined && !(isCopy && field.assigned)

/** Done once, before the user edits: it counts as no change. Fields that the form lacks are passed over. */
export function setUpFields(row: RecordRowModel, setups: FieldSetups) {
  for (const [name, setup] of Object.entries(setups)) {
    const field = row.findFormField(name)
    if (!field) continue
    const {
      readOnly,
      hidden,
      definition,
      fallbackDictionary,
      options,
      validators,
      linkedField,
      importDetailId,
      value,
      valueIfEmpty,
    } = setup
    if (readOnly !== undefined) field.is_readonly = readOnly
    if (hidden) field.is_visible = false
    if (definition) field.redefine(definition)
    if (fallbackDictionary && !field.dict_name) field.redefine({ dict_name: fallbackDictionary })
    const choices = options?.map((text) => ({ key: text, text }))
    if (choices) field.offer(choices, 'etSelectValue')
    if (validators) field.validators = validators
    if (linkedField) field.linkedField = row.findFormField(linkedField)
    if (importDetailId) field.importDetailId = importDetailId
    const given = value ?? (isOpen(field, row) ? valueIfEmpty : undefined)
    if (given === undefined) continue
    const wanted = typeof given === 'function' ? given(row) : given
    // A change that was made in an older version of the record is still one.
    if (!field.assigned || field.value !== wanted) field.setFieldValue(wanted)
  }
}
