import { partOf, quantityOf } from '../data/modules/goods.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** Works out what later bills have left of goods, which stay out when there are none any more. */
export function leftBy(later: ModuleRecords[]): (goods: Row[]) => Row[] {
  const taken = new Map<unknown, number>()
  for (const followUps of later) {
    for (const bill of followUps.all.filter(({ status }) => status !== '1')) {
      for (const row of followUps.rowsOf('product', bill)) {
        taken.set(row.sourceguid, (taken.get(row.sourceguid) ?? 0) + quantityOf(row))
      }
    }
  }
  return (goods) =>
    goods.flatMap((row) => {
      const known = taken.get(row.recguid)
      if (!known) return [row]
      const left = quantityOf(row) - known
      return left > 0 ? [{ ...row, ...partOf(row, left) }] : []
    })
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
