import { textOf } from '@/core/json'
import type { FieldRule } from '@/bills/model/field-rule'

/** As many whole numbers as a text of that length holds, which 0 doesn't limit: nobody could save a longer one. */
export function joinNumbers(numbers: Iterable<string>, separator: string, length = 0) {
  let joined = ''
  for (const number of numbers) {
    const longer = [joined, number].filter(Boolean).join(separator)
    if (!length || longer.length <= length) joined = longer
  }
  return joined
}

/** The bill that an import takes the numbers of several contracts from can have more room for them. */
export const importedNumbers: FieldRule = {
  run({ field }, { isImported }) {
    const text = textOf(field.value)
    const fitting = joinNumbers(text.split(','), ',', field.definition.length)
    if (isImported && fitting && fitting !== text) field.setFormFieldValue(fitting)
  },
}
