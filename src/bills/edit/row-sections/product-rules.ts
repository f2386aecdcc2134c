import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { DictionaryItem } from '@/dict/dictionary'
import type { FieldChange, RecordRowModel } from '@/forms/record-row/record-row-model'
import { installUnitConversion } from '@/forms/record-row/unit-conversion'
import type { BlockKind } from '../../model/block-kind'
import type { EditRules } from '../../model/edit-rules'
import { typedChoice } from '../trade-rules'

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
  rules: { goodscode: { run: followProduct }, specno: { run: followProduct } },
}

/** How the rows of a part are edited: goods also follow the product that is chosen for them. */
export function rulesOfRows({
  productImageKind,
  quantityFields = { unit: 'goodsunit', quantity: 'goodsnum' },
  rows = {},
}: BlockKind): EditRules {
  if (!productImageKind) return rows
  return {
    ...rows,
    fields: { ...productRules.fields, ...rows.fields },
    presets: { ...productRules.presets, ...rows.presets },
    rules: { ...productRules.rules, ...rows.rules },
    prepare(row, block) {
      installUnitConversion(row, quantityFields)
      return rows.prepare?.(row, block)
    },
  }
}

/** What a row of goods takes over from the product under the same names. */
const descriptions = [
  'goodscname',
  'goodsename',
  'goodsspec',
  'color',
  'goodsunit',
  'packagenum',
  'costprice',
]

const filledRows = new WeakSet<RecordRowModel>()

function followProduct({ field, item }: FieldChange) {
  const { row } = field
  if (!filledRows.has(row)) row.saveAfter(fillFromProduct(row, item).catch(debugLog))
}

/** Without an entry the goods are none of the company's products. */
async function fillFromProduct(row: RecordRowModel, item: DictionaryItem | undefined) {
  const { productid, productspecid, recguid, specno, code, ...entry } = item?.extra ?? {}
  setValues(row, {
    productid: productid ?? 0,
    specid: productspecid ?? 0,
    specguid: recguid ?? newDatedGuid(),
    sourceguid: recguid ?? '',
    ...(item?.extra && { specno }),
    ...(code !== undefined && { goodscode: code }),
  })
  if (!Number(productid)) return
  const query = { product_id: Number(productid), type_kind: -1, is_edit: false }
  const product = await currentSession().getPostData('product/get', { data: query })
  // The user may have chosen another one meanwhile.
  if (!isJsonMap(product) || textOf(row.data.productid) !== textOf(productid)) return
  row.data.__product_image_url = product.__product_image_url
  const known = descriptions.map((name) => [name, entry[name] ?? product[name]] as const)
  setValues(row, Object.fromEntries(known.filter(([, value]) => value !== undefined)))
}

/** None of these values is a choice of the user that others would follow. */
function setValues(row: RecordRowModel, values: JsonMap) {
  filledRows.add(row)
  for (const [name, value] of Object.entries(values)) {
    row.findFormField(name)?.setFormFieldValue(value)
  }
  filledRows.delete(row)
}
