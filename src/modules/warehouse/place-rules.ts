import { textOf } from '@/core/json'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { FieldRule, RuleContext } from '@/bills/model/field-rule'
import { asConsequence } from '@/forms/record/causes'
import { offerPlacesOf, placesBelow, placesOf, warehouseKey } from '@/warehouse/places'

/** Goods that lie in a single place do so with their new quantity, too: nobody has to say it twice. */
export const passQuantityOn: FieldRule = {
  isCalculation: true,
  async run({ field, isCarried }, { row, block, signal, isImported }) {
    const places = placesBelow(block)
    // What an import brings tells itself how much lies where.
    if (!places || (isImported && !isCarried)) return
    // Those that nobody has looked at yet are stored all the same.
    await places.load()
    const [only, other] = placesOf(places, row)
    const placed = only?.findFormField('stocknum')
    if (!placed || other || signal.aborted || placed.value === field.value) return
    // The user has said himself how much lies there.
    if (isCarried && placed.isChangedByUser) return
    asConsequence(field, () => placed.setFormFieldValue(field.value))
  },
}

interface PlaceChoice {
  /** Where the new warehouse has a single place, the goods go there, also those that an import brings without one. */
  fillsOnlyPlace?: boolean
}

/** Goods that change their warehouse leave the places that they had in the former one. */
export const changeWarehouse = (choice: PlaceChoice = {}): FieldRule => ({
  async run({ field }, context) {
    const { fill } = context
    try {
      await movePlaces(warehouseKey(field.value), context, choice)
    } catch (error) {
      // Places that could not follow lie in the former warehouse still: the user chooses the new one once more.
      fill({ [field.definition.dataKey]: undefined })
      throw error
    }
  },
})

async function movePlaces(
  warehouse: string,
  { row, block, signal, isImported }: RuleContext,
  { fillsOnlyPlace = false }: PlaceChoice,
) {
  const places = placesBelow(block)
  if (!places || (isImported && !fillsOnlyPlace)) return
  // Those that nobody has looked at yet are stored all the same.
  await places.load()
  if (!fillsOnlyPlace && !placesOf(places, row).length) return
  const offered = await findEntriesOf('Dict_Location', warehouse)
  if (signal.aborted) return
  const known = placesOf(places, row)
  for (const place of isImported ? [] : known) {
    place.findFormField('instorageid')?.setFormFieldValue(warehouse)
    offerPlacesOf(warehouse, place)
    const location = place.findFormField('locationid')
    const isOffered = offered.some(({ key }) => key === textOf(location?.value))
    if (!isOffered) location?.setFormFieldValue(undefined)
    // The server files it anew.
    place.isUnsaved = true
  }
  const [only] = offered
  if (!fillsOnlyPlace || known.length || !only || offered.length > 1) return
  const { num } = row.data
  places.addRecord(
    { instorageid: warehouse, locationid: only.key, stocknum: num, goodsnum: num, unitrate: 1 },
    row,
  )
}
