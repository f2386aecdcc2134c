import type { JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { ModuleForms } from '@/forms/structures/module-forms'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import type { ReviewModel } from './review-model'
import type { EditRules } from './edit-rules'
import type { ChosenBill, CustomTask } from './custom-task'
import type { ApprovalOperationKind } from './approval-rules'
import type { Bill } from './bill'
import type { BillBlock } from './bill-block'
import type { BlockKind } from './block-kind'
import type { ListBox } from './list-boxes'
import type { RecordListener } from './route-args'

/** The fields of a module's records that the framework reads, in lower case; empty where a module has none. */
export interface ModuleFieldNames {
  id: string
  /** By what the approval service knows the record, if not by its id. */
  approval_id?: string
  bill_no: string
  /** The customer or supplier that the record is about, if not "custname". */
  party?: string
  create_time: string
  /** Who looks after the record, and his name. */
  op_code: string
  op_name: string
  approve_flow: string
  approve_status: string
  exec_status: string
  /** Tells whether the record has an automatic number. */
  auto_no: string
  /** Tells records of one module apart, such as purchases for stock and for a contract. */
  kind?: string
  /** How often the record was changed after its approval. */
  change_count?: string
}

/**
 * Codes of rights: 0 is held by everybody, a missing one by nobody. Those to delete serve only where the company keeps
 * them apart from the right to edit.
 */
interface ModuleRights {
  edit: number
  /** To change what is approved or under way. */
  edit_audited?: number
  /** To change what waits for its approval. */
  edit_unaudited?: number
  delete?: number
  /** To delete what was changed after its approval; missing: no other than to delete. */
  delete_changed?: number
  /** To delete for good what lies in the trash. */
  garbage?: number
  /** Every company keeps those to delete apart. */
  isDeletionApart?: true
  /** What the company has set for rights counts only where it is 1, and not any other number. */
  countsOnlyOne?: true
  /** To change the attachments of what is under way. */
  edit_attachments?: number
  /** To return to a draft what waits for its approval, where the company asks for a right. */
  return_draft?: number
}

/**
 * An operation of the approval, the right that it needs, its caption where that isn't the usual one, and the kind of
 * record that it is for where the module has several.
 */
export type ApprovalRow = [
  kind: ApprovalOperationKind,
  right?: number,
  caption?: string,
  billKind?: string,
]

export interface ModuleRoutes {
  list: string
  view: string
  /** Missing where records are only read. */
  edit?: string
  quick_search: string
  search_result: string
}

/** By the names of the fields in lower case. */
export type RecordValues = Readonly<Record<string, string | number>>

/** A bill of another module that carries on what one bill has begun. */
export interface FollowOnBill {
  /** What the entry is called: a translation key, and one for what stands in brackets. */
  title: readonly [string, string?]
  module_id: number
  /** The kind of record that it makes there, if not the first, and what the record begins with besides. */
  kind?: string
  values?: RecordValues
  /** All that the user must hold for the owner of the bill. */
  rights: readonly number[]
  /** The import that fills the new bill. */
  importKind: number
  /** Under this title the company can set up another one; `true`: under that of the entry. */
  importTitle?: string | true
  /** What must be true of a bill besides. */
  when?: (record: JsonMap) => boolean
  /** Also for one that is not approved and under way. */
  inAnyState?: boolean
}

/** One of several kinds of records that a module has, such as purchases of products and of parts. */
export interface RecordKind {
  /** By which the rest of the module, and others that make such a record, name it. */
  name: string
  /**
   * What making a new one is called: a translation key, which the name of the module follows. Missing where lists don't
   * offer it.
   */
  title?: string
  /** The module's tile offers it besides. */
  isOnTile?: boolean
  /** The right to make it, and to change it unless other ones allow that. */
  right: number
  changeRights?: readonly number[]
  /**
   * The fields, in lower case, that hold these values in every record of the kind: a stored one is known by them, and a
   * new one begins with them.
   */
  values: RecordValues
}

/** Something that can be done with a record, in lists and on its page. */
export interface ModuleAction {
  /** A translation key. */
  title: string
  icon: string
  /** The right that it needs for the owner of the record; missing: none. */
  right?: number
  /** What must be true of a record besides. */
  when?: (record: JsonMap) => boolean
  /** Also for one that is not approved and under way. */
  inAnyState?: boolean
  run: (target: ActionTarget) => unknown
}

interface ActionTarget {
  id: number
  record: JsonMap
  module: BillModule
  session: UserSession
  /** Hears what has become of the record. */
  listener: RecordListener
  /** Opens the record, where it was found in a list. */
  goOn: () => unknown
}

/** By what the server numbers records: a module, and a rule of its. */
export interface NumberSource {
  module_id: number
  rule: number
  /** What the rule may ask for besides fields of the record, by the names that it uses. */
  variables?: () => Record<string, string>
}

/** What keeps a record from being saved, and where the user can mend it. */
export interface Mistake {
  message: string
  field: FormField
  /** The part whose row it is in; missing for the record itself. */
  block?: BillBlock
}

/** A whole part that lacks something, such as its first row. */
export interface UnfilledPart {
  message: string
  block: BillBlock
  field?: undefined
}

export type CheckResult = boolean | Mistake | UnfilledPart

/** What servers do for the records of every module, by the last part of the path. */
type ModuleCall = 'get' | 'save' | 'query' | 'batch-get' | 'quick-query'

/** Where the server does it for this module. */
export const pathOf = (
  { module_name, paths }: Pick<BillModule, 'module_name' | 'paths'>,
  call: ModuleCall,
) => paths?.[call] ?? `${module_name}/${call}`

/** By what the server knows the files of its records: each kind of follow-up has a number of its own. */
export const filesModuleOf = ({
  module_id,
  track_id,
}: Pick<BillModule, 'module_id' | 'track_id'>) =>
  track_id === undefined ? module_id : module_id * 100 + track_id

/**
 * What a module of the ERP is: numbers, fields, rights, routes and parts. The framework asks it, and knows no module by
 * name but the products, which goods are chosen from. Pages that a module has of its own are named where it is defined.
 */
export interface BillModule {
  module_id: number
  /** The kind of follow-up that its records are, each of which companies make for themselves. */
  track_id?: number
  /** The module's part of the server's paths, such as "sale". */
  module_name: string
  /** Translation key of what the module is called. */
  title: string
  /** By what the approval service knows its records; 0 without one. */
  audit_type: number
  /**
   * The system option that says who approves the records: 1 whoever holds the right, 2 the approval service, otherwise
   * nobody. Missing where it is always the service.
   */
  approvalOption?: number
  /** Tells the server what is said to the records, where that isn't told as for all modules. */
  createReview?: () => ReviewModel
  /** The number of its search form, and that of its quick search. */
  query_kind: number
  quick_search_kind: number
  /** The last part of the list's server path. */
  listPath: 'query' | 'batch-get'
  /** By what the server knows the list, and whose records a user manages there, if not by the module's own number. */
  list_id?: number
  log_catalog_id?: number
  /** The number under which the imports into its records are listed, if not that of its form. */
  catalog_id?: number
  fields: ModuleFieldNames
  rights: ModuleRights
  /** The right to make a new record, where `kinds` don't tell it; missing where none is made. */
  add_right: number | undefined
  /** Missing where all records are of one kind. */
  kinds?: readonly RecordKind[]
  /** False where each record stands for something that there is only once. */
  hasCopies?: boolean
  approval: readonly ApprovalRow[]
  routes: ModuleRoutes
  /** What its pages are opened with, where they must be told more than what they show. */
  toRouteArgs?: (args: unknown) => unknown
  /**
   * By the names that the server gives to the parts of a record. A part that isn't here does not show. Files are there
   * without being named.
   */
  blocks: Readonly<Record<string, BlockKind>>
  /** The parts of its records show also where the server hides them: on the page that edits a record, or on both. */
  showsHiddenParts?: 'in edit' | 'everywhere'
  /** Server paths that are called otherwise than those of all modules. */
  paths?: Readonly<Partial<Record<ModuleCall, string>>>
  /** Knows its forms, where the server doesn't describe them as those of all modules. */
  createForms?: () => ModuleForms
  /** Lists tell all of a record: pages that show one don't ask for it. */
  isWholeInLists?: boolean
  /** How a request names one of its records; otherwise as "bill_id". */
  recordQuery?: (id: number) => JsonMap
  /** Whether the signed-in user may change a record, where that depends on other things than its status. */
  mayEdit?: (record: JsonMap) => boolean | Promise<boolean>
  /** Whether a value of a record is kept from the signed-in user, in lists as in forms. The name is in lower case. */
  isSecret?: (fieldName: string, record: JsonMap) => boolean
  /** Whether any values of a record are kept from the user: its log then tells none. */
  hasSecrets?: (record: JsonMap) => boolean
  /** Gets what must be known before any of its records shows. */
  prepare?: (session: UserSession) => Promise<unknown>
  /** Fields with an amount, and the one that holds its currency. */
  amounts?: Readonly<Record<string, string>>
  /** Bills of other modules that are made from its records. */
  followOns?: readonly FollowOnBill[]
  /** What else can be done with its records. */
  actions?: readonly ModuleAction[]
  /**
   * Whether the user may run an operation of the approval on a record, where that depends on other things than its right;
   * undefined: it doesn't.
   */
  mayReview?: (operation: ApprovalOperationKind, record: JsonMap) => boolean | undefined
  /** How a record that is under way is changed. `isChecked`: the server is asked first whether it can be. */
  change?: { title: string; right: number; isChecked?: boolean }
  /** The right to print, and where the server keeps the templates if not under the module's id. */
  report?: { right: number; module_id?: number; catalog_id?: number }
  /** How its records are edited; a part's rows have the same in `BlockKind.rows`. */
  head?: EditRules
  /** What formulas call its form, such as "{frmContractEdit.FTTable1}", and the number they are kept under; 0: none. */
  formulaKey: string
  formulaKind: number
  /** Not every server keeps formulas under that number: one that refuses it has none. */
  mayLackFormulas?: boolean
  /** By what its records are numbered, where that isn't the first rule of the module itself. */
  numbers?:
    | Partial<NumberSource>
    | ((record: JsonMap, bill: Bill) => Partial<NumberSource> | Promise<Partial<NumberSource>>)
  /**
   * What must be right besides the required fields, or be confirmed. Answers whether the record may be saved; if not,
   * the user has been told why, or is led to the mistake. He waits for it, and so is asked by `askMeanwhile`.
   */
  checkBeforeSave?: (bill: Bill) => CheckResult | Promise<CheckResult>
  /** What a request to delete a record tells of it besides its id: fields in lower case. */
  removalFields?: readonly string[]
  /** The user reads in other words than the usual how a deletion ended. */
  hasOwnDeletionTexts?: boolean
  /** Says that a record is gone, in other words than the usual. */
  goneText?: () => string
  /** What the page of a changed record says to whoever may not delete it; lists say the same for all modules. */
  changedRefusal?: string
  /** What a save says of the record beside its fields. */
  savedWith?: (record: RecordRowModel) => JsonMap
  /** What is sent, and where, to save a record that isn't saved as those of all modules; undefined: it is. */
  buildOwnSave?: (bill: Bill) => { path: string; data: JsonMap } | undefined
  /**
   * Companies set up work lists for it. `actionsFor`: the bills that can be made from one of theirs, which comes as the
   * server tells it; `route`: the page with those that wait for the user.
   */
  tasks?: {
    actionsFor: (task: CustomTask, bill: ChosenBill) => readonly ActionMenuEntry[]
    route: string
  }
  /** Gets the boxes of the list where the server keeps them elsewhere. */
  loadBoxes?: (session: UserSession, moduleId: number) => Promise<readonly ListBox[]>
}
