import type { FormField } from '../fields/form-field'
import type { RecordRowModel } from './record-row-model'

/**
 * Keeps the standard unit of a row of goods beside the unit that the user enters. The rate between them is always 1: the
 * standard quantity is the quantity.
 */
export function installUnitConversion(
  row: RecordRowModel,
  names: { unit: string; quantity: string },
) {
  const unit = row.findFormField(names.unit)
  const quantity = row.findFormField(names.quantity)
  const standardUnit = row.findFormField('StdUnit')
  const standardQuantity = row.findFormField('StdNum')
  const rate = row.findFormField('UnitRate')

  const follow = () => {
    if (!standardUnit?.value) standardUnit?.setFormFieldValue(unit?.value)
    rate?.setFormFieldValue(1)
    standardQuantity?.setFormFieldValue(quantity?.value ?? 0)
  }

  if (rate) rate.default_value ||= '1'
  row.addRowHook('defaults', () => {
    if (rate) rate.initialValue = 1
    if (standardQuantity) standardQuantity.initialValue = quantity?.initialValue
    if (standardUnit) standardUnit.initialValue = unit?.initialValue
    return true
  })
  row.addRowHook('beforeSave', () => {
    if (row.fields.some(({ assigned }: FormField) => assigned)) follow()
    return true
  })
  row.onFieldChange(({ field }) => {
    if (field === unit || field === quantity) follow()
  })
}
