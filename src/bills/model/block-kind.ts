import { isTrue, type JsonMap } from '@/core/json'
import type { TextRewriter } from '@/forms/display/shown-field'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { Bill } from './bill'
import type { BillBlock } from './bill-block'
import type { BlockTypeName } from './block-type'
import type { EditRules } from './edit-rules'
import type { RuleImports } from './field-rule'
import type { ImportDetail, ImportSource } from './import-scheme'
import type { BillTag } from './standing'

/** What rows of goods have in common. */
export interface Goods {
  /** The fields with their quantity and its unit, if not "goodsnum" and "goodsunit"; empty: they have only one unit. */
  readonly quantity?: string
  readonly unit?: string
  /**
   * The number by which the server knows their pictures, and also the import that fills a row from a chosen product;
   * missing: there is no such import.
   */
  readonly pictures?: number
  /** That import, where it has another number than the pictures, and the field that keeps the specification. */
  readonly choice?: { importKind: number; specification: string }
  /** Its rows don't lead to their products. */
  readonly hidesProducts?: boolean
  /** The product that an imported row shows a picture of, where the source names its keys differently. */
  readonly importedPicture?: (source: JsonMap, detail: ImportDetail) => JsonMap
}

/** Where goods say what they count in. */
export const unitFieldOf = ({ goods }: BlockKind) => goods?.unit || 'goodsunit'

/** What can be done with a row of a part while the bill is edited. */
export interface RowChanger {
  /** Changes fields of the row as if the user had opened it. */
  changeFields(row: JsonMap, values: JsonMap): Promise<void>
  /** Takes out a row that the server has already dealt with: the next save doesn't tell of it. */
  forgetRow(row: JsonMap): void
}

/** A bill that somebody edits, for what puts rows into it: scanned codes for example. */
export interface OpenBill {
  readonly bill: Bill
  readonly imports: RuleImports & {
    /** Answers what has come, and how many of the records there were not any more; undefined: no such import is set up. */
    importRecords(kind: number, source: ImportSource): Promise<ImportResult | undefined>
    /** Whether the bill holds already what it says of itself: it is stored, a copy, or made from another one. */
    readonly isFilled: boolean
    /** How many goods of another bill there were when they came from there. */
    readonly left: { before(guid: string): number | undefined }
  }
  readonly rules: { takeUpImport(write: () => void): void } | undefined
  prepareRow(block: BillBlock, row: RecordRowModel): Promise<void>
  openRow(block: BillBlock, rowId: number): Promise<unknown>
}

interface ImportResult {
  missing: number
  /** `isAdded`: it has come in as a new one, and was not there before. */
  records: readonly { table: Bill | BillBlock; row: RecordRowModel; isAdded: boolean }[]
}

/** What a part of a record is, and where it comes from. The server says which parts there are, in which order. */
export interface BlockKind {
  /** What it consists of. */
  readonly type: BlockTypeName
  /** What it is called, whatever the server says: a translation key. */
  readonly caption?: string
  /** What the operation log calls it, where that is something else. */
  readonly logCaption?: string
  /** It is there although the server doesn't list it. */
  readonly isImplied?: boolean
  /**
   * Any part that stands there is this one, since servers differ in what they call it: the places below a row of goods.
   */
  readonly isOfAnyName?: boolean
  /** The fields of its records, where the server describes no form of them. */
  readonly fields?: readonly FieldDefinition[]
  /** Where the server tells its fields alone, if not below the path of the module. */
  readonly fieldPath?: string
  /** The server path of its records; one that begins with "/" lies below that of the module. */
  readonly path?: string
  /** What a request for them says; otherwise whose they are. */
  readonly query?: (block: BillBlock, parent?: JsonMap) => JsonMap
  /**
   * Whether a record belongs to the bill, where the server sends those of other bills as well. Without it, of the pictures
   * of products those belong to a record that name its guid.
   */
  readonly isOwn?: (record: JsonMap, bill: Bill) => boolean
  /** The field with the key of its records, in lower case, where the server names none; otherwise "id". */
  readonly keyField?: string
  /** The number under which its imports are listed, if not its own. */
  readonly catalog_id?: number
  /** Companies add it, and yet a save has it among the server's own parts: what customers call a specification. */
  readonly isFixed?: boolean
  /** The field with the guid of its records, where "recguid" names the one that they belong to. */
  readonly guidField?: string
  /** What tells records from others that have no guid of their own, also to the user; missing for all that shows. */
  readonly knownBy?: readonly string[]
  /** The field of its records that keeps the id of the bill. The server fills it; an import and a delete name it. */
  readonly masterKey?: string
  /** The route that a tap on one of its records opens; empty: none. */
  readonly detailRoute?: string
  /** What a tap on one of its records does instead. */
  readonly openRecord?: (record: JsonMap) => unknown
  /** Its rows are goods. */
  readonly goods?: Goods
  /** The field that says whether its sums follow the goods of the bill, or somebody has written them. */
  readonly addsUpBy?: string
  /** Its rows are none, but stand with pictures of those that they are about. */
  readonly showsGoods?: boolean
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
  /** It has its place there also if the server hides it. */
  readonly isAlwaysEdited?: boolean
  /** Its rows come from other bills, and none is added by hand: it has imports of its own, or only its bill has some. */
  readonly filledBy?: 'imports' | 'bill'
  /** Whether it is only shown, as its bill stands now, but for what belongs to new rows. */
  readonly isLocked?: (bill: Bill) => boolean
  /** Whether no row comes or goes, as its bill stands now. */
  readonly keepsRows?: (bill: Bill) => boolean
  /** Whether stored rows can't be taken out any more, as its bill stands now: their goods have moved. */
  readonly keepsStoredRows?: (bill: Bill) => boolean
  /** The right to add and to delete single rows, where that isn't the one to change the bill. */
  readonly rowsRight?: number
  /**
   * There are several sorts of rows, such as those of fees: the entries of a dictionary whose keys begin with `keyStart`.
   * The user chooses one for a new row, which keeps its key in `field` and its text in `caption`.
   */
  readonly additions?: { dictionary: string; keyStart: string; field: string; caption?: string }
  /** How codes are scanned into it, where that isn't by importing one product after the other. */
  readonly scans?: (edited: OpenBill, block: BillBlock) => readonly ActionMenuEntry[]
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
  /** What a copy of a row doesn't take from the original, but begins with. */
  readonly copiedWith?: JsonMap
  /** Why none can be added below a row of the part above right now; undefined: they can. */
  readonly whyNoneAdded?: (owner: RecordRowModel | undefined) => string | undefined
  /**
   * What follows for a row of the part above when the user has changed, added or taken out what belongs to it. `changed`:
   * the fields that he has changed in a row that was there before.
   */
  readonly afterChange?: (
    block: BillBlock,
    owner: RecordRowModel,
    changed?: readonly FormField[],
  ) => void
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
  /**
   * Fills it from the bill's own record, where the server keeps it. It shows only where the bill is edited: elsewhere
   * its fields stand among those of the bill.
   */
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

/** A part shows if its form says nothing of that, or yes. */
export const isVisible = (flag: unknown) => isTrue(flag ?? true)

/** The pictures of a row of goods. */
export const goodsPictures: BlockKind = {
  type: 'product_pictures',
  path: 'product/module-image',
  isOfGoods: true,
  isOwn: () => true,
  query: (_block, { productid, specid, specguid, _imageid } = {}) => ({
    product_id: Number(productid ?? 0),
    spec_id: Number(specid ?? 0),
    spec_guid: String(specguid ?? ''),
    image_id: Number(_imageid) || 0,
  }),
}

/** The files of a record. */
export const attachment: BlockKind = { type: 'files' }
export const image_info: BlockKind = { type: 'pictures' }
