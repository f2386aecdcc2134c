// Sums that were agreed for goods, such as a discount: those of several records add up, and each of them goes with its goods.
import { addDecimals, formatNumberText, sumDecimals } from '@/core/decimals'
import type { FormField } from '@/forms/record/form-field'
import type { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'

/** Something that has come beside goods, and that the user has not changed. */
export interface Leftover {
  /** Missing where he doesn't see it. */
  text: string | undefined
  takeOut(): void
}

interface SummedUp {
  /** What has come with the goods of which record. */
  shares: ReadonlyMap<string, number>
  /** What they have led to. Another value in the field is the user's own. */
  sum: number
}

export class AgreedSums {
  /** By part and field, which stay the same in a newer version of the bill. */
  private readonly known = new Map<string, SummedUp>()

  /**
   * Answers the sum with what a record brings. Goods can have gone without theirs, and come in again: what the user has
   * typed meanwhile counts for them, too.
   */
  add(block: BillBlock, field: FormField, record: string, amount: number) {
    const former = Number(field.value) || 0
    const shares = this.known.get(keyOf(block, field))?.shares ?? new Map<string, number>()
    if (shares.has(record)) return former
    const sum = addDecimals(former, amount)
    this.known.set(keyOf(block, field), { sum, shares: new Map([...shares, [record, amount]]) })
    return sum
  }

  /** A record brings a sum that takes the place of the former one. */
  replace(block: BillBlock, field: FormField, record: string, sum: number) {
    this.known.set(keyOf(block, field), { sum, shares: new Map([[record, sum]]) })
  }

  /** What has come with the goods of some records. */
  findLeftovers({ blocks }: Bill, records: readonly string[]): Leftover[] {
    return blocks
      .filter(({ isCard }) => isCard)
      .flatMap((block) =>
        [...block.table.rows.values()].flatMap(({ fields }) =>
          fields.flatMap((field) => this.findShare(block, field, records)),
        ),
      )
  }

  private findShare(block: BillBlock, field: FormField, records: readonly string[]): Leftover[] {
    const known = this.known.get(keyOf(block, field))
    if (!known || known.sum !== field.value) return []
    const { sum, shares } = known
    const amount = sumDecimals(records.map((record) => shares.get(record) ?? 0))
    if (!amount) return []
    const isShown = block.isShownInEdit && field.is_visible
    return [
      {
        text: isShown ? `${field.label} ${formatNumberText(amount)}` : undefined,
        takeOut: () => {
          const rest = addDecimals(sum, -amount)
          const others = [...shares].filter(([record]) => !records.includes(record))
          field.setFormFieldValue(rest)
          this.known.set(keyOf(block, field), { sum: rest, shares: new Map(others) })
        },
      },
    ]
  }
}

const keyOf = ({ name }: BillBlock, { definition }: FormField) => `${name} ${definition.dataKey}`
