import type { JsonMap } from '@/core/json'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { ImportDetail, ImportScheme } from './import-scheme'
import type { QueryScheme } from '../conditions/query-scheme'
import type { ChosenBill, CustomTask } from './custom-task'
import type { Bill } from './bill'
import type { BillBlock } from './bill-block'
import type { BoxType } from './list-boxes'
import type { RecordValues } from './module'

/**
 * What an operation has made of records: what is now true of them, or nothing where only the server knows that. `removed`:
 * they are gone for good.
 */
export interface RowsChange {
  rows?: readonly JsonMap[]
  removed?: boolean
}

/**
 * Who opened a page of records and wants to know what became of them. A list hands itself to the page that shows one of
 * its records, that page hands itself to the page that edits it; each passes on what it hears to its own opener and then
 * shows what the server has now. So whoever changes a record tells it once, and nobody looks for the pages below.
 */
export interface RecordListener {
  /**
   * An operation has changed where the records stand. Who shows them decides what that means for him.
   */
  onRowsChanged(ids: readonly number[], change: RowsChange): void
  /**
   * A record was saved, perhaps a new one. The values, under the names of its fields in lower case, are those that are
   * known to have changed; a list puts them into its row. An id below 1: a new one that the server has not named.
   */
  onRecordSaved(id: number, values: JsonMap): void
  /** A page has got the record: it may have gone on since the list was loaded. */
  onRecordLoaded?(record: JsonMap): void
}

/** Opens a record to look at. */
export class BillViewRouteArgs {
  constructor(
    readonly billId: number,
    readonly opener?: RecordListener,
    /** The record itself, where nobody is asked for it. */
    readonly record?: JsonMap,
    /** `isOnlyRead`: it is neither edited nor deleted, as by those who are just choosing records. */
    readonly options: { isOnlyRead?: boolean } = {},
  ) {}
}

/** What a new record is made from: an import that the server knows, and the records that it takes. */
export interface SourceBillSpec {
  importKind: number
  ids: readonly (number | string)[]
  /** Only these of their rows. */
  rowIds?: readonly string[]
}

/** Opens a record to edit it, or to look at all of its fields if the user may not edit it. */
export class BillEditRouteArgs {
  constructor(
    /** Below 1 for a new one. */
    readonly billId: number,
    readonly opener?: RecordListener,
    /**
     * `copy`: a new record begins with what this one holds; `source`: with what an import makes of other records. `fill`
     * puts in what the opener knows; what follows from it follows as if the user had entered it. `kind`: what a new one
     * is, where the module has several kinds; `values`: fields that it begins with. `only`: some parts, while the rest
     * stays as it is and need not be open for changes.
     */
    readonly options: {
      copy?: boolean
      source?: SourceBillSpec
      fill?: (bill: Bill) => void
      kind?: string | undefined
      values?: RecordValues | undefined
      only?: { title: string; parts: readonly string[] }
    } = {},
  ) {}
}

/** Opens one of the records that a part of a bill consists of. */
export class BlockRowRouteArgs {
  constructor(
    readonly block: BillBlock,
    readonly rowId: number,
    /** The record of the part above that it belongs to. */
    readonly parent?: JsonMap,
  ) {}
}

/** Opens what has happened in the approval of a record. */
export class ApprovalLogRouteArgs {
  constructor(
    readonly approvalType: number,
    readonly billId: number,
  ) {}
}

/** Opens a module's list other than by its name alone. */
export class BillListRouteArgs {
  /**
   * `boxType`: begins with the first box of that kind. `warning`: shows what one of the home page counts.
   * `customer`: shows what was made for him.
   */
  constructor(
    readonly options: {
      boxType?: BoxType
      warning?: { id: number; label: string }
      customer?: { id: number; name: string }
    },
  ) {}
}

/** A module's list, for what a search finds that began there. */
export interface ListBelow extends RecordListener {
  has(id: number): boolean
}

/** Opens a module's search with what it is to look for. */
export class BillSearchRouteArgs {
  /** `fieldName`: the field that the text stands in; otherwise any. `listBelow`: hears of changes. */
  constructor(
    readonly search: {
      text?: string
      fieldName?: string
      scheme?: QueryScheme
      listBelow?: ListBelow
    },
  ) {}
}

/** Opens the choice of the records that an import takes. */
export class ImportSourceRouteArgs {
  constructor(
    readonly scheme: ImportScheme,
    readonly detail: ImportDetail,
  ) {}
}

/** Opens the choice of products that a bill takes over. */
export class ProductSelectRouteArgs {
  constructor(
    readonly importDetailId: number,
    /** Only from the folders. */
    readonly isOfParts: boolean,
  ) {}
}

/** Opens the bills of a task that a company has set up. */
export class CustomTaskRouteArgs {
  constructor(
    readonly task: CustomTask,
    /** What the module makes of one of them, as the list shows it. */
    readonly actionsFor: (bill: ChosenBill) => readonly ActionMenuEntry[],
    /** Where the new bills belong. */
    readonly opener?: RecordListener,
  ) {}
}
