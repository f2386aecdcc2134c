import { Refusal } from '../calls.ts'
import { piecesOf, round } from '../data/modules/goods.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row, StockChange } from '../data/modules/module.ts'
import { places } from '../data/warehouses.ts'
import { ArticleNumbers, articleOf } from './article-numbers.ts'
import type { ModuleRecords } from './records.ts'

/** What lies in one place of one article. */
export interface StockEntry extends StockChange {
  key: string
}

interface WholeBill {
  head: Row
  rowsOf: (table: string) => Row[]
}

/** A bill before and after something is done with it; without the latter it takes back what it has changed. */
interface ChangedBill {
  before: Row | undefined
  after?: WholeBill | undefined
}

/** The balance of the warehouses: nothing but the sum of the bills that have been approved. */
export class Stock {
  /** What lies there goes by the numbers that it has now. */
  readonly numbers = new ArticleNumbers()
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
    const changes = after && module.stock?.(after.rowsOf('product'), places, after.head)
    const next = (changes ?? []).map(this.renew)
    if (after) {
      requireReceived(records, after)
      requireMoved(module, after)
    }
    if (!former.length) this.requireUnmoved(next)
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

  /** Refuses a difference to books that have changed since they were copied: nobody knows whether it is part of that. */
  private requireUnmoved(changes: StockChange[]) {
    const found = changes.filter(({ copied, quantity }) => copied !== undefined && quantity)
    if (!found.length) return
    const { entries } = this
    for (const change of found) {
      const there = entries.find(({ key }) => key === keyOf(change))?.quantity ?? 0
      if (there !== change.copied) throw movedSinceCopy(change, there)
    }
  }

  private changesOf(records: ModuleRecords, bill: Row): StockChange[] {
    const rowsOf = (table: string) => records.rowsOf(table, bill)
    const { stock } = records.module
    const places = () => rowsOf(tableOfPlaces(records.module))
    const changes = this.known.get(bill) ?? stock?.(rowsOf('product'), places(), bill) ?? []
    this.known.set(bill, changes)
    return changes.map(this.renew)
  }

  private readonly renew = (change: StockChange) => {
    const row = this.numbers.renew(change.row)
    return row === change.row ? change : { ...change, row }
  }
}

/** What stands below the goods is called otherwise where these are moved. */
const tableOfPlaces = ({ tables }: BillModule) => (tables.detail ? 'detail' : 'location')

export const countsInStock = ({ status, approvestatus, execstatus }: Row) =>
  status !== '1' && Number(approvestatus) > 1 && execstatus !== '3'

/** It takes back what has come in with another bill of its module. Elsewhere the field tells where a bill comes from. */
export const isReversal = ({ stock }: BillModule, { billtype }: Row) =>
  !!stock && Number(billtype) === 1

/** Refuses a reversal of more than has come in. */
function requireReceived(records: ModuleRecords, { head, rowsOf }: WholeBill) {
  if (!isReversal(records.module, head)) return
  const isOther = (bill: Row) => bill.status !== '1' && records.idOf(bill) !== records.idOf(head)
  const others = records.heads.filter(isOther)
  const goodsOf = (bills: Row[]) => bills.flatMap((bill) => records.rowsOf('product', bill))
  const own = rowsOf('product')
  const reversed = [...own, ...goodsOf(others.filter((bill) => isReversal(records.module, bill)))]
  for (const source of goodsOf(others)) {
    const taken = reversed.filter(({ sourceguid }) => sourceguid === source.recguid)
    const row = own.findIndex((one) => taken.includes(one))
    const pieces = taken.reduce((sum, one) => add(sum, piecesOf(one)), 0)
    if (row >= 0 && pieces > piecesOf(source)) throw tooMuchTakenBack(row + 1, source)
  }
}

/** Refuses to move goods to where they lie, unless that gives them to another contract. */
function requireMoved({ tables, stock }: BillModule, { head, rowsOf }: WholeBill) {
  if (!tables.detail) return
  for (const [index, row] of rowsOf('product').entries()) {
    const places = rowsOf('detail').filter(({ sourceguid }) => sourceguid === row.recguid)
    const isMoved = row.newcontractno || !places.length || stock?.([row], places, head).length
    if (!isMoved) throw alreadyThere(index + 1, row)
  }
}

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

const placeMissing = (number: number, { row }: StockChange) =>
  new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${articleOf(row)} 未填写货位`,
      en: `Row ${number}, ${articleOf(row)}: the location is missing`,
    },
    {},
  )

const alreadyThere = (number: number, row: Row) =>
  new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${articleOf(row)} 已在该仓库，请选择其他仓库或新合同`,
      en: `Row ${number}, ${articleOf(row)}: already in that warehouse. Please choose another one, or a new contract`,
    },
    {},
  )

const movedSinceCopy = ({ row, copied }: StockChange, there: number) =>
  new Refusal(
    409,
    {
      zh: `${articleOf(row)} 复制库存时为 ${copied}，现为 ${there}，请删除该行并重新复制盘点`,
      en: `${articleOf(row)}: ${copied} when the stock was copied, ${there} now. Please delete it here and count it on a new copy`,
    },
    {},
  )

const tooMuchTakenBack = (number: number, source: Row) =>
  new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${articleOf(source)} 红字数量超过入库数量 ${piecesOf(source)}`,
      en: `Row ${number}, ${articleOf(source)}: only ${piecesOf(source)} have come in`,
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

function tooLittle(number: number, { row, placeId }: StockChange, there: number) {
  const article = articleOf(row)
  const place = places.find(({ id }) => id === placeId)?.name
  return new Refusal(
    409,
    {
      zh: `第 ${number} 行 ${article} 库存不足，${place ? `货位 ${place} ` : ''}现有 ${there}`,
      en: `Row ${number}, ${article}: only ${there} in stock${place ? ` in ${place}` : ''}`,
    },
    {},
  )
}
