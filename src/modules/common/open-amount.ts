import { addDecimals } from '@/core/decimals'
import type { JsonMap } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import type { EditRules } from '@/bills/model/edit-rules'
import { isOpen } from '@/bills/model/field-setups'

export const recordsOfPart = ({ blocks }: Bill, part: string) =>
  blocks.filter(({ name }) => name === part).flatMap((block) => block.recordsOf())

export const sumUp = (records: readonly JsonMap[], amountOf: (record: JsonMap) => number) =>
  records.reduce((sum, record) => addDecimals(sum, amountOf(record)), 0)

/** What a field adds up to in all rows of a part. */
export const sumOfPart = (bill: Bill, part: string, field: string) =>
  sumUp(recordsOfPart(bill, part), (record) => Number(record[field]) || 0)

type SumOf = (bill: Bill) => number | Promise<number>

/** What a bill still lacks of an amount. `sumOf`: what it has already. */
export async function findOpenAmount(bill: Bill, total: string, sumOf: SumOf) {
  const expected = Number(bill.head?.data[total]) || 0
  return addDecimals(expected, -(await sumOf(bill)))
}

/** A new row begins with what its bill still lacks of an amount. */
export const proposeOpenAmount =
  (field: string, total: string, sumOf: SumOf): NonNullable<EditRules['prepare']> =>
  async (row, { bill }) => {
    if (!row.isNew) return
    const missing = await findOpenAmount(bill, total, sumOf)
    const amount = row.findFormField(field)
    if (amount && isOpen(amount, row) && missing > 0) amount.setFieldValue(missing)
  }
