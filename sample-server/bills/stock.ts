import { Refusal } from '../calls.ts'
import { round } from '../data/modules/goods.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row, StockChange } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** What lies in one place of one article. */
export interface StockEntry extends StockChange {
  key: string
}

/** A bill before and after something is done with it; without the latter it takes back what it has changed. */
interface ChangedBill {
  before: Row | undefined
  after?: { head: Row; rowsOf: (table: string) => Row[] } | undefined
}

/** The balance of the warehouses: nothing but the sum of the bills that have been approved. */
export class Stock {
  /** A changed bill is another object. */
  private known = new WeakMap<Row, StockChange[]>()

  constructor(private readonly recordsOf: (module: BillModule) => ModuleRecords) {}

  get entries(): StockEntry[] {
    const entries = new Map<string, StockEntry>()
    for (const module of billModules.filter(({ stock }) => stock)) {
      const records = this.recordsOf(module)
      for (const bill of records.all.filter(countsInStock)) {
        for (const change of this.changesOf(records, bill)) {
          const key = keyOf(change)
          const before = entries.get(key)
          if (before) before.quantity = add(before.quantity, change.quantity)
          else entries.set(key, { ...change, key })
        }
      }
    }
    return [...entries.values()]
  }

  /** What has changed one entry, the newest first. */
  movementsOf(key: string) {
    return billModules
      .filter(({ stock }) => stock)
      .flatMap((module) => {
        const records = this.recordsOf(module)
        return records.all.filter(countsInStock).flatMap((bill) =>
          this.changesOf(records, bill)
            .filter((change) => keyOf(change) === key && change.quantity)
            .map(({ row, quantity }) => ({ module, bill, row, quantity })),
        )
      })
      .toSorted((a, b) => (timeOf(a) < timeOf(b) ? 1 : -1))
  }

  /** Refuses what leaves less than nothing in a place, and names the row. */
  check(records: ModuleRecords, { before, after }: ChangedBill) {
    const { module } = records
    const former = before && countsInStock(before) ? this.changesOf(records, before) : []
    const places = after?.rowsOf(tableOfPlaces(module)) ?? []
    const next = after ? (module.stock?.(after.rowsOf('product'), places, after.head) ?? []) : []
    if (after) this.requireUncounted(records, after.head, next)
    const taken = new Map<string, number>()
    const take = (change: StockChange, quantity: number) =>
      taken.set(keyOf(change), add(taken.get(keyOf(change)) ?? 0, quantity))
    for (const change of former) take(change, change.quantity)
    for (const change of next) take(change, -change.quantity)
    if ([...taken.values()].every((quantity) => quantity <= 0)) return

    const { entries } = this
    for (const [key, quantity] of taken) {
      const there = entries.find((entry) => entry.key === key)?.quantity ?? 0
      const change = [...former, ...next].findLast((one) => keyOf(one) === key)
      if (!change || quantity <= 0 || there >= quantity) continue
      const goods = after?.rowsOf('product') ?? records.rowsOf('product', before ?? {})
      const row = goods.findIndex(({ recguid }) => recguid === change.row.recguid) + 1
      if (change.quantity < 0) {
        if (entries.some((entry) => liesInPlaceBeside(entry, change))) {
          throw placeMissing(row, change)
        }
        const lots = entries.filter((entry) => liesInLotBeside(entry, change))
        if (lots.length) throw lotMissing(row, change, lots)
      }
      // What other rows take is gone for this one, and what the bill has taken before is there for it.
      const own = change.quantity < 0 ? add(quantity, change.quantity) : 0
      throw tooLittle(row, change, add(there, -own))
    }
  }

  /** Refuses a difference that another stocktake of the same copy has found already. */
  private requireUncounted(records: ModuleRecords, head: Row, changes: StockChange[]) {
    const found = changes.filter(({ counted, quantity }) => counted && quantity)
    if (!found.length) return
    const others = records.all.filter(
      (bill) => countsInStock(bill) && records.idOf(bill) !== records.idOf(head),
    )
    for (const bill of others) {
      const known = this.changesOf(records, bill).filter(({ quantity }) => quantity)
      const again = found.find(({ counted }) => known.some((other) => other.counted === counted))
      if (again) throw countedBefore(again, `${bill[records.module.numberField]}`)
    }
  }

  private changesOf(records: ModuleRecords, bill: Row): StockChange[] {
    const rowsOf = (table: string) => records.rowsOf(table, bill)
    const { stock } = records.module
    const places = () => rowsOf(tableOfPlaces(records.module))
    const changes = this.known.get(bill) ?? stock?.(rowsOf('product'), places(), bill) ?? []
    this.known.set(bill, changes)
    return changes
  }
}

/** What stands below the goods is called otherwise where these are moved. */
const tableOfPlaces = ({ tables }: BillModule) => (tables.detail ? 'detail' : 'location')

export const countsInStock = ({ status, approvestatus, execstatus }: Row) =>
  status !== '1' && Number(approvestatus) > 1 && execstatus !== '3'

const timeOf = ({ module, bill }: { module: BillModule; bill: Row }) => `${bill[module.timeField]}`

const keyOf = ({ row, warehouseId, placeId, lotNo }: StockChange) =>
  [warehouseId, placeId, lotNo, row.goodscode, row.specno].join('|')

/** Whether such goods lie in a place of the warehouse from which others are taken without naming one. */
const liesInPlaceBeside = (entry: StockEntry, { row, warehouseId, placeId }: StockChange) =>
  !placeId &&
  !!entry.placeId &&
  entry.quantity > 0 &&
  entry.warehouseId === warehouseId &&
  articleOf(entry.row) === articleOf(row)

/** Whether such goods lie there in a batch, from which others are taken without naming one. */
const liesInLotBeside = (entry: StockEntry, { row, warehouseId, placeId, lotNo }: StockChange) =>
  !lotNo &&
  !!entry.lotNo &&
  entry.quantity > 0 &&
  entry.warehouseId === warehouseId &&
  entry.placeId === placeId &&
  articleOf(entry.row) === articleOf(row)

/** Binary fractions would add up to a little less or more than there is. */
const add = (one: number, other: number) => round(one + other, 6)

const articleOf = ({ goodscode, specno }: Row) => `${goodscode} ${specno ?? ''}`.trim()

const placeMissing = (number: number, { row }: StockChange) =>
  new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${articleOf(row)} 未填写货位`,
      en: `Row ${number}, ${articleOf(row)}: the location is missing`,
    },
    {},
  )

const countedBefore = ({ row }: StockChange, bill: string) =>
  new Refusal(
    409,
    {
      zh: `${articleOf(row)} 已在 ${bill} 中盘点，请重新复制库存`,
      en: `${articleOf(row)} has been counted in ${bill}: please copy the stock anew`,
    },
    {},
  )

function lotMissing(number: number, { row }: StockChange, entries: StockEntry[]) {
  const lots = [...new Set(entries.map(({ lotNo }) => lotNo))].join(', ')
  return new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${articleOf(row)} 请填写批号：${lots}`,
      en: `Row ${number}, ${articleOf(row)}: the batch is missing, such as ${lots}`,
    },
    {},
  )
}

function tooLittle(number: number, { row }: StockChange, there: number) {
  const article = articleOf(row)
  return new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${article} 库存不足，现有 ${there}`,
      en: `Row ${number}, ${article}: only ${there} in stock`,
    },
    {},
  )
}
