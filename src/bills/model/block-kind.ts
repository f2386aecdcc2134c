/** What a part of a record is, and where it comes from. The server says which parts there are, in which order. */
export interface BlockKind {
  /** `rows`: a list of records; `card`: one record; `files` and `pictures`: attachments; `layout`: only names a form. */
  readonly look: 'rows' | 'card' | 'files' | 'pictures' | 'layout'
  /** The server path of its records. */
  readonly path?: string
  /** The field of its records that keeps the id of the record they belong to. */
  readonly masterKey?: string
  /** The route that a tap on one of its records opens; empty: none. */
  readonly detailRoute?: string
  /** Its rows are products: by what the server knows their pictures. */
  readonly productImageKind?: number
  /** How formulas name it, such as "{ContractCostInfo.FTblYSB}". */
  readonly formulaKey?: string
  /** Fields that the part doesn't show. */
  readonly hiddenFields?: readonly string[]
}

/** The goods of a bill. */
export function productBlock(
  kind: Pick<BlockKind, 'path' | 'masterKey' | 'productImageKind' | 'formulaKey'>,
): BlockKind {
  return { look: 'rows', detailRoute: '/Spec/view', ...kind }
}

/** Parts that look alike wherever they are. */
export const commonBlocks = {
  attachment: { look: 'files' },
  image_info: { look: 'pictures' },
  head_info: { look: 'card', path: 'common/head-info-data', detailRoute: '/Spec/view' },
  bill_sum: {
    look: 'card',
    path: 'common/bill-sum-data',
    detailRoute: '/Spec/view',
    hiddenFields: ['moduleid', 'billid'],
  },
  cost: { look: 'card', path: 'common/cost', masterKey: 'contractid' },
  fee: { look: 'rows', path: 'common/fee', masterKey: 'mainid' },
  income: { look: 'layout' },
} satisfies Record<string, BlockKind>
