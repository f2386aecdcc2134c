import { textOf, type JsonMap } from '@/core/json'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRule, RuleContext } from '@/bills/model/field-rule'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'

const readOnly = { readOnly: true }

/** The commission and the discount of a bill follow from their rates, unless somebody writes them by hand. */
export const commissionRules: EditRules = {
  fields: {
    productsum: readOnly,
    contractfeesum: readOnly,
    commamt: readOnly,
    discountamt: readOnly,
    contractamt: readOnly,
  },
  // What somebody has written by hand stays locked until the mode is chosen, also if it is the same.
  prepare(row) {
    const mode = row.findFormField('caldiscounttype')
    if (!mode) return
    mode.isIncomplete = true
    // An import can have brought it before the user comes here.
    if (mode.assigned) lockWorkedOut(row)
  },
  rules: {
    productsum: followWith((cost) => cost.changeAmount()),
    contractfeesum: followWith((cost) => cost.changeAmount()),
    calcommtype: followWith((cost) => cost.calculateAll()),
    caldiscounttype: followWith((cost, change) => cost.changeDiscountMode(change)),
    commrate: followWith((cost) => cost.changeCommissionRate()),
    discountrate: followWith((cost) => cost.changeDiscountRate()),
    commmoneyone: { ...followWith((cost) => cost.changeAmount()), isAgreedSum: () => true },
    commmoneytwo: { ...followWith((cost) => cost.changeAmount()), isAgreedSum: () => true },
    commamt: { ...followWith((cost) => cost.recalculate()), isAgreedSum: isByHand('commamt') },
    discountamt: {
      ...followWith((cost) => cost.recalculate()),
      isAgreedSum: isByHand('discountamt'),
    },
  },
}

function followWith(follow: (cost: Cost, change: FieldChange) => void): FieldRule {
  return {
    run(change, context) {
      const cost = new Cost(context)
      follow(cost, change)
      cost.leaveRestToUser()
    },
    isCalculation: true,
  }
}

/** In which modes the amounts follow from their rates. */
const modesWithRates = { commamt: ['0', '2'], discountamt: ['0', '1'] }
type Amount = keyof typeof modesWithRates

const isWorkedOutIn = (cost: JsonMap, name: Amount) =>
  modesWithRates[name].includes(textOf(cost.caldiscounttype))

function isByHand(name: Amount) {
  return (cost: JsonMap) => !isWorkedOutIn(cost, name)
}

function lockWorkedOut(row: RecordRowModel) {
  for (const name of ['commamt', 'discountamt'] as const) {
    const field = row.findFormField(name)
    if (field) field.is_readonly = isWorkedOutIn(row.data, name)
  }
}

class Cost {
  constructor(private readonly context: RuleContext) {}

  calculateAll() {
    const { commissionMode } = this
    if (commissionMode === '0') {
      this.calculateCommission()
      this.calculateDiscount({ after: 'commamt' })
    } else if (commissionMode === '1') {
      this.calculateDiscount()
      this.calculateCommission({ after: 'discountamt' })
    } else if (commissionMode === '2') {
      this.calculateCommission()
      this.calculateDiscount()
    }
  }

  changeDiscountMode({ isCarried }: FieldChange) {
    const isOfOthers = this.context.isImported && !isCarried
    lockWorkedOut(this.context.row)
    for (const name of ['commamt', 'discountamt'] as const) {
      if (isOfOthers && !this.isWorkedOut(name)) this.dropResult(name)
    }
    this.changeAmount()
  }

  changeCommissionRate() {
    // One that comes before the discount is the same whichever rate was typed first.
    const after = this.commissionMode === '0' ? undefined : 'discountamt'
    if (this.isCommissionWorkedOut) this.calculateCommission({ after })
    this.recalculate()
  }

  changeDiscountRate() {
    if (this.isDiscountWorkedOut) this.calculateDiscount()
    this.recalculate()
  }

  changeAmount() {
    if (this.isCommissionWorkedOut) this.calculateCommission()
    if (this.isDiscountWorkedOut) this.calculateDiscount()
    this.recalculate()
  }

  /** What is recorded by hand stays as it is, whatever happens to the sums. */
  leaveRestToUser() {
    const { row } = this.context
    if (!this.isCommissionWorkedOut) row.findFormField('commamt')?.keepResult()
    if (!this.isDiscountWorkedOut) row.findFormField('discountamt')?.keepResult()
  }

  /** What one of them leaves is what the other one is worked out from. */
  recalculate() {
    const { commissionMode } = this
    if (commissionMode === '0') {
      if (this.isDiscountWorkedOut) this.calculateDiscount({ after: 'commamt' })
    } else if (['1', '2'].includes(commissionMode) && this.isCommissionWorkedOut) {
      this.calculateCommission({ after: 'discountamt' })
    } else if (commissionMode === '2' && this.isDiscountWorkedOut) {
      this.calculateDiscount()
    }
  }

  private get commissionMode() {
    return this.textOf('calcommtype')
  }

  private get isCommissionWorkedOut() {
    return this.isWorkedOut('commamt')
  }

  private get isDiscountWorkedOut() {
    return this.isWorkedOut('discountamt')
  }

  private isWorkedOut(name: Amount) {
    return isWorkedOutIn(this.context.row.data, name)
  }

  private calculateCommission({ after }: { after?: string | undefined } = {}) {
    this.write('commamt', 'commrate', after)
  }

  private calculateDiscount({ after }: { after?: string } = {}) {
    this.write('discountamt', 'discountrate', after)
  }

  private write(name: Amount, rate: string, after?: string) {
    const { row, fill, isImported } = this.context
    // Only the user's own choice has amounts follow that are written by hand.
    if (isImported && !this.isWorkedOut(name)) return
    // Users who may not see them would set the amount to nothing.
    if (!row.findFormField('productsum') || !row.findFormField(rate)) return
    const gross = ['productsum', 'contractfeesum', 'commmoneyone', 'commmoneytwo']
      .map((part) => this.numberOf(part))
      .reduce((sum, part) => sum + part, 0)
    const base = gross - (after ? this.numberOf(after) : 0)
    fill({ [name]: (base * this.numberOf(rate)) / 100 })
  }

  /** What has followed from the rate of other goods is nobody's own amount. */
  private dropResult(name: Amount) {
    const { row, fill } = this.context
    const [amount, mode] = [name, 'caldiscounttype'].map((one) => row.findFormField(one))
    const isStored = !amount?.assigned && modesWithRates[name].includes(textOf(mode?.loadedValue))
    if (amount?.isWorkedOut || isStored) fill({ [name]: 0 })
  }

  /** The record also holds what the form of the user lacks. */
  private textOf(name: string) {
    return textOf(this.context.row.data[name])
  }

  private numberOf(name: string) {
    return Number(this.textOf(name)) || 0
  }
}
