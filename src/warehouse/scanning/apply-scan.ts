import { addDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { idUnder } from '@/bills/import/source-rows'
import type { OpenBill } from '@/bills/model/block-kind'
import type { BillBlock } from '@/bills/model/bill-block'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { placesBelow, placesOf, warehouseKey } from '../places'
import { findRowFor, type ScannedGoods } from './count-goods'
import type { ScanLookupResult } from './look-up'

/** How many of the scanned goods go to a place, or come from there. */
interface TakenPlace {
  readonly place: number
  readonly quantity: number
  /** Missing where nobody knows. */
  readonly stock: unknown
  readonly unit: string
}

interface ScannedQuantity {
  readonly warehouse: string
  readonly quantity: number
  /** Together they have the quantity; none: the warehouse has no places. */
  readonly places: readonly TakenPlace[]
  /** What the goods say of themselves besides. */
  readonly values: JsonMap
}

/** Puts scanned goods into a bill, or more of them where it has them already. Answers their row. */
export async function applyScannedQuantity(
  goods: ScannedGoods,
  found: ScanLookupResult,
  { warehouse, quantity, places: taken, values }: ScannedQuantity,
): Promise<RecordRowModel | undefined> {
  const { edited, block, side, places } = goods
  const known = findRowFor(found, warehouse, goods)
  const before = known?.there && places ? placesOf(places, known.row) : []
  const row = known?.row ?? (await importGoods(edited, block, found))
  if (!row) return undefined
  await edited.prepareRow(block, row)
  await row.settle()

  const filled = places && taken.length ? joinPlaces(before, taken, warehouse) : []
  putGoods({ edited, block, row, side }, warehouse, filled)
  write(row, values)
  // From now on it is no mere proposal, even if it stays the same.
  row.findFormField(side.quantity)?.setFormFieldValue(addDecimals(known?.there ?? 0, quantity))
  await row.settle()
  return row
}

export interface PlacedGoods extends Omit<ScannedGoods, 'places'> {
  row: RecordRowModel
}

/** Says where goods are. What was scanned counts: other places don't follow from the warehouse. */
export function putGoods(
  { edited, block, row, side }: PlacedGoods,
  warehouse: string,
  filled: readonly JsonMap[],
) {
  const places = placesBelow(block)
  // Those that followed from the warehouse of the bill lie in that one.
  const isElsewhere = ({ data }: RecordRowModel) =>
    !['', warehouse].includes(warehouseKey(data.instorageid))
  if (places) {
    changeRowsTogether(() => {
      const former = placesOf(places, row).filter((place) => filled.length || isElsewhere(place))
      const kept = filled.map((values) => {
        // A colleague may be putting goods into the same place.
        const known = former.find(
          ({ data }) => textOf(data.locationid) === textOf(values.locationid),
        )
        if (known) write(known, values)
        return known ?? places.addRecord(values, row)
      })
      const left = former.filter((place) => !kept.includes(place))
      places.removeRecords(...left.map(({ recordId }) => recordId))
    })
  }
  edited.rules?.takeUpImport(() => row.findFormField(side.warehouse)?.setFormFieldValue(warehouse))
}

async function importGoods(
  edited: OpenBill,
  block: BillBlock,
  { importKind, source, sourceGuid, quantity }: ScanLookupResult,
) {
  const { imports } = edited
  if ('product' in source)
    return importProduct(edited, block, sourceGuid, source.product, importKind)
  // The first goods tell whose they are, and no box takes away what the user has written.
  const isFromBill = ({ isNew, data }: RecordRowModel) =>
    !isNew || (imports.isFilled && !!idUnder(data, 'sourceguid'))
  const keepsHead = [...block.table.rows.values()].some(isFromBill)
  const before = withoutEntries(edited.bill.head)
  const result = await imports.importRecords(importKind, { ...source, keepsHead, before })
  // What is left is still in the stored version of this bill.
  if (result?.missing && quantity !== 0) {
    throw new Error(translateKey('common.import_after_saving'))
  }
  if (result?.missing !== 0) throw missingEntries(result?.missing)
  return result.records.find(({ table, isAdded }) => table === block && isAdded)?.row
}

/** What a record would hold if nobody had written in it. */
function withoutEntries({ data = {}, fields = [], isNew }: Partial<RecordRowModel> = {}): JsonMap {
  // A stored 0 stands for a choice that nobody has made.
  const isOpen = ([, value]: [string, unknown]) => textOf(value) === '0'
  if (!isNew) return Object.fromEntries(Object.entries(data).filter(isOpen))
  // What a choice has emptied is open.
  const isOfUser = ({ isChangedByUser, cause, value }: FormField) =>
    isChangedByUser || (value !== undefined && !!cause?.isChangedByUser)
  const entries = fields.filter(isOfUser)
  const former = entries.map(({ definition, loadedValue }) => [definition.dataKey, loadedValue])
  return { ...data, ...Object.fromEntries(former) }
}

async function importProduct(
  { bill, imports }: OpenBill,
  block: BillBlock,
  sourceguid: string,
  source: JsonMap,
  importKind: number,
) {
  const row = block.addRecord({ sourceguid })
  if (!row) return undefined
  try {
    const { signal } = new AbortController()
    const missing = await imports.importProduct({ bill, block }, row, {
      importKind,
      source,
      signal,
    })
    if (missing !== 0) throw missingEntries(missing)
    return row
  } catch (error) {
    // Nobody has seen it.
    block.removeRecords(row.recordId)
    throw error
  }
}

const missingEntries = (count?: number) =>
  new Error(translateKey(count ? 'common.import_missing' : 'common.no_import_main', count))

function write(row: RecordRowModel, values: JsonMap) {
  for (const [name, value] of Object.entries(values)) {
    const field = row.findFormField(name)
    if (field && textOf(field.value) !== textOf(value)) field.setFormFieldValue(value)
  }
}

/** Each place once, with what it had before and what comes to it now. */
function joinPlaces(
  before: readonly RecordRowModel[],
  taken: readonly TakenPlace[],
  warehouse: string,
) {
  const joined = new Map<number, JsonMap>()
  const add = (place: number, quantity: number, values: JsonMap) => {
    const sum = addDecimals(Number(joined.get(place)?.stocknum ?? 0), quantity)
    joined.set(place, { ...joined.get(place), ...values, stocknum: sum, goodsnum: sum })
  }
  for (const place of before) {
    const { locationid, stocknum, storagenum } = place.data
    // What lay there when the bill was stored says nothing any more.
    const stock = place.isNew ? storagenum : undefined
    add(Number(locationid), Number(stocknum) || 0, { locationid, storagenum: stock })
  }
  for (const { place, quantity, stock, unit } of taken) {
    if (quantity)
      add(place, quantity, { locationid: place, storagenum: stock, storagestdunit: unit })
  }
  return [...joined.values()]
    .filter(({ stocknum }) => stocknum)
    .map((place) => ({ ...place, instorageid: Number(warehouse), unitrate: 1 }))
}
