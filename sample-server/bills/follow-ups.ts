import {
  packingGuid,
  partOf,
  piecesOf,
  quantityOf,
  round,
  splitPackingGuid,
  unitRateOf,
} from '../data/modules/goods.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'
import { countsInStock, isReversal } from './stock.ts'

/**
 * Works out what later bills have left of goods, which stay out when there are none any more. `followersOf`: what takes goods
 * from the bills of a module.
 */
export function leftBy(
  later: ModuleRecords[],
  followersOf: (records: ModuleRecords) => ModuleRecords[],
): (goods: Row[]) => Row[] {
  const known = new Map<ModuleRecords, Map<unknown, number>>()
  const takenFrom = (records: ModuleRecords) => {
    const taken = known.get(records) ?? takenBy(followersOf(records), takenFrom)
    known.set(records, taken)
    return taken
  }
  const taken = takenBy(later, takenFrom)
  return (goods) =>
    goods.flatMap((row) => {
      const pieces = taken.get(row.recguid)
      if (!pieces) return [row]
      // Some pieces of a carton still have to be whole ones.
      return atMost(row, round(quantityOf(row) - pieces / unitRateOf(row), 8))
    })
}

/** What the bills that have taken some of the goods hold in another table. */
export function rowsOfTakers(
  table: string,
  goods: Row[],
  later: ModuleRecords[],
  followersOf: (records: ModuleRecords) => ModuleRecords[],
): Row[] {
  const guids = new Set(goods.map(({ recguid }) => recguid))
  const hasTaken = (records: ModuleRecords, { status, execstatus }: Row, rows: Row[]) => {
    if (status === '1' || !rows.some(({ sourceguid }) => guids.has(sourceguid))) return false
    // A terminated one has given everything back, unless others go on with it.
    const followers = () => rowsOfTakers('product', rows, followersOf(records), followersOf)
    return execstatus !== '3' || followers().length > 0
  }
  return later.flatMap((records) =>
    records.heads
      .filter((bill) => hasTaken(records, bill, records.rowsOf('product', bill)))
      .flatMap((bill) => records.rowsOf(table, bill)),
  )
}

/** As many of the goods as there still are, if any. */
export function atMost(row: Row, quantity: number): Row[] {
  if (quantityOf(row) <= quantity) return [row]
  return quantity > 0 ? [{ ...row, ...partOf(row, quantity) }] : []
}

/** How many pieces bills have taken of goods, by the guids of these. A terminated one keeps what others have of it. */
function takenBy(
  later: ModuleRecords[],
  takenFrom: (records: ModuleRecords) => Map<unknown, number>,
): Map<unknown, number> {
  const taken = new Map<unknown, number>()
  const take = (guid: unknown, pieces: number) => taken.set(guid, (taken.get(guid) ?? 0) + pieces)
  const sources = new Map<unknown, unknown>()
  for (const followUps of later) {
    const givenBack = takenBackIn(followUps)
    for (const bill of followUps.heads.filter(({ status }) => status !== '1')) {
      const kept = bill.execstatus === '3' ? takenFrom(followUps) : undefined
      for (const row of followUps.rowsOf('product', bill)) {
        const pieces = piecesOf(row) - (givenBack.get(row.recguid) ?? 0)
        const counted = kept ? Math.min(pieces, kept.get(row.recguid) ?? 0) : pieces
        take(row.sourceguid, counted)
        sources.set(row.recguid, row.sourceguid)
      }
    }
  }
  // What the goods of a task need is some of what those of its contract do.
  for (const [guid, pieces] of taken) {
    const [goods, part] = splitPackingGuid(guid) ?? []
    const sold = goods && sources.get(goods)
    if (sold) take(packingGuid(sold, part), pieces)
  }
  return taken
}

/** What reversals have taken back of the goods of other bills of the module: it is still to come then. */
function takenBackIn(records: ModuleRecords): Map<unknown, number> {
  const pieces = new Map<unknown, number>()
  const reversals = records.heads.filter(
    (bill) => isReversal(records.module, bill) && countsInStock(bill),
  )
  for (const row of reversals.flatMap((bill) => records.rowsOf('product', bill))) {
    pieces.set(row.sourceguid, (pieces.get(row.sourceguid) ?? 0) + piecesOf(row))
  }
  return pieces
}

/** Whether other bills can follow from one. Nobody approves notices: they wait until all of it is done, or closed by hand. */
export function isUnderWay(module: BillModule, bill: Row) {
  const { remaining } = module
  if (bill.status === '1' || isReversal(module, bill)) return false
  return remaining
    ? Number(bill[remaining.field]) > 0 && !Number(bill.isfinish)
    : bill.execstatus === '1'
}

/** Tells with each of a module's bills what later ones have left of its goods. */
export function remainingOf(
  records: ModuleRecords,
  { field }: NonNullable<BillModule['remaining']>,
  leftOf: (goods: Row[]) => Row[],
): (bill: Row) => Row {
  return (bill) => {
    // Nothing more comes in of what somebody has completed by hand. What was to go out is told all the same.
    const open = bill.isCompleted ? [] : leftOf(records.rowsOf('product', bill))
    return { ...bill, [field]: open.reduce((sum, row) => sum + quantityOf(row), 0) }
  }
}
