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

  row.addRowHook('defaults', () => {
    rate?.setFieldValue(1)
    standardQuantity?.setFieldValue(quantity?.value)
    standardUnit?.setFieldValue(unit?.value)
    return true
  })
  row.addRowHook('beforeSave', () => {
    if (row.fields.some(({ assigned }) => assigned)) follow()
    return true
  })
  row.onFieldChange(({ field }) => {
    // Half a word is no unit: a typed one is taken when the row is saved.
    if (field === quantity || (field === unit && !unit.isBeingTyped)) follow()
  })
}
