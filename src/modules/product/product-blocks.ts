/*
 * Defines what is shown below a product: its specifications, with suppliers, parts and pictures
 * nested under them, and the product's own pictures. The blocks are plain descriptions; the shared
 * bill code reads their paths, keys and queries. Nested supply and parts rows are asked for by
 * product and then tied to their specification by a shared field, so one query covers all
 * specifications.
 */
import type { JsonMap } from '@/core/json'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import { buildStatusTags } from '@/bills/model/standing'
import { isSecretPrice, isSecretPurchasePrice } from './prices'
import { partRows, specificationRows, supplyRows } from './product-head'
import { specificationApproval } from './product-review'
import { whySpecificationsStay } from './specification-rows'

/**
 * Asks by the product's id, not by that of a specification: the link below then sorts the rows to
 * their parents.
 */
const ofProduct = ({ bill }: BillBlock) => ({ product_id: bill.id })
/** What belongs to a specification is kept below the product. */
const ofSpecification = { field: 'recguid', parentField: 'recguid' }

/** Where the company approves each specification, its row tells how far it is. */
function approvalTags(row: JsonMap, { bill: { model } }: BillBlock) {
  // The tags are built from approvestatus, while a specification keeps its state in
  // specapprovestatus. A copy gets the value under the expected name, so the row itself stays
  // unchanged.
  const record = { ...row, approvestatus: row.specapprovestatus }
  // Under any other approver the rows get no tags at all.
  return model.approver === 'service' ? buildStatusTags(model.module, record) : []
}

/**
 * One path serves both kinds of pictures, and is_third tells them apart: 0 for the product, 1 for
 * specifications.
 */
const pictures = (of: 'product' | 'specification'): BlockKind => ({
  type: 'product_pictures',
  path: 'product/image',
  query: ({ bill }) => ({ product_id: bill.id, is_third: of === 'product' ? 0 : 1 }),
})

/** What customers call a specification. */
const customerNames: BlockKind = {
  type: 'rows',
  caption: 'product.specifications_customer',
  path: 'product/spec-cust',
  // Asks for the names of all the product's specifications at once; the link from masterguid to
  // recguid finds the one that each belongs to.
  query: ({ bill }) => ({ product_id: bill.id }),
  masterKey: 'productid',
  isFixed: true,
  detailRoute: '/Spec/view',
  formulaKey: '{frmSpecCust.ftblCustInfo}',
  rows: {
    rules: {
      custname: {
        fill: { custname: 'name', custid: 'id', custno: 'code', shortname: 'shortname' },
      },
    },
  },
  link: { field: 'masterguid', parentField: 'recguid' },
}

/**
 * A copied specification starts as neither default nor approved, whatever the original was, since
 * copiedWith sets both fields to 0. Purchase prices under supply have a stricter test of secrecy
 * than those of the specification: there, any field whose name ends in "price" needs the right to
 * see costs.
 */
export const productBlocks: Readonly<Record<string, BlockKind>> = {
  spec: {
    type: 'rows',
    path: 'product/spec',
    keyField: 'productspecid',
    catalog_id: 5005809,
    masterKey: 'productid',
    showsGoods: true,
    detailRoute: '/Spec/view',
    // Servers differ in the name.
    query: ({ bill }) => ({ spec_id: bill.id, product_id: bill.id }),
    formulaKey: '{frmProductSpec.FTWriteProduct}',
    rows: specificationRows,
    copiedWith: { isdefault: '0', specapprovestatus: '0' },
    whyKept: whySpecificationsStay,
    tagsOf: approvalTags,
    approvalActions: specificationApproval,
    isSecret: isSecretPrice,
    additionalForms: { cust_spec: customerNames },
    blocks: {
      supply: {
        type: 'rows',
        path: 'product/supply',
        keyField: 'productsupplyid',
        formulaKey: '{frmProductSupply.ftblSupply}',
        rows: supplyRows,
        masterKey: 'productid',
        detailRoute: '/Spec/view',
        query: ofProduct,
        link: ofSpecification,
        isSecret: isSecretPurchasePrice,
      },
      parts: {
        type: 'rows',
        path: 'product/parts',
        formulaKey: '{frmProductParts.FTTblParts}',
        rows: partRows,
        goods: {
          choice: { importKind: 50111, specification: 'partsspecid' },
          unit: '',
          hidesProducts: true,
        },
        masterKey: 'productid',
        detailRoute: '/Spec/view',
        query: ofProduct,
        link: ofSpecification,
      },
      image_spec: pictures('specification'),
    },
  },
  image_info: pictures('product'),
}
