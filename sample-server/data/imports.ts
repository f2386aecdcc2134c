// What can be put into bills from other records, and which of their fields go where.
import type { Text } from '../texts.ts'
import { customer } from './modules/customer.ts'
import type { BillModule } from './modules/module.ts'
import { product } from './modules/product.ts'
import { quotation } from './modules/quotation.ts'
import { goodsFields } from './modules/trade-bills.ts'

/** Fills one table of a bill from one table of another module. */
export interface ImportDetail {
  id: number
  caption: Text
  module: BillModule
  /** The table below the records that the rows come from; without one they are the records themselves. */
  table?: string
  /** The field of the source rows by which they are asked for, and the one that names the record above them. */
  idField: string
  masterField?: string
  /** The catalogue of the table that is filled. */
  target: number
  /** By the fields that are filled: the field of the source row, or a mark such as "[NewGuid]". */
  fields: Record<string, string>
  /** Filled fields that no two rows may have in common. */
  unique?: string[]
  below?: ImportDetail[]
}

/** How the user finds the records. */
export interface ImportSelection {
  /** 0: rows of one record, 1: whole records. */
  mode: 0 | 1
  queryKind: number
  columns: string[]
  rowColumns: string[]
}

export interface ImportScheme {
  kind: number
  /** 0: records found by its selection, 1: products, 3: the customer or contact chosen in the bill. */
  type: 0 | 1 | 3
  selection?: ImportSelection
  detail: ImportDetail
}

const sameFields = (...names: string[]) => Object.fromEntries(names.map((name) => [name, name]))

/** A line of goods takes over all but what makes it the line that it is. */
const sameGoods = {
  ...sameFields(
    ...goodsFields('')
      .map(({ name }) => name.toLowerCase())
      .filter((name) => name && !['id', 'sortid', 'recguid'].includes(name)),
  ),
  recguid: '[NewGuid]',
}

const fromProduct = {
  ...sameFields('productid', 'goodscode', 'specno', 'goodscname', 'goodsename', 'goodsspec'),
  ...sameFields('color', 'goodsunit', 'costprice', 'packagenum'),
  specid: 'productspecid',
  specguid: 'recguid',
  recguid: '[NewGuid]',
}

const customs = {
  cdhsno: 'hscode',
  cdhsname: 'hsname',
  cdhsename: 'hsename',
  cdhsunit: 'hsunit',
  addtaxrate: 'addrate',
  drawbackrate: 'backrate',
}

const quotations: Omit<ImportSelection, 'mode'> = {
  queryKind: 160001,
  columns: ['quotedno', 'custname', 'fctotalmoney', 'quoteddate'],
  rowColumns: ['goodscode', 'goodscname', 'goodsnum', 'price'],
}

const productsInto = (
  kind: number,
  caption: Text,
  target: number,
  fields: Record<string, string>,
): ImportScheme => ({
  kind,
  type: 1,
  detail: {
    id: kind * 100 + 1,
    caption,
    module: product,
    table: 'spec',
    idField: 'ProductSpecID',
    target,
    fields,
  },
})

/** Products, a customer and a contact go into quotations and contracts alike. */
function schemesOf(
  moduleId: number,
  { goods, terms, contact }: Record<'goods' | 'terms' | 'contact', Record<string, string>>,
): ImportScheme[] {
  const scheme = (number: number, detail: Omit<ImportDetail, 'id'>): ImportScheme => {
    const kind = moduleId * 100 + number
    return { kind, type: 3, detail: { ...detail, id: kind * 100 + 1 } }
  }
  const head = { module: customer, idField: 'ID', target: moduleId }
  return [
    productsInto(moduleId * 100 + 3, { zh: '产品', en: 'Products' }, moduleId * 100 + 2, goods),
    scheme(6, { ...head, caption: { zh: '客户', en: 'Customer' }, fields: terms }),
    scheme(11, {
      ...head,
      caption: { zh: '联系人', en: 'Contact' },
      table: 'contact',
      fields: contact,
    }),
  ]
}

export const importSchemes: ImportScheme[] = [
  ...schemesOf(1600, {
    goods: fromProduct,
    terms: sameFields('moneykindid', 'pricetermid'),
    contact: { telno: 'linktel' },
  }),
  ...schemesOf(1700, {
    goods: { ...fromProduct, ...customs },
    terms: sameFields('moneykindid', 'pricetermid'),
    contact: sameFields('linkemail'),
  }),
  productsInto(40005, { zh: '产品', en: 'Products' }, 40002, fromProduct),
  productsInto(50111, { zh: '配件', en: 'Parts' }, 5011101, {
    ...sameFields('goodscode', 'specno'),
    partsname: 'goodscname',
    partsunit: 'goodsunit',
    partsspecid: 'productspecid',
    specguid: 'recguid',
    sourceguid: 'recguid',
  }),
  {
    kind: 170002,
    type: 0,
    selection: { ...quotations, mode: 0 },
    detail: {
      id: 17000201,
      caption: { zh: '从报价单导入', en: 'From a quotation' },
      module: quotation,
      idField: 'ID',
      target: 1700,
      fields: {
        ...sameFields('custname', '_custname', 'custid', 'linker', '_linker'),
        ...sameFields('moneykindid', 'exchangerate', 'pricetermid', 'remark'),
        paymodel: 'paymode',
      },
      below: [
        {
          id: 17000202,
          caption: { zh: '产品明细', en: 'Goods' },
          module: quotation,
          table: 'product',
          idField: 'ID',
          masterField: 'QuotedID',
          target: 170002,
          fields: sameGoods,
        },
        {
          id: 17000203,
          caption: { zh: '费用', en: 'Fees' },
          module: quotation,
          table: 'fee',
          idField: 'ID',
          masterField: 'MainID',
          target: 170051,
          fields: sameFields('chargetype', 'moneykind', 'amount', 'remark'),
        },
        {
          id: 17000204,
          caption: { zh: '附件', en: 'Attachments' },
          module: quotation,
          table: 'files 1600',
          idField: 'ID',
          masterField: 'BillID',
          target: 1700,
          fields: {},
        },
      ],
    },
  },
  {
    kind: 170004,
    type: 0,
    selection: { ...quotations, mode: 1 },
    detail: {
      id: 17000401,
      caption: { zh: '从报价单导入', en: 'From a quotation' },
      module: quotation,
      table: 'product',
      idField: 'QuotedID',
      target: 170002,
      fields: sameGoods,
      unique: ['goodscode', 'specno'],
    },
  },
]

/** By which the app finds the import that a menu entry of one module starts in another. */
export const importEvents = [
  { kind: 170002, moduleId: 1700, sourceModuleId: 1600, caption: '生成销售合同' },
]

const withBelow = (detail: ImportDetail): ImportDetail[] => [
  detail,
  ...(detail.below ?? []).flatMap(withBelow),
]

export const importDetails = importSchemes.flatMap(({ detail }) => withBelow(detail))

export const importCaptions = importDetails.map(({ caption }) => caption)
