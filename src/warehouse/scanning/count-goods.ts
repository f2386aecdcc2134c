// How many of the scanned goods a bill has, and which of its rows takes more of them.
import { addDecimals, settleDecimal, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { idUnder } from '@/bills/import/source-rows'
import { unitFieldOf, type OpenBill } from '@/bills/model/block-kind'
import type { BillBlock } from '@/bills/model/bill-block'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { isUndivided, placedIn, placesOf, sumOf, warehouseKey, type StockSide } from '../places'
import { areMoved } from '../standing'
import { piecesIn } from '../stock-places'
import type { ScanLookupResult, StockLocationRow } from './look-up'

/** The goods of a bill that codes are scanned into. */
export interface ScannedGoods {
  edited: OpenBill
  block: BillBlock
  side: StockSide
  /** Missing where the company has none. */
  places: BillBlock | undefined
}

const isFrom =
  ({ sourceGuid }: ScanLookupResult) =>
  (data: JsonMap) =>
    !!sourceGuid && idUnder(data, 'sourceguid') === sourceGuid

/** Whether goods are of the article that was found: somebody may have corrected it since they came from there. */
const isOfArticle =
  ({ values }: ScanLookupResult) =>
  ({ data }: RecordRowModel) =>
    ['goodscode', 'specno'].every((name) => {
      const own = textOf(data[name])
      return !own || textOf(values[name] || own) === own
    })

const convert = (quantity: number, from: JsonMap, to: JsonMap) =>
  settleDecimal((quantity * piecesIn(from)) / piecesIn(to))

/** How many of the found goods a row has. It can count in another unit. */
const quantityIn =
  ({ values }: ScanLookupResult, { side }: ScannedGoods) =>
  (row: JsonMap) =>
    convert(Number(row[side.quantity]) || 0, row, values)

export const findRowsOf = (found: ScanLookupResult, { block }: ScannedGoods) =>
  [...block.table.rows.values()].filter(({ data }) => isFrom(found)(data))

/**
 * The rows that have come from what was found, and how many each one names. What is scanned comes to those that are there,
 * and takes the place of those that are only expected.
 */
export function countGoods(found: ScanLookupResult, goods: ScannedGoods) {
  return findRowsOf(found, goods).map((row) => {
    const quantity = quantityIn(found, goods)(row.data)
    const expected = isOfArticle(found)(row) && isExpected(row, goods) ? quantity : 0
    return { row, quantity, expected, there: addDecimals(quantity, -expected) }
  })
}

/** The goods still lack their place, or nobody has touched what an import proposes. */
function isExpected(row: RecordRowModel, { block, side, places }: ScannedGoods) {
  const isDivided = places && !isUndivided(warehouseKey(row.data[side.warehouse]))
  if (isDivided && !placedIn(places, row)) return !areMoved(row, block)
  const isOfUser = ({ fields }: RecordRowModel) =>
    fields.some(({ isChangedByUser }) => isChangedByUser)
  const isPlacedByUser = !!places && placesOf(places, row).some(isOfUser)
  return row.isNew && !row.findFormField(side.quantity)?.assigned && !isPlacedByUser
}

/** Where goods can be put: beside those that the bill has of them, beside others like them, or where its last goods are. */
export function findRoom(found: ScanLookupResult, goods: ScannedGoods): StockLocationRow[] {
  const { block, side, places } = goods
  const placeOf = (row: RecordRowModel) => {
    const { locationid, storagestdunit } = (places && placesOf(places, row).at(-1)?.data) ?? {}
    const warehouse = warehouseKey(row.data[side.warehouse])
    return { warehouse, place: Number(locationid) || 0, stock: 0, unit: textOf(storagestdunit) }
  }
  const rows = [...block.table.rows.values()].toReversed()
  const own = findRowsOf(found, goods).toReversed()
  return [...own.map(placeOf), ...found.places, ...rows.map(placeOf)]
}

/** What a row counts in, and how many pieces that has. */
export const countedIn = (row: JsonMap | undefined, { block }: ScannedGoods): JsonMap => {
  const name = unitFieldOf(block.kind)
  return { unitrate: row?.unitrate, [name]: row?.[name] }
}

/**
 * The other bill says how many are left beside those stored here, and knows nothing of what has changed since. They count
 * in its unit, unless this bill expects them in another one.
 */
export function findLeft(found: ScanLookupResult, goods: ScannedGoods): ScanLookupResult {
  const expected = countGoods(found, goods).find((row) => row.expected)
  const unit = countedIn(expected?.row.data ?? found.values, goods)
  const values = { ...found.values, ...unit }
  const left = countLeft(found, goods)
  return { ...found, values, quantity: left && convert(left, found.values, values) }
}

function countLeft(found: ScanLookupResult, goods: ScannedGoods) {
  if (found.quantity === undefined) return undefined
  const { edited, block, side } = goods
  const rows = countGoods(found, goods)
  // After a save without an answer nobody can tell whether the other bill has counted them already.
  const isOpen = rows.some(({ row }) => row.mayBeStored)
  const before = isOpen ? edited.imports.left.before(found.sourceGuid) : undefined
  if (isOpen && before === undefined) return undefined
  const stored = block.storedRecords.filter(isFrom(found)).map(quantityIn(found, goods))
  const all = before ?? sumDecimals([found.quantity, ...stored])
  const left = Math.max(addDecimals(all, -sumOf(rows, 'there')), 0)
  // More can have been stored than there ever was, and been corrected since.
  const isLowered = rows.some(
    ({ row }) => Number(row.loadedValues.get(side.quantity)) > Number(row.data[side.quantity]),
  )
  const isUnknown = before === undefined && !found.quantity && isLowered && left > 0
  return isUnknown ? undefined : left
}

/** The row that the scanned goods go into; undefined: they get a new one. */
export function findRowFor(found: ScanLookupResult, warehouse: string, goods: ScannedGoods) {
  const { block, side } = goods
  // What has come in or left stays as it is, and nobody adds pieces to cartons, or one article to another.
  const isOpen = (row: RecordRowModel) =>
    !areMoved(row, block) &&
    isOfArticle(found)(row) &&
    piecesIn(row.data) === piecesIn(found.values)
  const open = countGoods(found, goods).filter(({ row }) => isOpen(row))
  const isHere = ({ data }: RecordRowModel) =>
    [warehouse, ''].includes(warehouseKey(data[side.warehouse]))
  const here = open.filter(({ row }) => isHere(row))
  // What is only expected comes first, and goes where it is scanned to.
  return here.find(({ there }) => !there) ?? here[0] ?? open.find(({ there }) => !there)
}

/** The rows that take such goods from a warehouse, but for what gives way to the scanned ones. */
export function findRivals(found: ScanLookupResult, warehouse: string, goods: ScannedGoods) {
  const { block, side } = goods
  const known = findRowFor(found, warehouse, goods)
  const isHere = ({ data }: RecordRowModel) => warehouseKey(data[side.warehouse]) === warehouse
  const isRival = (row: RecordRowModel) =>
    isHere(row) && isOfArticle(found)(row) && !areMoved(row, block)
  return [...block.table.rows.values()].filter((row) =>
    row === known?.row ? known.there > 0 : isRival(row),
  )
}
