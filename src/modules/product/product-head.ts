import { isTrue, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { debugLog } from '@/core/log'
import { onceFor } from '@/core/once'
import { newDatedGuid } from '@/core/text/dated-guid'
import { translateKey } from '@/core/translations'
import { customsCodeChoice } from '../common/trade-rules'
import type { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { EditRules } from '@/bills/model/edit-rules'
import type { ProductType } from '@/dict/product-types/product-type'
import { getProductTypeOfProduct } from '@/dict/product-types/product-type-tree'
import { readSystemOption } from '@/dict/system-options'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { typedChoice, type FieldSetup, type FieldSetups } from '@/bills/model/field-setups'
import { showWarningToast } from '@/ui/overlay'
import { loadSchemeFilter } from './product-schemes'
import { isDefault, keepDefaultSpecification, makeOnlyDefault } from './specification-rows'

const NUMBERS_BY_TYPE_OPTION = 50107
/** The numbers of a product type are kept apart from those of the modules. */
const TYPE_NUMBERS = 9999

const customsCode = customsCodeChoice({
  code: 'hscode',
  name: 'hsname',
  englishName: 'hsename',
  unit: 'hsunit',
  tax: 'addrate',
  drawback: 'backrate',
})

/** Where products are filed, by their records. */
const folders = new WeakMap<RecordRowModel, Promise<ProductType | undefined>>()

const folderOf = (product: RecordRowModel, storedId = product.recordId) =>
  onceFor(folders, product, () => getProductTypeOfProduct(storedId))

/** Which fields a product has, also where nobody can tell its folder. */
export async function schemeOf(product: RecordRowModel, storedId?: number) {
  const folder = await folderOf(product, storedId).catch(() => undefined)
  return folder?.schemeId || Number(product.data.schemeid)
}

/** A new product begins in a folder, with the fields and the numbers that this one has. */
export function fileNewProduct(product: RecordRowModel, folder: ProductType) {
  folders.set(product, Promise.resolve(folder))
  // What the page has filled in by itself is nothing that the user could lose.
  product.applyFormData({ ...product.received, typeid: folder.productTypeId })
}

/** Some companies number the products of each folder apart. */
export async function numbersOfProduct(_product: JsonMap, { head, copiedFrom }: Bill) {
  const isNumberedByType = (await readSystemOption(NUMBERS_BY_TYPE_OPTION)) === 1
  const folder = isNumberedByType && head ? await folderOf(head, copiedFrom) : undefined
  return folder?.autoNumPowerId ? { module_id: TYPE_NUMBERS, rule: folder.autoNumPowerId } : {}
}

/** Whatever a new one was made from: nobody has approved it yet, and it is in use. */
const beginning: FieldSetups = {
  status: { value: '0' },
  approvestatus: { value: '0' },
  specapprovestatus: { value: '0' },
  productactive: { value: '0' },
}

export const productHead: EditRules = {
  presets: beginning,
  rules: customsCode,
  follow: (_row, { bill }) => keepDefaultSpecification(bill),
  async prepare(row, { bill }) {
    // A copy lies beside the original.
    await showFieldsOfScheme(row, await schemeOf(row, bill.copiedFrom))
  },
}

const typedUnit: FieldSetup = { ...typedChoice, fallbackDictionary: 'DictNumUnt' }

export const specificationRows: EditRules = {
  fields: {
    supplyername: { definition: { dict_name: 'DictCustFast' } },
    isdefault: { definition: { fieldType: 'ftBool' } },
    hscode: { definition: { dict_name: 'DictHScode' } },
    goodsunit: typedUnit,
    hsunit: typedUnit,
    color: typedChoice,
  },
  presets: beginning,
  rules: {
    ...customsCode,
    isdefault: { run: ({ row }, { block }) => keepOneDefault(row, block) },
  },
  numbers: {
    specno: { module_id: moduleIds.product, rule: 2 },
    barcode: { module_id: moduleIds.product, rule: 1 },
  },
  async prepare(row, { block }) {
    // Several can come in at once.
    const isFirst = row.isNew && !otherSpecifications(row, block).some(isDefault)
    if (isFirst) row.findFormField('isdefault')?.setFieldValue(true)
    await showFieldsOfScheme(row, row.owner && (await schemeOf(row.owner)))
  },
}

export const supplyRows: EditRules = {
  fields: {
    stockdate: { definition: { editorType: 'etDate' } },
    supplyername: {
      definition: {
        dict_name: 'DictCustFast',
        parent_field_name: 'supplyerid',
        control_string: '3',
      },
    },
  },
  presets: { supplyguid: { valueIfEmpty: newDatedGuid } },
}

export const partRows: EditRules = {
  fields: {
    // The product that its rows name is the one that they are part of.
    specno: { definition: { dict_name: 'DictInputSpec', editorType: 'etDictInput' } },
  },
  imported: {
    // One of each, unless the user says otherwise.
    5011101(_source, _runImport, part) {
      for (const name of ['productratio', 'partsratio']) {
        const ratio = part.findFormField(name)
        if (!Number(ratio?.value)) ratio?.setFormFieldValue(1)
      }
    },
  },
}

async function showFieldsOfScheme(row: RecordRowModel, schemeId?: number) {
  // Without it the product can be edited all the same.
  const isOfScheme = await loadSchemeFilter(schemeId).catch(debugLog)
  if (!isOfScheme) return
  for (const field of row.fields) {
    // Those that the company's layout leaves out stay so: nobody could fill them in.
    if (field.definition.is_custom && !isOfScheme(field.definition)) field.is_visible = false
  }
}

const otherSpecifications = (row: RecordRowModel, block: BillBlock | undefined) =>
  [...(block?.table.rows.values() ?? [])].filter((other) => other !== row)

/** One specification is the default: it stops being that when another one takes its place, and not before. */
function keepOneDefault(row: RecordRowModel, block: BillBlock | undefined) {
  const others = otherSpecifications(row, block)
  if (isDefault(row)) return makeOnlyDefault(row, others)
  if (others.some(isDefault)) return
  const field = row.findFormField('isdefault')
  // The server has to hear of one that has only just taken that place.
  if (isTrue(field?.loadedValue)) field?.setFieldValue('1')
  else field?.setFormFieldValue('1')
  if (!others.length) showWarningToast(`${translateKey('product.cannot_cancel_specification')}!`)
}
