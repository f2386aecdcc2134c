import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { ImportDetail } from '../import-scheme'
import type { BlockKind } from '../block-kind'
import { typedChoice } from '../field-setups'

/** Products of the library, and parts that products or other bills list, are named differently. */
function pictureOfPart(source: JsonMap, detail: ImportDetail): JsonMap {
  if (detail.import_detail_id === 5011801) return source
  if (detail.source_inter_face_id === 50059) {
    const { partsproductid, partsspecid, productspecguid, _imageid } = source
    return {
      productid: partsproductid,
      productspecid: partsspecid,
      recguid: productspecguid,
      _imageid,
    }
  }
  const { partproductid, partsspecid, partguid, partsimageid } = source
  return {
    productid: partproductid,
    productspecid: partsspecid,
    recguid: partguid,
    _imageid: partsimageid,
  }
}

/** The server knows a new row by its guid, also where the form has no field for that. */
const guidOfNew = (row: RecordRowModel): JsonMap =>
  row.isNew && !row.findFormField('recguid')
    ? { recguid: textOf(row.data.recguid) || newDatedGuid() }
    : {}

/** The goods put together as the customs want them. */
export const declarationSummary: BlockKind = {
  type: 'summary',
  path: 'common/declare-sum-data',
  masterKey: 'mainid',
  formulaKey: '{FrmBillDeclareProductInfo.FTtblProduct}',
  rows: {
    fields: { goodsunit: typedChoice, color: typedChoice },
    rules: {
      hscode: {
        fill: {
          hscode: 'hsno',
          billgoodsname: 'hsname',
          hsename: 'hsename',
          goodsunit: 'hsunit',
          addrate: 'addrate',
          backrate: 'backrate',
        },
      },
    },
  },
  savedWith: (row) => ({
    product_rec_guid:
      row.isNew && Array.isArray(row.data.product_rec_guid) ? row.data.product_rec_guid : [],
    ...guidOfNew(row),
  }),
}

type CustomForms = Readonly<Record<string, BlockKind>>

const files: CustomForms = {
  attachment: { type: 'files' },
  image: { type: 'pictures' },
  image_type: { type: 'pictures' },
}

/** What companies add to a bill, by the names of the kinds. */
export const billForms: CustomForms = {
  ...files,
  declare_sum: declarationSummary,
  bank_info: {
    type: 'rows',
    path: 'common/bank-info-data',
    masterKey: 'mainid',
    formulaKey: '{FrmBankInfo.fttblBank}',
    savedWith: guidOfNew,
    rows: {
      presets: {
        accountname: { valueIfEmpty: ({ owner }) => owner?.findFormField('custname')?.value },
      },
    },
  },
}

/** The same for its goods. */
export const rowForms: CustomForms = {
  ...files,
  product_parts: {
    type: 'rows',
    path: 'common/product-parts-data',
    guidField: 'partguid',
    masterKey: 'mainid',
    goods: {
      pictures: 50118,
      unit: 'partsunit',
      quantity: 'partsnum',
      hidesProducts: true,
      importedPicture: pictureOfPart,
    },
    detailRoute: '/Spec/view',
    formulaKey: '{frmProductPartsEx.FTTblParts}',
    rows: { presets: { partguid: { valueIfEmpty: newDatedGuid } } },
    link: { field: 'recguid', parentField: 'recguid' },
  },
}

/** A table that a company has added: rows, or one card. */
export function customTableBlock({ show_mode, customize_table }: JsonMap): BlockKind {
  return {
    type: Number(show_mode) === 1 ? 'rows' : 'card',
    path: 'customize/data',
    keyField: 'propertyid',
    masterKey: '_mainid',
    formulaKey: `{.${textOf(customize_table)}}`,
    detailRoute: '/Spec/view',
    link: { field: '_guid', parentField: 'recguid' },
    query: ({ bill, entry }) => ({
      module_id: bill.model.module.module_id,
      track_id: bill.model.module.track_id ?? 0,
      bill_id: bill.id,
      id: Number(entry.id),
    }),
  }
}
