import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import { installUnitConversion } from '@/forms/record/unit-conversion'
import { showWarningToast } from '@/ui/overlay'
import type { BlockKind, Goods } from '../model/block-kind'
import type { EditRules } from './edit-rules'
import type { FieldRule } from './field-rules'
import { typedChoice } from './field-setups'

/** How rows of goods follow a product; undefined where they don't. */
function choiceOf({ choice, pictures }: Goods = {}) {
  return choice ?? (pictures ? { importKind: pictures, specification: 'specid' } : undefined)
}

/** A row of goods follows the product that the user chooses for it. Without one the goods are none of the company's. */
const chooseProduct: FieldRule = {
  async run({ item }, { row, block, bill, fill, isImported, signal, imports }) {
    const choice = choiceOf(block?.kind.goods)
    if (!block || !choice || isImported) return
    const product = item?.extra
    const { productid = 0, productspecid = 0, recguid, specno } = product ?? {}
    const keys: Record<string, unknown> = {
      productid,
      [choice.specification]: productspecid,
      specguid: recguid ?? newDatedGuid(),
      sourceguid: recguid ?? '',
      ...(product && { specno }),
    }
    // Below a product this field names that one.
    if (block.kind.masterKey) delete keys[block.kind.masterKey]
    fill(keys)
    if (!product) return
    const { importKind } = choice
    const request = { importKind, source: product, signal }
    const missing = await imports.importProduct({ bill, block }, row, request)
    // Dictionaries can still name what somebody has thrown away.
    if (missing && !signal.aborted) showWarningToast(translateKey('common.import_missing', missing))
  },
}

const goodsRules: EditRules = {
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
  rules: { goodscode: chooseProduct, specno: chooseProduct },
}

const rulesOfKinds = new WeakMap<BlockKind, EditRules>()

/** How the rows of a part are edited: what all goods have in common comes to what their module says. */
export function rulesOfRows(kind: BlockKind): EditRules {
  const known = rulesOfKinds.get(kind)
  if (known) return known
  const rules = joinRules(kind)
  rulesOfKinds.set(kind, rules)
  return rules
}

function joinRules({ goods, rows = {} }: BlockKind): EditRules {
  if (!choiceOf(goods)) return rows
  const { unit = 'goodsunit', quantity = 'goodsnum' } = goods ?? {}
  return {
    ...rows,
    fields: { ...goodsRules.fields, ...rows.fields },
    rules: { ...goodsRules.rules, ...rows.rules },
    prepare(row, place) {
      if (unit && quantity) installUnitConversion(row, { unit, quantity })
      return rows.prepare?.(row, place)
    },
  }
}
