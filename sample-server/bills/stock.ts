import { Refusal } from '../calls.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row, StockChange } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** What lies in one place of one article. */
export interface StockEntry extends StockChange {
  key: string
}

interface CheckedBill {
  /** As it was before. */
  stored?: Row
  rowsOf: (table: string) => Row[]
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
          if (before) before.quantity += change.quantity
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
            .map(({ quantity }) => ({ module, bill, quantity })),
        )
      })
      .toSorted((a, b) => (timeOf(a) < timeOf(b) ? 1 : -1))
  }

  /** Refuses a bill that takes more than there is, and names the row. */
  check(records: ModuleRecords, { stored, rowsOf }: CheckedBill) {
    const goods = rowsOf('product')
    const changes = records.module.stock?.(goods, rowsOf(tableOfPlaces(records.module))) ?? []
    const taken = changes.filter(({ quantity }) => quantity < 0)
    if (!taken.length) return
    const balance = new Map(this.entries.map(({ key, quantity }) => [key, quantity]))
    // What the bill has taken already is there for it.
    for (const change of stored && countsInStock(stored) ? this.changesOf(records, stored) : []) {
      balance.set(keyOf(change), (balance.get(keyOf(change)) ?? 0) - change.quantity)
    }
    for (const change of taken) {
      const key = keyOf(change)
      const there = balance.get(key) ?? 0
      balance.set(key, there + change.quantity)
      if (there + change.quantity < 0) throw tooLittle(goods.indexOf(change.row) + 1, change, there)
    }
  }

  private changesOf(records: ModuleRecords, bill: Row): StockChange[] {
    const rowsOf = (table: string) => records.rowsOf(table, bill)
    const { stock } = records.module
    const places = () => rowsOf(tableOfPlaces(records.module))
    const changes = this.known.get(bill) ?? stock?.(rowsOf('product'), places()) ?? []
    this.known.set(bill, changes)
    return changes
  }
}

/** What stands below the goods is called otherwise where these are moved. */
const tableOfPlaces = ({ tables }: BillModule) => (tables.detail ? 'detail' : 'location')

const countsInStock = ({ status, approvestatus, execstatus }: Row) =>
  status !== '1' && Number(approvestatus) > 1 && execstatus !== '3'

const timeOf = ({ module, bill }: { module: BillModule; bill: Row }) => `${bill[module.timeField]}`

const keyOf = ({ row, warehouseId, placeId, lotNo }: StockChange) =>
  [warehouseId, placeId, lotNo, row.goodscode, row.specno].join('|')

function tooLittle(number: number, { row }: StockChange, there: number) {
  const article = `${row.goodscode} ${row.specno ?? ''}`.trim()
  return new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${article} 库存不足，现有 ${there}`,
      en: `Row ${number}, ${article}: only ${there} in stock`,
    },
    {},
  )
}
