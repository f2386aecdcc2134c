import type { JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import type { FormField } from '@/forms/record/form-field'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import { showWarningToast } from '@/ui/overlay'
import { unitFieldOf, type BlockKind, type Goods } from '../model/block-kind'
import type { EditRules } from '../model/edit-rules'
import type { FieldRule, RuleContext } from '../model/field-rule'
import { typedChoice, type FieldSetups } from '../model/field-setups'
import { holdChoice } from './field-rules'
import { followUnit, rememberFormerGoods, rememberGoods, settlePrice } from './goods-prices'
import { installUnitConversion } from './unit-conversion'

/** How rows of goods follow a product; undefined where they don't. */
export function choiceOf({ choice, pictures }: Goods = {}) {
  return choice ?? (pictures ? { importKind: pictures, specification: 'specid' } : undefined)
}

/** What a module lets follow from the choice of a product comes after what all goods have in common. */
const chooseProduct = (own: FieldRule = {}): FieldRule => ({
  ...own,
  async run(change, context) {
    await followProduct(change, context)
    if (!context.signal.aborted) await own.run?.(change, context)
  },
})

/** A row of goods follows the product that the user chooses for it. Without one the goods are none of the company's. */
async function followProduct({ field, item }: FieldChange, context: RuleContext) {
  const { row, block, isImported } = context
  const choice = choiceOf(block?.kind.goods)
  if (!block || !choice || isImported) return
  const product = item?.extra
  if (!product) return dropProduct(field, context, choice.specification)
  const { productid = row.data.productid, productspecid = 0 } = product
  const keys: JsonMap = { [choice.specification]: productspecid }
  // Below a product this field names that one.
  if (block.kind.masterKey !== 'productid') {
    keys.productid = field.dict_name === 'DictInputSpec' ? productid : item.key
  }
  const chosen = { field, product, keys, importKind: choice.importKind }
  await settlePrice(context, keys.productid, (sameGoods) =>
    takeProduct({ ...chosen, sameGoods }, context),
  )
}

interface ChosenProduct {
  /** Where it was chosen. */
  field: FormField
  product: JsonMap
  /** Those by which the goods name it. */
  keys: JsonMap
  importKind: number
  /** What the goods were like before, if they were of this product. */
  sameGoods: JsonMap | undefined
}

async function takeProduct(
  { field, product, keys, importKind, sameGoods }: ChosenProduct,
  { row, block, bill, fill, signal, imports }: RuleContext,
) {
  const { recguid, specno } = product
  const { specguid, goodsunit } = row.data
  const stdunit = sameGoods?.stdunit
  const isOwnUnit = goodsunit !== stdunit || row.findFormField('goodsunit')?.isChangedByUser
  // Goods that have come from another bill still do, also after a look at others.
  const [origin, source] = ['specguid', 'sourceguid'].map((name) => row.findFormField(name))
  const isFormer = !!recguid && recguid === origin?.loadedValue
  const guids = {
    specguid: recguid ?? newDatedGuid(),
    sourceguid: isFormer ? source?.loadedValue : (recguid ?? ''),
  }
  // That of the product before says nothing, whatever is chosen until the data of this one come.
  fill({ ...keys, ...guids, specno, stdunit })
  // The same goods still have the one of their own.
  if (row.data.specguid !== specguid) forgetPicture(row)
  // There is no more to be had of it than its keys.
  if (!recguid) return
  // What is ordered in cartons is so in another size, too.
  const keepsUnit = !!sameGoods && !!goodsunit && isOwnUnit
  const before = keepsUnit ? { ...row.data, goodsunit: undefined, unitrate: undefined } : undefined
  const missing = await imports
    .importProduct({ bill, block }, row, { importKind, source: product, signal, before })
    .catch((error: unknown) => {
      if (!signal.aborted) holdChoice(error, field)
      throw error
    })
  // Dictionaries can still name what somebody has thrown away.
  if (missing && !signal.aborted) showWarningToast(translateKey('common.import_missing', missing))
}

/** Goods that are no product stay the same under any number, and so do the pictures that the server knows by the guid. */
function dropProduct(field: FormField, { row, block, fill }: RuleContext, specification: string) {
  const keys = ['productid', specification].filter((name) => name !== block?.kind.masterKey)
  if (!keys.some((name) => Number(row.data[name]))) return
  rememberGoods(row)
  fill({
    ...Object.fromEntries(keys.map((name) => [name, 0])),
    specguid: newDatedGuid(),
    sourceguid: '',
    ...(field.definition.dataKey !== 'specno' && { specno: undefined }),
  })
  forgetPicture(row)
}

/** It was that of other goods. The import of a product brings another one. */
function forgetPicture({ data }: RecordRowModel) {
  Object.assign(data, { __product_image_url: '', _imageid: undefined })
}

const fieldsOfGoods: FieldSetups = {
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

/** A module that only locks or opens a field says nothing of its dictionary. */
function joinFields(common: FieldSetups, own: FieldSetups = {}): FieldSetups {
  const joined = Object.entries(own).map(([name, setup]) => [name, { ...common[name], ...setup }])
  return { ...common, ...Object.fromEntries(joined) }
}

function withProductChoice({ fields, rules = {} }: EditRules): EditRules {
  const { goodscode, specno, ...others } = rules
  return {
    fields: joinFields(fieldsOfGoods, fields),
    rules: { goodscode: chooseProduct(goodscode), specno: chooseProduct(specno), ...others },
  }
}

function joinRules(kind: BlockKind): EditRules {
  const { goods, rows = {} } = kind
  if (!goods) return rows
  const { unit = 'goodsunit', quantity = 'goodsnum' } = goods
  const price: FieldRule = { run: followUnit }
  const joined = choiceOf(goods) ? withProductChoice(rows) : rows
  return {
    ...rows,
    ...joined,
    rules: { [unitFieldOf(kind)]: price, unitrate: price, ...joined.rules },
    follow(row, place) {
      rememberFormerGoods(row)
      if (unit && quantity) installUnitConversion(row, { unit, quantity })
      rows.follow?.(row, place)
    },
  }
}
