import { roundToPrecision, settleDecimal } from '@/core/decimals'
import { asConsequence } from '@/forms/record/causes'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/**
 * Keeps the quantity in the standard unit in step with the one that the user enters. The rate between them is the
 * record's own: nobody else knows how many pieces are in a carton.
 */
export function installUnitConversion(
  row: RecordRowModel,
  names: { unit: string; quantity: string },
) {
  const [unit, quantity] = [names.unit.toLowerCase(), names.quantity.toLowerCase()]
  const valueOf = (name: string) => row.data[name]
  const fieldOf = (name: string) => row.findFormField(name)
  const convert = () =>
    settleDecimal(Number(valueOf(quantity) ?? 0) * (Number(valueOf('unitrate')) || 1))
  /** Whether the quantities say the same. That of a few pieces of a carton is rounded. */
  const isInStep = () => {
    const [, decimals = ''] = `${valueOf(quantity)}`.split('.')
    const cartons = Number(valueOf('stdnum')) / Number(valueOf('unitrate'))
    return roundToPrecision(cartons, Math.max(decimals.length, 2)) === valueOf(quantity)
  }
  const isChanged = (name: string) => row.loadedValues.has(name)
  /** Units of which somebody has said how many pieces are in them: he knows better than their names. */
  let said = new Set<unknown>()
  /** He can say it while the unit of a product is still on its way: of which one. */
  let saidAhead: { of: unknown } | undefined
  const sayRate = () => {
    said.add(valueOf(unit))
    saidAhead = row.isWaiting ? { of: valueOf('goodscode') } : undefined
    void row.settle().then(() => (saidAhead = undefined))
  }
  /** The rates of units that may be chosen once more. */
  let formerRates = new Map<unknown, unknown>()
  let knownUnit = valueOf(unit)
  const changeRate = (former: unknown) => {
    const isStandard = knownUnit === valueOf('stdunit')
    // What was said of the standard unit was meant for the one that is chosen now.
    said.delete(former)
    if (former && former !== valueOf('stdunit')) formerRates.set(former, valueOf('unitrate'))
    const rate = formerRates.get(knownUnit) ?? (isStandard && !said.has(knownUnit) ? 1 : undefined)
    if (rate && valueOf('unitrate') !== rate) fieldOf('unitrate')?.setFormFieldValue(rate)
  }
  const takeUnit = ({ isBrought = false } = {}) => {
    const former = isBrought ? undefined : knownUnit
    knownUnit = valueOf(unit)
    if (isBrought || !valueOf('stdunit')) fieldOf('stdunit')?.setFormFieldValue(knownUnit)
    if (knownUnit !== former) changeRate(former)
  }

  /** Goods without a product have no other standard unit than their own: that of a corrected one is no longer meant. */
  const correctStandard = () => {
    const standard = fieldOf('stdunit')
    const isOwn = !Number(valueOf('productid')) && Number(valueOf('unitrate')) === 1
    const isMeant = !isOwn || standard?.isChangedByUser
    if (!isMeant && isChanged(unit) && valueOf(unit)) standard?.workOut(valueOf(unit))
  }

  const complete = (write: (field: FormField | undefined, value: unknown) => void) => {
    if (!valueOf('unitrate')) write(fieldOf('unitrate'), 1)
    if (!valueOf('stdunit')) write(fieldOf('stdunit'), valueOf(unit))
    if (!valueOf('stdnum')) write(fieldOf('stdnum'), fieldOf(quantity) && convert())
  }

  row.addRowHook('defaults', () => {
    const hasRate = !!Number(row.received.unitrate)
    const isPart = hasRate && !!fieldOf(quantity) && !isInStep()
    complete((field, value) => field?.setFieldValue(value))
    // Only some of the goods of another bill have come.
    if (isPart) fieldOf('stdnum')?.setFieldValue(convert())
    return true
  })
  row.addRowHook('finished', async () => {
    if (!fieldOf(unit)?.isChangedByUser) return true
    await row.settle()
    asConsequence(fieldOf(unit), takeUnit)
    return true
  })
  row.memories.add(() => {
    const known = [knownUnit, [...said], [...formerRates]] as const
    return () => {
      knownUnit = known[0]
      said = new Set(known[1])
      formerRates = new Map(known[2])
    }
  })
  row.addRowHook('beforeSave', () => {
    // Some stored records have never had them.
    if (row.isModified) complete((field, value) => field?.workOut(value))
    correctStandard()
    return true
  })
  row.onFieldChange(({ field }) => {
    const name = field.definition.dataKey
    // What a row has come in with is settled.
    const isCounted = isChanged(name) && (name === quantity || name === 'unitrate')
    if (isCounted) fieldOf('stdnum')?.workOut(convert())
    if (name === 'unitrate' && !field.cause) sayRate()
    const isBrought = name === unit && !!field.cause
    // How many pieces are in a carton was said of the product before.
    if (isBrought) for (const known of [said, formerRates]) known.clear()
    const isSaid = !!saidAhead && saidAhead.of === valueOf('goodscode')
    if (isBrought && isSaid) said.add(valueOf(unit))
    // Half a word is no unit, and those of a product may be on their way: then it is taken when the row is saved.
    const isOpen = field.isBeingTyped || (!field.cause && row.isWaiting)
    // Another product has another standard unit. One that comes with it is written last.
    if (name === unit && !isOpen) takeUnit({ isBrought })
  })
  // These changes have come from an older version of the record.
  if (fieldOf('unitrate')?.isChangedByUser) said.add(valueOf(unit))
  if ((isChanged(quantity) || isChanged('unitrate')) && !isChanged('stdnum')) {
    fieldOf('stdnum')?.workOut(convert())
  }
}
