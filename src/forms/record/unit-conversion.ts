import type { RecordRowModel } from './record-row-model'

/**
 * Keeps the quantity in the standard unit in step with the one that the user enters. The rate between them is the
 * record's own: nobody else knows how many pieces are in a carton.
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
  const convert = () => Number(quantity?.value ?? 0) * (Number(rate?.value) || 1)
  /** Half a word is no unit: a typed one is taken when the row is saved. */
  let isUnitTyped = false

  const takeUnit = () => {
    isUnitTyped = false
    if (!standardUnit?.value) standardUnit?.setFormFieldValue(unit?.value)
    const isStandard = unit?.value === standardUnit?.value
    if (isStandard && rate?.value !== 1) rate?.setFormFieldValue(1)
  }

  row.addRowHook('defaults', () => {
    if (!rate?.value) rate?.setFieldValue(1)
    if (!standardUnit?.value) standardUnit?.setFieldValue(unit?.value)
    if (!standardQuantity?.value) standardQuantity?.setFieldValue(quantity && convert())
    return true
  })
  row.addRowHook('beforeSave', () => {
    if (isUnitTyped) takeUnit()
    return true
  })
  row.onFieldChange(({ field }) => {
    if (field === quantity || field === rate) standardQuantity?.setFormFieldValue(convert())
    if (field !== unit) return
    if (unit.isBeingTyped) isUnitTyped = true
    else takeUnit()
  })
}
