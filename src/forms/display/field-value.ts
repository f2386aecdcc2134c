import { formatFixedDecimals } from '@/core/decimals'
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { formatFieldDateValue } from '../fields/convert'
import type { FieldDefinition } from '../fields/definition'
import { parseNumberText } from '../fields/numbers'
import type { FormSetField } from '../layouts/form-layout'

/** What a page, a row of a list or a card shows of a record's value. A field without a definition shows it as it is. */
export function formatFieldValueForDisplay(field: FieldDefinition | undefined, value: unknown) {
  const text = textOf(value).trim()
  if (!field) return text
  if (field.dict_name && text) {
    return joinDictionaryCaptions(field.dict_name, text, {
      multiValue: field.editorType === 'etDictMulti',
    })
  }
  switch (field.fieldType) {
    case 'ftBool':
      return formatFlag(text)
    case 'ftFloat': {
      const number = typeof value === 'number' ? value : parseNumberText(text)
      return number === undefined ? '' : formatFixedDecimals(number, field.precision)
    }
    case 'ftDateTime':
      return formatFieldDateValue(field, value)
    case 'ftImage':
      return ''
    default:
      return text
  }
}

/** The same for lists that know no more of a field than its place in the layout. */
export function formatLayoutFieldValue({ dict_name, field_type }: FormSetField, value: unknown) {
  const text = textOf(value).trim()
  if (dict_name && text) return joinDictionaryCaptions(dict_name, text)
  switch (field_type) {
    case 'bit':
      return formatFlag(text)
    case 'datetime':
      return formatFieldDateValue({ editorType: 'etDate' }, value)
    case 'image':
      return ''
    default:
      return text
  }
}

function formatFlag(text: string) {
  return translateKey(['', '0', 'false'].includes(text) ? 'common.false' : 'common.true')
}

/** A dictionary that is not held here leaves the text as it is. */
function joinDictionaryCaptions(dictionaryName: string, keys: string, { multiValue = false } = {}) {
  const dictionary = dictionaryCache().getCachedDictionary(dictionaryName)
  if (!dictionary?.savesKeys || dictionary.usesSystemNumbers) return keys
  const parts = multiValue ? dictionary.splitEntries(keys) : [keys]
  const captions = parts.map(
    (part) =>
      dictionary.getDictionaryValueByKey(part) ??
      // Of some fields the server sends the caption itself.
      (dictionary.getDictionaryKeyByValue(part) === undefined ? undefined : part),
  )
  return captions.filter((caption) => caption !== undefined).join(';')
}
