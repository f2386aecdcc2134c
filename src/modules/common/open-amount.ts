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

/** A new row begins with what its bill still lacks of an amount. `sumOf`: what it has already. */
export const proposeOpenAmount =
  (
    field: string,
    total: string,
    sumOf: (bill: Bill) => number | Promise<number>,
  ): NonNullable<EditRules['prepare']> =>
  async (row, { bill }) => {
    if (!row.isNew) return
    const expected = Number(bill.head?.data[total]) || 0
    const missing = addDecimals(expected, -(await sumOf(bill)))
    const amount = row.findFormField(field)
    if (amount && isOpen(amount, row) && missing > 0) amount.setFieldValue(missing)
  }
