import { formatNumberText } from '@/core/decimals'
import {
  validateDecimalScale,
  validateInteger32,
  validateNumber,
  validateRequired,
} from '../validators'
import { decimalsOf } from './definition'
import type { FormField } from './form-field'
import { parseNumberText } from './numbers'

/** Answers what is wrong with the text of an input, if anything is. */
export type FieldValidator = (text: string) => string | undefined

/** The checks that follow from a field's definition, in the order of their messages. */
export function standardValidators({
  definition,
  required: isRequired,
}: FormField): FieldValidator[] {
  const { fieldType, editorType, controlType, precision } = definition
  const isSelect = editorType === 'etSelectKey' || editorType === 'etSelectValue'
  const required = isRequired ? [validateRequired] : []
  switch (fieldType) {
    case 'ftString':
    case 'ftText':
    case 'ftMemo':
    case 'ftDateTime':
      return required
    case 'ftInt':
      if (isSelect) return []
      return definition.dict_name ? required : [validateInteger, ...required]
    case 'ftFloat': {
      const decimals = decimalsOf(controlType) ?? precision
      const scale = (text: string) => validateDecimalScale(text, decimals)
      return [validateNumber, ...required, ...(decimals >= 1 && decimals <= 6 ? [scale] : [])]
    }
    default:
      return []
  }
}

/** Separators between the thousands do no harm here. */
function validateInteger(text: string) {
  const value = parseNumberText(text)
  return validateInteger32(value === undefined ? text : formatNumberText(value))
}
