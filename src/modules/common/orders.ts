import { textOf } from '@/core/json'
import type { FieldRule, FieldRules } from '@/bills/model/field-rule'
import type { FormField } from '@/forms/record/form-field'
import { joinNumbers } from './joined-numbers'

/** What the fields said before they changed. */
const known = new WeakMap<FormField, string>()

const joinImported: FieldRule = {
  joins: true,
  run({ field }, { bill, isImported }) {
    const text = textOf(field.value)
    const former = known.get(field) ?? textOf(field.loadedValue)
    // The goods come after what the bill says of itself.
    const isAdded = isImported && !!bill.goods?.table.rows.size
    const numbers = new Set([former, text].flatMap((one) => one.split(',')))
    const joined = isAdded ? joinNumbers(numbers, ',', field.definition.length) : text
    known.set(field, joined)
    if (joined !== text) field.setFormFieldValue(joined)
  },
}

/** Bills name all purchases and production orders that their goods come from. The goods need not say it themselves. */
export const orderRules: FieldRules = { stockno: joinImported, produceno: joinImported }
