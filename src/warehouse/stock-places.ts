// Goods that go out are taken from the places where they lie.
import { addDecimals, settleDecimal, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import type { BillBlock } from '@/bills/model/bill-block'
import type { RecordPlace } from '@/bills/model/edit-rules'
import type { FieldRule, FieldRules, RuleContext } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { readWarehouseParam, warehouseParams } from './parameters'
import { goingOut, liesElsewhere, placedIn, placesBelow, placesOf, warehouseKey } from './places'
import { numbersBefore, replaceNumbers } from './replaced-numbers'
import { areMoved } from './standing'

/** Spreads a quantity over places in their order, each as far as it goes: how much every one of them gives. */
export function spread(quantity: number, limits: readonly number[]) {
  let open = Math.max(quantity, 0)
  return limits.map((limit) => {
    const taken = Math.min(Math.max(limit, 0), open)
    open = addDecimals(open, -taken)
    return taken
  })
}

interface TakenPlace {
  /** How much was to come from there so far. */
  readonly chosen: number
  readonly limit: number
}

/** How much comes from each place when the quantity changes: only the difference, first where some is taken already. */
export function settleDifference(quantity: number, places: readonly TakenPlace[]) {
  const kept = spread(
    quantity,
    places.map(({ chosen }) => chosen),
  )
  const roomIn = (isUsed: boolean) =>
    places.map(({ chosen, limit }) => (chosen > 0 === isUsed ? addDecimals(limit, -chosen) : 0))
  const open = kept.reduce((rest, taken) => addDecimals(rest, -taken), quantity)
  const more = spread(open, [...roomIn(true), ...roomIn(false)])
  return kept.map((taken, index) =>
    [more[index] ?? 0, more[index + kept.length] ?? 0].reduce(addDecimals, taken),
  )
}

/** A place that goods come from, and how much there is for them. */
interface Source {
  readonly place: RecordRowModel
  readonly limit: number
}

/** Lets the places give as much as goes. What was chosen there stays as far as it can. */
export function takeFromPlaces(sources: readonly Source[], quantity: number) {
  const taken = sources.flatMap(({ place, limit }) => {
    const field = place.findFormField('stocknum')
    return field ? [{ field, limit }] : []
  })
  const fields = taken.map(({ field }) => field)
  const chosen = numbersBefore(fields)
  const places = taken.map(({ limit }, index) => ({ limit, chosen: chosen[index] ?? 0 }))
  replaceNumbers(fields, settleDifference(quantity, places))
}

/** How much of the goods lies in each place of a warehouse right now. */
const loadStock = (
  session: UserSession,
  path: string,
  { data }: RecordRowModel,
  signal?: AbortSignal,
) =>
  session.loadDataList(path, {
    data: {
      goods_code: textOf(data.goodscode),
      spec_no: data.specno ?? null,
      storage_id: Number(data[goingOut.warehouse]),
      lot_no: '',
      sku_no: '',
      contract_id: 0,
    },
    signal,
  })

const quantityOf = ({ data }: RecordRowModel) => Number(data[goingOut.quantity]) || 0

/** Goods whose places are still those of their former warehouse, with what they have become. It may be taken back. */
const strayed = new WeakMap<RecordRowModel, string>()

const whereabouts = ({ data }: RecordRowModel) =>
  [data[goingOut.warehouse], data.goodscode, data.specno].map(textOf).join('\n')

const isStrayed = (goods: RecordRowModel) => strayed.get(goods) === whereabouts(goods)

/**
 * The places of goods follow from their warehouse and their quantity. `otherwise`: what follows where the warehouses have
 * no places. `path`: who knows the stock.
 */
export const takeFromStock = (path: string, otherwise: FieldRules): FieldRule => ({
  turn: 'places',
  async run(change, context) {
    const { row, block, isImported, signal, fill } = context
    const { dataKey } = change.field.definition
    const isOtherWarehouse = dataKey === goingOut.warehouse
    // What has come with its places stays there.
    const isPlaced = isImported && !!placesBelow(block)?.recordsOf(row.data).length
    if (isOtherWarehouse && !isPlaced) strayed.set(row, whereabouts(row))
    else if (isOtherWarehouse) strayed.delete(row)
    try {
      if (await readWarehouseParam(warehouseParams.places)) await followStock(path, context)
      else await otherwise[dataKey]?.run?.(change, context)
    } catch (error) {
      // The user chooses the warehouse once more. That of an import stays, and he can say himself where the goods lie.
      if (isStrayed(row)) fill({ [goingOut.warehouse]: undefined })
      if (!signal.aborted) strayed.delete(row)
      throw error
    }
  },
})

/**
 * The places are looked up once more before a save if that has failed for a quantity, or if they had too few: more may have
 * come in since. Those that the user has chosen meanwhile stay.
 */
export function takeAgainBeforeSave(path: string, row: RecordRowModel, place: RecordPlace) {
  row.addRowHook('finished', async () => {
    await row.settle()
    const quantity = row.findFormField(goingOut.quantity)
    const places = areMoved(row, place) ? undefined : placesBelow(place.block)
    if (places) leaveFormerWarehouse(places, row)
    const isOpen = !!places && placedIn(places, row) !== quantityOf(row)
    if (!quantity || !(quantity.isIncomplete || isOpen)) return true
    if (await readWarehouseParam(warehouseParams.places)) await followStock(path, { ...place, row })
    quantity.isIncomplete = false
    return true
  })
}

/** A colleague can have chosen places there while the user moved the goods. */
function leaveFormerWarehouse(places: BillBlock, goods: RecordRowModel) {
  const warehouse = goods.findFormField(goingOut.warehouse)
  const chosen = warehouse?.assigned && warehouseKey(warehouse.value)
  const left = placesOf(places, goods).filter((place) => chosen && liesElsewhere(place, chosen))
  if (left.length) places.removeRecords(...left.map(({ recordId }) => recordId))
}

type StockTaking = Pick<RuleContext, 'row' | 'block' | 'bill'> & { signal?: AbortSignal }

async function followStock(path: string, { row, block, bill, signal }: StockTaking) {
  const places = placesBelow(block)
  // Those that nobody has looked at yet are stored all the same.
  await places?.load()
  if (!places || signal?.aborted) return
  const quantity = quantityOf(row)
  if (isStrayed(row)) {
    places.removeRecords(...placesOf(places, row).map(({ recordId }) => recordId))
  } else if (placedIn(places, row) === quantity) return
  // Goods that nobody has named yet lie nowhere.
  if (warehouseKey(row.data[goingOut.warehouse]) && textOf(row.data.goodscode)) {
    const stock = await loadStock(bill.session, path, row, signal)
    if (signal?.aborted) return
    changeRowsTogether(() => takeFromPlaces(findSources(places, row, stock), quantity))
  }
  strayed.delete(row)
}

/** 0 for what lies in the warehouse, but in no place of it. */
const placeKey = ({ locationid }: JsonMap) => textOf(locationid) || '0'

const amountIn = (entry?: JsonMap) => Number(entry?.amount) || 0

/** The stock counts pieces, and the goods perhaps cartons. */
export const piecesIn = ({ unitrate }: JsonMap) => Number(unitrate) || 1

/** Tells whether other goods are of the same batch, as far as these name one. */
const isOfSameLot =
  ({ data }: RecordRowModel) =>
  (other: JsonMap) =>
    ['lotno', 'skuno'].every((name) => {
      const own = textOf(data[name])
      return !own || textOf(other[name] ?? own) === own
    })

/** Tells how many pieces of the goods there are for them, where other rows of the bill may take some of the same. */
function limitsFor(goods: RecordRowModel, places: BillBlock) {
  const isOfLot = isOfSameLot(goods)
  const isRival = (row: RecordRowModel) =>
    row !== goods &&
    whereabouts(row) === whereabouts(goods) &&
    isOfLot(row.data) &&
    !areMoved(row, places)
  const rivals = [...(places.above?.table.rows.values() ?? [])].filter(isRival)
  return limitsBeside(rivals, places)
}

/** Tells how many pieces a place has besides those that rows of goods take from there. */
export function limitsBeside(rivals: readonly RecordRowModel[], places: BillBlock) {
  const taken = new Map<string, number>()
  const take = (key: string, pieces: number) =>
    taken.set(key, addDecimals(taken.get(key) ?? 0, pieces))
  for (const row of rivals) {
    for (const { data } of placesOf(places, row)) {
      take(placeKey(data), piecesIn(row.data) * Number(data.stocknum ?? 0))
    }
  }
  return (entry: JsonMap = {}) => {
    // Several batches can lie in one place: what is gone from one of them is not gone from the next.
    const gone = Math.min(Math.max(amountIn(entry), 0), taken.get(placeKey(entry)) ?? 0)
    take(placeKey(entry), -gone)
    return addDecimals(amountIn(entry), -gone)
  }
}

/** How much there is of goods in their own unit, which has several pieces. `parts`: into how many it may be divided. */
function countUnits<Found extends { limit: number }>(
  found: readonly Found[],
  pieces: number,
  parts: number,
): readonly Found[] {
  if (pieces === 1) return found
  const unitsIn = (limit: number) => Math.floor(settleDecimal((limit / pieces) * parts)) / parts
  return found.map((one) => ({ ...one, limit: unitsIn(one.limit) }))
}

const hasEnough = (found: readonly { limit: number }[], quantity: number) =>
  sumDecimals(found.map(({ limit }) => limit)) >= quantity

/** The same in whole units, unless parts of some are wanted, or there are enough only with these. */
export function countWholeUnits<Found extends { limit: number }>(
  found: readonly Found[],
  pieces: number,
  quantity: number,
) {
  const divided = countUnits(found, pieces, 100)
  const whole = Number.isInteger(quantity) ? countUnits(found, pieces, 1) : divided
  return !hasEnough(whole, quantity) && hasEnough(divided, quantity) ? divided : whole
}

/** What a place keeps of what was found there. */
const stockIn = (entry?: JsonMap) => ({
  storagenum: amountIn(entry),
  storagestdunit: entry?.stdunit,
})

/** The places of the goods, and if these don't have enough all others where such goods lie. */
function findSources(places: BillBlock, goods: RecordRowModel, stock: readonly JsonMap[]) {
  const limitIn = limitsFor(goods, places)
  const others = stock.filter(isOfSameLot(goods))
  const known = placesOf(places, goods).map((place): Source => {
    const index = others.findIndex((entry) => placeKey(entry) === placeKey(place.data))
    const [entry] = index < 0 ? [] : others.splice(index, 1)
    // Others may have taken some since, and who has put it in by hand has not looked.
    for (const [name, value] of Object.entries(stockIn(entry))) {
      const field = place.findFormField(name)
      if (field && field.value !== value) field.setFormFieldValue(value)
    }
    return { place, limit: limitIn(entry) }
  })
  const [quantity, pieces] = [quantityOf(goods), piecesIn(goods.data)]
  // Who wants whole cartons gets no halves of them, unless there are enough only with these.
  const parts = Number.isInteger(quantity) ? 1 : 100
  const near = countUnits(known, pieces, parts)
  if (near.length && hasEnough(near, quantity)) return near
  const added = others.flatMap((entry) => {
    const limit = limitIn(entry)
    const values = {
      instorageid: Number(goods.data[goingOut.warehouse]),
      locationid: placeKey(entry),
      stocknum: 0,
      goodsnum: 0,
      unitrate: 1,
      ...stockIn(entry),
    }
    const place = places.addRecord(values, goods)
    return place ? [{ place, limit }] : []
  })
  return countWholeUnits([...known, ...added], pieces, quantity)
}
