import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { reasonOf } from '@/core/text'
import type { FieldValue } from '@/forms/fields/types'
import { asConsequence } from '@/forms/record/causes'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { loadCurrencyRates, lookupExchangeRate } from '@/formulas/exchange-rates'
import { showFailure } from '@/ui/overlay'
import type { FieldRules, FieldSources } from '../model/field-rule'
import type { ImportWriting } from './import-writing'

interface RateOptions {
  /** The record can do without those that are not to be had. */
  mayLack?: boolean | undefined
  /** Nobody knows whether they are to be had. */
  isUnknown?: boolean
}

/** Gives a record the exchange rates of its currencies. */
export class RateFiller {
  constructor(
    private readonly row: RecordRowModel,
    private readonly rules: FieldRules,
    private readonly imported: ImportWriting,
    /** Whether what is on its way comes too late. */
    private readonly isReleased: () => boolean,
  ) {
    row.addRowHook('beforeSave', async () => {
      await this.fillMissing()
      return true
    })
  }

  /** Fills the rates that belong to the currencies of a new record. */
  async fillFirst(options?: RateOptions) {
    for (const [name, { rates }] of Object.entries(this.rules)) {
      const currency = rates && this.row.findFormField(name)
      if (currency) await this.fill(rates, currency, options)
    }
  }

  async fill(currencies: FieldSources, currency: FormField, options?: RateOptions) {
    const key = textOf(currency.value)
    if (!key) return
    const { fields } = this.imported
    const rates = Object.entries(currencies).flatMap(([name, target]) => {
      const field = this.row.findFormField(name)
      return field ? { field, target, before: field.value } : []
    })
    // Whatever lacks its rate says so.
    const failure: unknown = await loadCurrencyRates().catch((error) => error)
    if (this.isReleased() || textOf(currency.value) !== key) return
    // Without an answer nobody knows whether they are to be had.
    const isLost = failure instanceof RequestError && failure.mayHaveArrived
    const filling = { mayLack: !isLost && options?.mayLack, isUnknown: !!failure }
    for (const { field, target, before } of rates) {
      // The user can have typed one meanwhile. What a new row begins with is none, and nor is 0.
      const isTyped = field.assigned && field.value !== before
      if (field.value && (isTyped || fields?.has(field))) continue
      // Some bills have the same rate twice, and the one that they come from has it once.
      const imported = rates.find(
        (other) => other.target === target && other.field.value && fields?.has(other.field),
      )
      const findRate = () => imported?.field.value ?? lookupExchangeRate(key, target)
      asConsequence(currency, () => fillRate(field, findRate, filling))
    }
  }

  /** They may have come by now. */
  private async fillMissing() {
    for (const [name, { rates = {} }] of Object.entries(this.rules)) {
      const currency = this.row.findFormField(name)
      const missing = Object.entries(rates).filter(([filled]) => {
        const field = this.row.findFormField(filled)
        return field?.emptyReason && field.value === undefined
      })
      if (currency && missing.length) {
        await this.fill(Object.fromEntries(missing), currency)
      }
    }
  }
}

/** The rate of the former currency would be worse than none. */
function fillRate(
  field: FormField,
  findRate: () => FieldValue,
  { mayLack, isUnknown }: RateOptions,
) {
  field.emptyReason = ''
  try {
    field.setFormFieldValue(findRate())
  } catch (error) {
    if (mayLack) return debugLog(error)
    // A company that needs none of a currency sets none.
    if (isUnknown || field.required) field.emptyReason = reasonOf(error)
    field.setFormFieldValue(undefined)
    if (field.is_visible) showFailure(error)
  }
}
