import type { RecordPictureOptions } from '@/forms/display/RecordPicture.vue'
import type { PairedFields } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'
import { isCurrency } from '@/formulas/field-values'

/** What a card shows of a record. */
export interface RecordColumns {
  fields: readonly FieldDefinition[]
  layout?: FormLayout | undefined
  pairedFields?: PairedFields
  picture?: RecordPictureOptions
}

/** Shows all of some fields: the first one is the title, the others stand below it two by two. */
export function arrangeColumns(fields: readonly FieldDefinition[]): RecordColumns {
  const layout = new FormLayout(0, 0)
  layout.phone = layout.tablet = parseFormSetFields(
    fields.map(({ field_name, field_caption }, index) => ({
      field_name,
      field_caption,
      row_id: Math.ceil(index / 2),
      col_id: (index + 1) % 2,
    })),
  )
  return { fields, layout, pairedFields: pairAmount(fields) }
}

/** Of several amounts nobody knows which one is in the currency. */
function pairAmount(fields: readonly FieldDefinition[]): PairedFields {
  const currency = fields.find(isCurrency)
  const [amount, other] = fields.filter(
    (field) => field.fieldType === 'ftFloat' && !isCurrency(field),
  )
  return currency && amount && !other ? { [amount.dataKey]: currency.dataKey } : {}
}
