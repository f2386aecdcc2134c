import { textOf, type JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import { readSystemOption } from '@/dict/system-options'
import type { TextRewriter } from '@/forms/display/shown-field'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { commissionRules } from '../common-blocks/commission'
import { packingTotalRules } from '../common-blocks/packing-totals'
import { shippingPartyRules } from '../common-blocks/shipping-parties'
import type { DetailRows } from '../edit/row-sections/detail-rows'
import type { BillTag } from '../list/status-tags'
import type { BillBlock } from './bill'
import type { EditRules } from './edit-rules'

/** What a part of a record is, and where it comes from. The server says which parts there are, in which order. */
export interface BlockKind {
  /**
   * `rows`: a list of records; `card`: one record; `cost`: one with what the bill costs and brings in; `comments`: what
   * people wrote; `files` and `pictures`: attachments; `product_pictures`: one picture of each type; `group`: several
   * parts in one; `layout`: only names a form.
   */
  readonly look:
    | 'rows'
    | 'card'
    | 'cost'
    | 'comments'
    | 'files'
    | 'pictures'
    | 'product_pictures'
    | 'group'
    | 'layout'
  /** What it is called where the server does not say so: a translation key. */
  readonly caption?: string
  /** The server path of its records; one that begins with "/" lies below that of the module. */
  readonly path?: string
  /** Gets them page by page, where they are not the bill's own. */
  readonly loadPage?: (block: BillBlock, page: number, parent?: JsonMap) => Promise<JsonMap[]>
  /** What a request for them says; otherwise whose they are. */
  readonly query?: (block: BillBlock, parent?: JsonMap) => JsonMap
  /** The field of its records that keeps the id of the record they belong to. */
  readonly masterKey?: string
  /** The route that a tap on one of its records opens; empty: none. */
  readonly detailRoute?: string
  /** Its rows are products: by what the server knows their pictures. */
  readonly productImageKind?: number
  /** Where its rows say how many there are of the product, and in which unit; otherwise as in all bills. */
  readonly quantityFields?: { unit: string; quantity: string }
  /**
   * Its rows follow the product that is chosen for them: the import that fills them, and the field that keeps the
   * specification. Where rows have pictures, these are the number of the pictures and "specid".
   */
  readonly productChoice?: { importKind: number; specification: string }
  /** Its rows are products, but nobody looks them up from there. */
  readonly hidesProducts?: boolean
  /** The pictures are those of the row's product, to which a bill can only add some of its own. */
  readonly isOfGoods?: boolean
  /** How formulas name it, such as "{ContractCostInfo.FTblYSB}". */
  readonly formulaKey?: string
  /** Its rows are worked out from the goods of the bill, and none is added by hand. */
  readonly isSummary?: boolean
  /**
   * What a new row is: each entry of a dictionary whose key begins so is offered, and `field` keeps its key from then on.
   */
  readonly additions?: { dictionary: string; keyStart: string; field: string }
  /** How its rows are edited. */
  readonly rows?: EditRules
  /** Their list while the bill is edited. */
  readonly editedRows?: typeof DetailRows
  /** Words about where a row stands. */
  readonly tagsOf?: (row: JsonMap) => readonly BillTag[]
  /** Fields that the part doesn't show. */
  readonly hiddenFields?: readonly string[]
  /** What the numbers of a field stand for, from 0 on: translation keys, or texts for everybody. */
  readonly choices?: Readonly<Record<string, readonly string[]>>
  /** Changes what is shown of its values, to hide a part of them for example. */
  readonly rewrite?: (...value: [...Parameters<TextRewriter>, BillBlock]) => string | undefined
  /** Whether the company plans its costs, so that the part has a budget, too. */
  readonly hasBudget?: () => Promise<boolean>
  /** Takes it out of the record itself, where the server doesn't tell of the part. Such parts come last. */
  readonly takeFromRecord?: (block: BillBlock) => Promise<void>
  /** What a save says of it, where that is no list of rows. `parent`: only what belongs to this row of the part above. */
  readonly buildPayload?: (block: BillBlock, parent?: RecordRowModel) => JsonMap
  /** What a save says of one of its records beside the fields. */
  readonly savedWith?: (row: RecordRowModel, block: BillBlock) => JsonMap
  /** What belongs to each of its records. */
  readonly blocks?: Readonly<Record<string, BlockKind>>
  /** How its records tell to which record of the part above they belong: two fields that hold the same. */
  readonly link?: { field: string; parentField: string }
}

/** The goods of a bill. */
export function productBlock(
  kind: Pick<BlockKind, 'masterKey' | 'productImageKind' | 'hidesProducts' | 'formulaKey' | 'rows'>,
): BlockKind {
  return { look: 'rows', path: '/product', detailRoute: '/Spec/view', ...kind }
}

/** The pictures of a row of goods. */
export const goodsPictures: BlockKind = {
  look: 'product_pictures',
  path: 'product/module-image',
  isOfGoods: true,
  query: (_block, { productid, specid, specguid, _imageid } = {}) => ({
    product_id: Number(productid ?? 0),
    spec_id: Number(specid ?? 0),
    spec_guid: textOf(specguid),
    image_id: Number(_imageid ?? 0),
  }),
}

/** The files of a record. */
export const fileBlocks = {
  attachment: { look: 'files' },
  image_info: { look: 'pictures' },
} satisfies Record<string, BlockKind>

const BUDGET_OPTION = 41

const costChoices = {
  claimfeetype: ['public.other_deductions', 'public.claim_deduction'],
  caldiscounttype: [
    'public.both_count',
    'public.manual_record_commission',
    'public.discount_manual',
    'public.both_recorded_hand',
  ],
  calcommtype: [
    'public.commission_before_discount',
    'public.commission_after_discount',
    'public.according_contract',
  ],
}

/** What a bill costs. The keys are those by which formulas name its two tables. */
export function costBlocks(costKey: string, feeKey: string) {
  return {
    cost: {
      look: 'cost',
      path: 'common/cost',
      masterKey: 'contractid',
      formulaKey: costKey,
      choices: costChoices,
      rows: commissionRules,
      hasBudget: async () => (await readSystemOption(BUDGET_OPTION)) === 1,
    },
    fee: {
      look: 'rows',
      path: 'common/fee',
      masterKey: 'mainid',
      formulaKey: feeKey,
      // 0: entered here, and not taken from another bill.
      rewrite: (text, name) => (name === 'srctype' && text === '0' ? '' : text),
      additions: { dictionary: 'DictPaymentType', keyStart: '3', field: 'chargetype' },
    },
    income: { look: 'layout' },
  } satisfies Record<string, BlockKind>
}

export const headInfoBlock: BlockKind = {
  look: 'card',
  path: 'common/head-info-data',
  rows: shippingPartyRules,
  rewrite: (text, fieldName, data) => (textOf(data[fieldName]) === '0' ? '' : text),
  choices: {
    tidanheadpeoplekind: [
      '',
      'TO ORDER',
      'TO ORDER OF SHIPPER',
      'TO ORDER OF OPENBANK',
      'TO ORDER OF APPLICANT',
      'TO OPENBANK',
      'TO APPLICANT',
      'OTHER',
    ],
    tidannotifierkind: [
      '',
      'OPENBANK',
      'OPENBANK AND APPLICANT',
      'APPLICANT',
      'APPLICANT  AND OPENBANK',
      'B/L CONSIGNEE',
      'OTHER',
      'SAME AS CONSIGNEE',
    ],
    productaddrcertmankind: ['', 'APPLICANT', 'B/L NOTIFY PARTY', 'OTHER'],
  },
}

/** How the freight of a shipment is paid, which stands in the field. */
export const freightBlock = (path: string, field: string): BlockKind => ({
  look: 'card',
  path,
  rows: { fields: { [field]: { options: ['Freight Collect', 'Freight Prepaid'] } } },
})

export const billSumBlock: BlockKind = {
  look: 'card',
  path: 'common/bill-sum-data',
  formulaKey: '{FrmBill_InfoSum.FTTable1}',
  hiddenFields: ['moduleid', 'billid'],
  rows: packingTotalRules,
}

/** What companies add to a form, by the names of the kinds. */
export const customFormBlocks: Readonly<Record<string, BlockKind>> = {
  attachment: { look: 'files' },
  image: { look: 'pictures' },
  image_type: { look: 'pictures' },
  declare_sum: {
    look: 'rows',
    path: 'common/declare-sum-data',
    masterKey: 'mainid',
    formulaKey: '{FrmBillDeclareProductInfo.FTtblProduct}',
    isSummary: true,
    savedWith: ({ isNew, data }) => ({
      product_rec_guid: isNew && Array.isArray(data.product_rec_guid) ? data.product_rec_guid : [],
    }),
  },
  bank_info: {
    look: 'rows',
    path: 'common/bank-info-data',
    masterKey: 'mainid',
    formulaKey: '{FrmBankInfo.fttblBank}',
    rows: {
      presets: {
        accountname: { valueIfEmpty: ({ owner }) => owner?.findFormField('custname')?.value },
      },
    },
  },
  cust_spec: {
    look: 'rows',
    caption: 'product.specifications_customer',
    path: 'product/spec-cust',
    query: ({ bill }) => ({ product_id: bill.id }),
    masterKey: 'productid',
    detailRoute: '/Spec/view',
    formulaKey: '{frmSpecCust.ftblCustInfo}',
    rows: {
      rules: { custname: { fill: { custid: 'id', custno: 'code', shortname: 'shortname' } } },
    },
    link: { field: 'masterguid', parentField: 'recguid' },
  },
  product_parts: {
    look: 'rows',
    path: 'common/product-parts-data',
    masterKey: 'mainid',
    productImageKind: 50118,
    detailRoute: '/Spec/view',
    formulaKey: '{frmProductPartsEx.FTTblParts}',
    quantityFields: { unit: 'partsunit', quantity: 'partsnum' },
    rows: { presets: { partguid: { valueIfEmpty: newDatedGuid } } },
    link: { field: 'recguid', parentField: 'recguid' },
  },
}

/** A table that a company has added: rows, or one card. */
export function customTableBlock({ show_mode, customize_table }: JsonMap): BlockKind {
  return {
    look: Number(show_mode) === 1 ? 'rows' : 'card',
    path: 'customize/data',
    formulaKey: `{.${textOf(customize_table)}}`,
    detailRoute: '/Spec/view',
    link: { field: '_guid', parentField: 'recguid' },
    query: ({ bill, entry }) => ({
      module_id: bill.model.module.module_id,
      track_id: 0,
      bill_id: bill.id,
      id: Number(entry.id),
    }),
  }
}
