import { formatNumberText } from '@/core/decimals'
import { validateInteger } from '@/ui/form-items/form-items'
import { checkDecimalScale, checkNumberText, validateRequired } from '../validators'
import { decimalsOf } from './definition'
import type { FormField } from './form-field'
import { parseNumberText } from './numbers'

/** Answers what is wrong with the text of an input, if anything is. */
export type FieldValidator = (text: string) => string | undefined

/** The checks that follow from a field's definition, in the order of their messages. */
export function standardValidators(field: FormField): FieldValidator[] {
  const { fieldType, editorType, controlType, precision, dict_name } = field.definition
  const isSelect = editorType === 'etSelectKey' || editorType === 'etSelectValue'
  const required = field.required ? [validateRequired] : []
  switch (fieldType) {
    case 'ftString':
    case 'ftText':
    case 'ftMemo':
    case 'ftDateTime':
      return required
    case 'ftInt':
      if (isSelect) return []
      return dict_name ? required : [checkIntegerText, ...required]
    case 'ftFloat': {
      const decimals = decimalsOf(controlType) ?? precision
      const scale = (text: string) => checkDecimalScale(text, decimals)
      return [checkNumberText, ...required, ...(decimals >= 1 && decimals <= 6 ? [scale] : [])]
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
