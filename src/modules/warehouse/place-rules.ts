import { textOf } from '@/core/json'
import { findEntriesOf } from '@/bills/rules/field-rules'
import { chooseAgainOnFailure, placesBelow, placesOf, warehouseKey } from '@/warehouse/places'

/**
 * Goods that change their warehouse leave the places that they had in the former one. `fillsOnlyPlace`: where the new one
 * has a single place, they go there, also those that an import brings without one.
 */
export const changeWarehouse = ({ fillsOnlyPlace = false } = {}) =>
  chooseAgainOnFailure(async ({ field }, { row, block, signal, isImported }) => {
    const places = placesBelow(block)
    if (!places || (isImported && !fillsOnlyPlace)) return
    const warehouse = warehouseKey(field.value)
    const [offered] = await Promise.all([
      warehouse ? findEntriesOf('Dict_Location', warehouse) : [],
      // Those that nobody has looked at yet are stored all the same.
      places.load(),
    ])
    if (signal.aborted) return
    const known = placesOf(places, row)
    for (const place of isImported ? [] : known) {
      place.findFormField('instorageid')?.setFormFieldValue(warehouse)
      const location = place.findFormField('locationid')
      if (location) location.filterValue = warehouse
      const isOffered = offered.some(({ key }) => key === textOf(location?.value))
      if (!isOffered) location?.setFormFieldValue(undefined)
      // The server files it anew.
      place.isUnsaved = true
    }
    const [only] = offered
    if (!fillsOnlyPlace || known.length || !only || offered.length > 1) return
    const { num } = row.data
    places.addRecord({ locationid: only.key, stocknum: num, goodsnum: num }, row)
  })
