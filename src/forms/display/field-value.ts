import { formatFixedDecimals, formatNumberText } from '@/core/decimals'
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { formatFieldDateValue, toSavedFlag } from '../fields/convert'
import type { FieldDefinition } from '../fields/definition'
import { readStoredNumber } from '../fields/numbers'

/** What decides how a value shows. */
export type ValueKind = Pick<
  FieldDefinition,
  'dict_name' | 'fieldType' | 'editorType' | 'precision'
>

/** What a page, a row of a list or a card shows of a record's value. A field without a definition shows it as it is. */
export function formatFieldValueForDisplay(field: ValueKind | undefined, value: unknown) {
  const text = textOf(value).trim()
  if (!field) return text
  if (field.dict_name && text) {
    // Dictionaries know flags by "0" and "1".
    const keys = typeof value === 'boolean' ? `${Number(value)}` : text
    return dictionaryCache().getCachedDictionary(field.dict_name)?.captionsOf(keys) ?? text
  }
  switch (field.fieldType) {
    case 'ftBool':
      return translateKey(toSavedFlag(text) === '0' ? 'common.false' : 'common.true')
    case 'ftFloat': {
      const number = typeof value === 'number' ? value : readStoredNumber(text)
      if (number === undefined) return ''
      // Where nobody has said how many decimals there are, all of them count.
      return field.precision
        ? formatFixedDecimals(number, field.precision)
        : formatNumberText(number)
    }
    case 'ftDateTime':
      return formatFieldDateValue(field, value)
    case 'ftImage':
      return ''
    default:
      return text
  }
}
