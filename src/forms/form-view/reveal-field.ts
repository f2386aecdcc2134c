import type { FormField } from '../record/form-field'
import type { RecordRowModel } from '../record/record-row-model'

/** Where the records on the screen are edited. */
export const forms = new WeakMap<FormField['row'], HTMLElement>()

const inputs = 'textarea, input, [role=combobox]'

/** Brings the field before the user's eyes and puts him into its input. */
export function revealField({ row, field_name }: FormField) {
  const place = forms.get(row)?.querySelector(`[data-field="${CSS.escape(field_name)}"]`)
  // In the middle across, too: pages that lie side by side stop at the nearest one.
  place?.scrollIntoView({ block: 'center', inline: 'center' })
  place?.querySelector<HTMLElement>(inputs)?.focus({ preventScroll: true })
}

/** Answers whether nothing is wrong in the form; else the user stands before the first field that he has to mend. */
export function checkForm(row: RecordRowModel) {
  const field = row.findInvalidField()
  if (field) revealField(field)
  return !field
}
