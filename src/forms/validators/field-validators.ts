import { formatNumberText } from '@/core/decimals'
import { validateInteger } from '@/ui/form-items/form-items'
import { checkDecimalScale, checkNumberText, validateRequired } from '.'
import { decimalsOf, type FieldDefinition } from '../fields/definition'
import { parseNumberText } from '../fields/numbers'

/** Answers what is wrong with the text of an input, if anything is. */
export type FieldValidator = (text: string) => string | undefined

interface CheckedField {
  definition: FieldDefinition
  required: boolean
}

/** The checks that follow from a field's definition, in the order of their messages. */
export function standardValidators({ definition, required }: CheckedField): FieldValidator[] {
  const { fieldType, editorType, controlType, precision, dict_name } = definition
  const isSelect = editorType === 'etSelectKey' || editorType === 'etSelectValue'
  const presence = required ? [validateRequired] : []
  switch (fieldType) {
    case 'ftString':
    case 'ftText':
    case 'ftMemo':
    case 'ftDateTime':
      return presence
    case 'ftInt':
      if (isSelect) return []
      return dict_name ? presence : [checkIntegerText, ...presence]
    case 'ftFloat': {
      const decimals = decimalsOf(controlType) ?? precision
      const scale = (text: string) => checkDecimalScale(text, decimals)
      return [checkNumberText, ...presence, ...(decimals >= 1 && decimals <= 6 ? [scale] : [])]
    }
    default:
      return []
  }
}

/** Separators between the thousands do no harm here. */
function checkIntegerText(text: string) {
  const value = parseNumberText(text)
  return validateInteger(value === undefined ? text : formatNumberText(value))
}
