import { addDecimals } from '@/core/decimals'
import type { Bill } from '@/bills/model/bill'
import type { EditRules } from '@/bills/rules/edit-rules'

/** What a field adds up to in all rows of a part. */
export const sumOfPart = ({ blocks }: Bill, part: string, field: string) =>
  blocks
    .filter(({ name }) => name === part)
    .flatMap((block) => block.recordsOf())
    .reduce((sum, record) => addDecimals(sum, Number(record[field]) || 0), 0)

/** A new row of a part begins with what its bill still lacks of an amount. */
export const proposeOpenAmount =
  (part: string, field: string, total: string): NonNullable<EditRules['prepare']> =>
  (row, { bill }) => {
    const amount = row.findFormField(field)
    const expected = Number(bill.head?.data[total]) || 0
    const missing = addDecimals(expected, -sumOfPart(bill, part, field))
    if (row.isNew && amount?.value === undefined && missing > 0) amount?.setFieldValue(missing)
  }
