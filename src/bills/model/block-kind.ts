import { textOf, type JsonMap } from '@/core/json'
import type { TextRewriter } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { EditedBill } from '../edit/edited-bill'
import type { ImportDetail } from '../import/definitions'
import type { EditRules } from '../rules/edit-rules'
import type { Bill, BillBlock } from './bill'
import type { BillTag } from './standing'

/** What rows of goods have in common. */
export interface Goods {
  /**
   * Where they say how many there are, in which unit, and how much of the main unit that is; empty: they don't convert.
   * Otherwise as in most bills.
   */
  readonly quantity?: string
  readonly unit?: string
  /** By what the server knows their pictures, and the import that fills a row from a chosen product; missing: none. */
  readonly pictures?: number
  /** That import, where it has another number than the pictures, and the field that keeps the specification. */
  readonly choice?: { importKind: number; specification: string }
  /** Nobody looks the products up from there. */
  readonly hidesProducts?: boolean
  /** What an imported row shows a picture of, where its own fields don't say so. */
  readonly importedPicture?: (source: JsonMap, detail: ImportDetail) => JsonMap
}

/** What can be done with a row of a part while the bill is edited. */
export interface RowChanger {
  /** Changes a field of the row as if the user had opened it. */
  changeField(row: JsonMap, name: string, value: unknown): Promise<void>
  /** Takes out a row that the server has already dealt with: the next save doesn't tell of it. */
  forgetRow(row: JsonMap): void
}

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
  /** What it is called, whatever the server says: a translation key. */
  readonly caption?: string
  /** The server doesn't tell of it: it is always there. */
  readonly isImplied?: boolean
  /** What stands there is such a part, whatever the server calls it. */
  readonly isOfAnyName?: boolean
  /** The fields of its records, where the server describes no form of them. */
  readonly fields?: readonly FieldDefinition[]
  /** The server path of its records; one that begins with "/" lies below that of the module. */
  readonly path?: string
  /** Gets them page by page, where they are not the bill's own. */
  readonly loadPage?: (block: BillBlock, page: number, parent?: JsonMap) => Promise<JsonMap[]>
  /** What a request for them says; otherwise whose they are. */
  readonly query?: (block: BillBlock, parent?: JsonMap) => JsonMap
  /** Which of the records that the server sends are those of the bill, where it sends those of others, too. */
  readonly isOwn?: (record: JsonMap, bill: Bill) => boolean
  /** The field with the key of its records, in lower case, where the server names none; otherwise "id". */
  readonly keyField?: string
  /** By what its imports are known, whatever the server says of it. */
  readonly catalog_id?: number
  /** A company can add it, but it comes first of all that it adds, and a save has it among the server's own parts. */
  readonly isFixed?: boolean
  /** The field of its records that keeps the id of the bill. The server fills it; a delete names it. */
  readonly masterKey?: string
  /** The route that a tap on one of its records opens; empty: none. */
  readonly detailRoute?: string
  /** What a tap on one of its records does otherwise. */
  readonly openRecord?: (record: JsonMap) => unknown
  /** Its rows are goods. */
  readonly goods?: Goods
  /** The pictures are those of the row's product, to which a bill can only add some of its own. */
  readonly isOfGoods?: boolean
  /** How formulas name it, such as "{ContractCostInfo.FTblYSB}". */
  readonly formulaKey?: string
  /** Where it stands on the page that shows a record, whatever the server's order; from 0 on. */
  readonly placeInView?: number
  /** It tells what has become of the bill since it was made: a copy begins without that. */
  readonly isHistory?: boolean
  /** It has no place where the bill is edited. */
  readonly isOnlyToView?: boolean
  /** Its rows come from other bills, and none is added by hand: it has imports of its own, or only its bill has some. */
  readonly filledBy?: 'imports' | 'bill'
  /** Whether it is only shown, or none of its rows comes or goes, as its bill stands now. */
  readonly isLocked?: (bill: Bill) => boolean
  readonly keepsRows?: (bill: Bill) => boolean
  /** Whether its stored rows only go all at once, as its bill stands now. */
  readonly keepsSingleRows?: (bill: Bill) => boolean
  /** The right to add and to delete single rows, where that isn't the one to change the bill. */
  readonly rowsRight?: number
  /** Its rows are worked out from the goods of the bill, and none is added by hand. */
  readonly isSummary?: boolean
  /**
   * What a new row is: each entry of a dictionary whose key begins so is offered, and `field` keeps its key from then on.
   * `caption`: the field that keeps what the entry is called.
   */
  readonly additions?: { dictionary: string; keyStart: string; field: string; caption?: string }
  /** How codes are scanned into it, where that isn't by importing one product after the other. */
  readonly scans?: (edited: EditedBill, block: BillBlock) => readonly ActionMenuEntry[]
  /** How its rows are edited. */
  readonly rows?: EditRules
  /** What can be done with a row besides, where it is edited. */
  readonly rowActions?: (
    row: JsonMap,
    changer: RowChanger,
    block: BillBlock,
  ) => readonly SwipeAction[]
  /** What moves a row on in an approval of its own, also where the bill is only looked at. */
  readonly approvalActions?: (row: JsonMap, block: BillBlock) => readonly SwipeAction[]
  /** What a copy of a row has otherwise. */
  readonly copiedWith?: JsonMap
  /** Why none can be added below a row of the part above right now; undefined: they can. */
  readonly whyNoneAdded?: (owner: RecordRowModel | undefined) => string | undefined
  /** What follows for a row of the part above when the user has changed, added or taken out what belongs to it. */
  readonly afterChange?: (block: BillBlock, owner: RecordRowModel) => void
  /** Why some of its rows can't be taken out; undefined: they can. */
  readonly whyKept?: (rows: readonly JsonMap[], block: BillBlock) => string | undefined
  /** Words about where a row stands. */
  readonly tagsOf?: (row: JsonMap, block: BillBlock) => readonly BillTag[]
  /** Fields that the part doesn't show. */
  readonly hiddenFields?: readonly string[]
  /** What the numbers of a field stand for, from 0 on: translation keys, or texts for everybody. */
  readonly choices?: Readonly<Record<string, readonly string[]>>
  /** Whether a value of its records is kept from the signed-in user. The name is in lower case. */
  readonly isSecret?: (fieldName: string, bill: Bill) => boolean
  /** Changes what is shown of its values, to leave out what says nothing for example. */
  readonly rewrite?: (...value: [...Parameters<TextRewriter>, BillBlock]) => string | undefined
  /** Whether the company plans its costs, so that the part has a budget, too. */
  readonly hasBudget?: (block: BillBlock) => Promise<boolean>
  /** Takes it out of the bill's own record, among whose fields it shows where nobody edits it. */
  readonly takeFromRecord?: (block: BillBlock) => Promise<void>
  /** What a save says of it, where that is no list of rows. `parent`: only what belongs to this row of the part above. */
  readonly buildPayload?: (block: BillBlock, parent?: RecordRowModel) => JsonMap
  /** What a save says of one of its records beside the fields. */
  readonly savedWith?: (row: RecordRowModel, block: BillBlock) => JsonMap
  /** What belongs to each of its records. */
  readonly blocks?: Readonly<Record<string, BlockKind>>
  /** What companies can add to its records, besides what they can add to all goods. */
  readonly additionalForms?: Readonly<Record<string, BlockKind>>
  /**
   * How its records tell to which record of the part above they belong: two fields that hold the same. Without it they
   * belong to the bill, as `masterKey` says.
   */
  readonly link?: { field: string; parentField: string }
}

/** A part shows if its form says nothing of that, or exactly 1. */
export const isVisible = (flag: unknown) => textOf(flag ?? '1') === '1'

/** The pictures of a row of goods. */
export const goodsPictures: BlockKind = {
  look: 'product_pictures',
  path: 'product/module-image',
  isOfGoods: true,
  query: (_block, { productid, specid, specguid, _imageid } = {}) => ({
    product_id: Number(productid ?? 0),
    spec_id: Number(specid ?? 0),
    spec_guid: String(specguid ?? ''),
    image_id: Number(_imageid ?? 0),
  }),
}

/** The files of a record. */
export const attachment: BlockKind = { look: 'files' }
export const image_info: BlockKind = { look: 'pictures' }
