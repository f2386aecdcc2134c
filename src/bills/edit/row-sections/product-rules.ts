/*
 * Gives rows that follow a product a common set of field rules and presets, and lays the rules of
 * their module over it; where both name a field, the module's entry replaces the common one whole.
 * Other rows get just what the module says.
 */
import { installUnitConversion } from '@/forms/record-row/unit-conversion'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { BlockKind } from '../../model/block-kind'
import type { EditRules } from '../../model/edit-rules'
import { typedChoice } from '../trade-rules'
import { productChoiceOf } from './product-choice'

const productRules: EditRules = {
  fields: {
    goodscode: { definition: { dict_name: 'DictInputProduct', editorType: 'etDictInput' } },
    specno: {
      definition: {
        dict_name: 'DictInputSpec',
        editorType: 'etDictInput',
        parent_field_name: 'productid',
      },
    },
    goodsunit: typedChoice,
    color: typedChoice,
  },
  presets: { specguid: { valueIfEmpty: newDatedGuid } },
}

/** How the rows of a part are edited: what all goods have in common comes to what their module says. */
export function rulesOfRows(kind: BlockKind): EditRules {
  const { quantityFields = { unit: 'goodsunit', quantity: 'goodsnum' }, rows = {} } = kind
  if (!productChoiceOf(kind)) return rows
  return {
    ...rows,
    fields: { ...productRules.fields, ...rows.fields },
    presets: { ...productRules.presets, ...rows.presets },
    // This takes the place of the module's own `prepare`, which is therefore called from here,
    // once the unit conversion is installed.
    prepare(row, block) {
      if (kind.productImageKind) installUnitConversion(row, quantityFields)
      return rows.prepare?.(row, block)
    },
  }
}
