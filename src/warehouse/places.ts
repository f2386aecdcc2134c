// Below the goods of a bill stand the places of their warehouse which they go to, or come from.
import { nextTick, watchEffect } from 'vue'
import { addDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { asExclamation, translateKey } from '@/core/translations'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import type { EditRules, RecordPlace } from '@/bills/model/edit-rules'
import type { FieldRule } from '@/bills/model/field-rule'
import type { Mistake } from '@/bills/model/module'
import { findEntriesOf } from '@/bills/rules/field-rules'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { numbersBefore, replaceNumbers } from './replaced-numbers'
import { areMoved } from './standing'

/** Where goods keep their warehouse and their quantity: it depends on which way they go. */
export interface StockSide {
  readonly warehouse: string
  readonly quantity: string
}

export const goingIn: StockSide = { warehouse: 'instorageid', quantity: 'num' }
export const goingOut: StockSide = { warehouse: 'outstorageid', quantity: 'goodsnum' }

export const sumOf = (rows: readonly JsonMap[], field: string) =>
  rows.reduce((sum, row) => addDecimals(sum, Number(row[field]) || 0), 0)

const PLACES_PATH = '/location'

/** The part that keeps the places of the goods in this one. Servers differ in its name. */
export const placesBelow = (goods: BillBlock | undefined) =>
  goods?.childBlocks.find(({ kind }) => kind.path === PLACES_PATH)

/** The places of one row of goods. */
export const placesOf = (places: BillBlock, { data }: RecordRowModel) =>
  [...places.table.rows.values()].filter((place) => places.belongsTo(place.data, data))

/** How much of the goods has its place. */
export const placedIn = (places: BillBlock, { data }: RecordRowModel) =>
  sumOf(places.recordsOf(data), 'stocknum')

/** The key of the warehouse that is chosen in a field; empty for none. */
export const warehouseKey = (value: unknown) => (Number(value) > 0 ? textOf(value) : '')

/** Whether a warehouse is known to have no places. */
export function isUndivided(warehouse: string) {
  const places = dictionaryCache().getCachedDictionary('Dict_Location')
  if (!warehouse || !places || isSearchedByServer(places)) return false
  return !places.filterDictionaryItems(warehouse).length
}

/** Whether a place is known to be one of another warehouse than the goods in it. */
export function liesElsewhere({ data }: RecordRowModel, warehouse: string) {
  const places = dictionaryCache().getCachedDictionary('Dict_Location')
  const found = places?.items.find(({ key }) => key === textOf(data.locationid))
  // Where the server searches the places, only the row tells.
  const own = found?.filter || warehouseKey(data.instorageid)
  return !!own && own !== warehouse
}

/** Only the places of a warehouse are offered; without one there are none. */
export function offerPlacesOf(warehouse: string, place: RecordRowModel) {
  const location = place.findFormField('locationid')
  if (location) location.filterValue = warehouse || '0'
}

/** Whatever is done to the places of goods: there are as many of these as lie in them. */
function sumUpPlaces(places: BillBlock, goods: RecordRowModel, { quantity }: StockSide) {
  const field = goods.findFormField(quantity)
  if (field) replaceNumbers([field], [placedIn(places, goods)])
}

interface PlacesKind extends Partial<BlockKind> {
  /** The field that keeps the id of the bill. */
  masterKey: string
}

export function placesPart(side: StockSide, kind: PlacesKind): BlockKind {
  /** What has no place yet of the goods that were to come or to go. */
  const openQuantity = ({ owner }: RecordRowModel, { block }: RecordPlace) => {
    const field = owner?.findFormField(side.quantity)
    if (!owner || !field || !block) return undefined
    const [quantity = 0] = numbersBefore([field])
    const open = addDecimals(quantity, -placedIn(block, owner))
    // Red bills take back what has come in: they count below 0.
    return open * quantity > 0 ? open : undefined
  }
  const putInto = (warehouse: string, place: RecordRowModel, where: RecordPlace) => {
    const own = place.findFormField('instorageid')
    // As a change it goes again with that of the goods, if the user gives this up.
    if (own && warehouseKey(own.value) !== warehouse) own.setFormFieldValue(warehouse)
    if (place.data.stocknum !== undefined) return
    const open = openQuantity(place, where)
    for (const name of ['stocknum', 'goodsnum']) {
      place.findFormField(name)?.setFieldValue(open)
    }
  }
  return {
    type: 'rows',
    isOfAnyName: true,
    path: PLACES_PATH,
    detailRoute: '/Spec/view',
    link: { field: 'recguid', parentField: 'recguid' },
    knownBy: ['locationid'],
    // Some delete them by the number of the bill, and add them by its id all the same.
    savedWith(place, { above, bill }) {
      const field = place.isNew ? place.findFormField(above?.kind.masterKey) : undefined
      return field ? { [field.field_name]: bill.id } : {}
    },
    whyNoneAdded: (goods) =>
      warehouseKey(goods?.data[side.warehouse])
        ? undefined
        : asExclamation(translateKey('warehouse.select_warehouse')),
    afterChange(places, goods, changed) {
      // A quantity that was typed since stays where only the place is another one.
      const isSame = changed && !changed.some(({ definition }) => definition.dataKey === 'stocknum')
      if (!isSame) sumUpPlaces(places, goods, side)
    },
    // Two rows for the same goods in one place make no sense: only the user knows what lies in the other.
    copiedWith: Object.fromEntries(
      ['locationid', 'stocknum', 'goodsnum', 'storagenum'].map((name) => [name, undefined]),
    ),
    rows: {
      fields: {
        instorageid: { readOnly: true },
        // Not 0: nobody has looked yet.
        storagenum: { definition: { default_value: '' } },
      },
      async prepare(place, where) {
        const warehouse = warehouseKey(place.owner?.data[side.warehouse])
        offerPlacesOf(warehouse, place)
        if (place.isNew) putInto(warehouse, place, where)
        // Where only the server knows the places, it names the one that was chosen.
        await findEntriesOf('Dict_Location', warehouse).catch(debugLog)
      },
      presets: { unitrate: { valueIfEmpty: 1 } },
      follow(place) {
        const location = place.findFormField('locationid')
        if (!location) return
        watchEffect(() => {
          const { instorageid, locationid } = place.data
          // What lies in no place of its warehouse leaves from none.
          const isInNone = side === goingOut && textOf(locationid) === '0'
          location.required =
            location.definition.required && !isInNone && !isUndivided(warehouseKey(instorageid))
        })
      },
      rules: {
        stocknum: {
          run: ({ field }, { fill }) => fill({ unitrate: 1, goodsnum: Number(field.value) || 0 }),
          isCalculation: true,
        },
        locationid: { run: (_change, { fill }) => fill({ storagenum: undefined }) },
      },
    },
    ...kind,
  }
}

/** The warehouse that was chosen last for the whole of a bill. */
const chosenForBill = new WeakMap<FormField, string>()

/**
 * The warehouse of the whole bill is that of all goods which name none, or have followed it so far. Those that somebody has
 * put elsewhere stay, and so does what has moved already.
 */
export const passWarehouseOn = ({ warehouse }: StockSide): FieldRule => ({
  run({ field }, { bill, isImported }) {
    const chosen = warehouseKey(field.value)
    if (!chosen) return
    const former = chosenForBill.get(field) ?? warehouseKey(field.loadedValue)
    chosenForBill.set(field, chosen)
    const follows = (own: FormField) => {
      const key = warehouseKey(own.value)
      const isGiven = own.assigned && !own.cause
      // An import says nothing of the goods that were here before.
      return !key || (key === former && key !== chosen && !isGiven && !isImported)
    }
    for (const { kind, table } of bill.blocks) {
      for (const goods of kind.goods ? table.rows.values() : []) {
        const own = goods.findFormField(warehouse)
        if (own && follows(own) && !areMoved(goods, { bill })) own.setFormFieldValue(field.value)
      }
    }
  },
})

/** A colleague may have put in more goods since it was corrected in an older version of the bill. */
export const passWarehouseOnAgain: NonNullable<EditRules['follow']> = (head) => {
  const field = head.findFormField('storageid')
  if (head.isNew || !field?.assigned) return
  // Nothing follows for the goods before those of the head do.
  head.saveAfter(nextTick(() => head.announceChange({ field })))
}

/** Goods that come in later begin with it, too. */
export const warehouseOfBill = ({ owner }: RecordRowModel) =>
  warehouseKey(owner?.data.storageid) || undefined

/** What is wrong with goods, as a translation key, and where it can be mended. */
interface Problem {
  problem: string | undefined
  field: FormField | undefined
}

/** The first goods of a part that don't fit how much lies in their places. */
export async function findMisplaced(
  block: BillBlock,
  places: BillBlock,
  check: (goods: RecordRowModel, placed: number) => Problem | Promise<Problem>,
): Promise<Mistake | undefined> {
  const placedOf = sumByGoods(places)
  for (const goods of block.table.rows.values()) {
    const { problem, field } = await check(goods, placedOf(goods.data))
    if (!problem || !field) continue
    const explanation = translateKey(problem, places.caption_detail)
    const message = `${textOf(goods.data.goodscode)} ${explanation}`.trim()
    return { block, field, message }
  }
  return undefined
}

/** How much lies in the places of each row of goods, added up in one go. */
function sumByGoods(places: BillBlock) {
  const { field = 'recguid', parentField = 'recguid' } = places.link ?? {}
  const keyOf = (guid: unknown) => textOf(guid).toLowerCase()
  const sums = new Map<string, number>()
  for (const place of places.recordsOf()) {
    const key = keyOf(place[field])
    sums.set(key, addDecimals(sums.get(key) ?? 0, Number(place.stocknum) || 0))
  }
  return (goods: JsonMap) => sums.get(keyOf(goods[parentField])) ?? 0
}
