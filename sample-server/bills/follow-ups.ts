import type { BillModule, Row } from '../data/modules/module.ts'
import type { ModuleRecords } from './records.ts'

/** Works out what later bills have left of the goods of a module's bills. */
export function remainingOf(
  records: ModuleRecords,
  { field }: NonNullable<BillModule['remaining']>,
  later: ModuleRecords[],
): (bill: Row) => Row {
  const taken = new Map<unknown, number>()
  for (const followUps of later) {
    for (const bill of followUps.all.filter(({ status }) => status !== '1')) {
      for (const row of followUps.rowsOf('product', bill)) {
        taken.set(row.sourceguid, (taken.get(row.sourceguid) ?? 0) + quantityOf(row))
      }
    }
  }
  return (bill) => {
    const left = records
      .rowsOf('product', bill)
      .map((row) => Math.max(0, quantityOf(row) - (taken.get(row.recguid) ?? 0)))
    // Nothing more comes of what somebody has completed by hand.
    const open = bill.isfinish === 1 ? [] : left
    return { ...bill, [field]: open.reduce((sum, quantity) => sum + quantity, 0) }
  }
}

const quantityOf = ({ goodsnum, num }: Row) => Number(goodsnum ?? num ?? 0)
