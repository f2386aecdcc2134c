import type { Fields } from '../../calls.ts'
import type { Text } from '../../texts.ts'
import type { ModuleForms } from '../forms/form.ts'

/** A record as the wire has it, its names in lower case. */
export type Row = Record<string, unknown>

/** All that the server knows of a module: the rest of it is the same for every module. */
export interface BillModule extends ModuleForms {
  idField: string
  /** Its number or name, by which people know a record. */
  numberField: string
  timeField: string
  /** What its approvals are filed under; 0: it has none. */
  approvalType: number
  /** The rights that its approval operations need. */
  approvalRights?: Partial<Record<ApprovalOperation, number>>
  /** The right to change records. */
  editRight: number
  /** Whether everybody who may open the module sees all of its records. */
  isShared?: boolean
  boxes: Box[]
  /** Where its list is; undefined: an area of its own answers that. */
  listPath?: 'query' | 'batch-get'
  /**
   * What a request for a record (`get`) or for the rows below one says, by their tables, where that is not its "bill_id".
   * The id comes first.
   */
  requests?: Record<string, Fields>
  /** The fields of the search form. */
  searchFields: string[]
  /** The tables whose fields can be searched for, too. */
  searchTables?: Record<string, string[]>
  /** The fields that a search by any text looks into. */
  quickFields: string[]
  /** The records, the oldest first. */
  makeRecords: () => Row[]
  /** What a record says to one user alone. */
  forUser?: (row: Row, mayEdit: boolean) => Row
  /** The rows below a record, by the names of their tables. */
  tables: Record<string, (head: Row) => Row[]>
}

/** The kinds of boxes by their numbers on the wire. */
export const boxTypes = {
  draft: 1,
  pending: 2,
  running: 5,
  finished: 6,
  aborted: 7,
  trash: 8,
  custom: 9,
  operator: 11,
}

export interface Box {
  id: number
  type: keyof typeof boxTypes
  name: Text
  /** The statuses of the approval and of the work that its bills can have, joined by ","; none: any. */
  statuses?: [approval: string, execution: string]
  parentId?: number
  /** Only for those who may change records. */
  forEditors?: boolean
  holds?: (row: Row) => boolean
}

/** Every module of bills has these; its own are numbered from 20 on. */
export const billBoxes: Box[] = [
  { id: 10, type: 'operator', name: { zh: '全部单据', en: 'All bills' } },
  {
    id: 11,
    type: 'draft',
    name: { zh: '草稿箱', en: 'Drafts' },
    statuses: ['0', '0'],
    forEditors: true,
  },
  { id: 12, type: 'pending', name: { zh: '待批箱', en: 'Pending' }, statuses: ['1', '0'] },
  { id: 13, type: 'running', name: { zh: '执行箱', en: 'In progress' }, statuses: ['2,3', '1'] },
  { id: 14, type: 'finished', name: { zh: '完成箱', en: 'Completed' }, statuses: ['2,3', '2'] },
  { id: 15, type: 'aborted', name: { zh: '中止箱', en: 'Aborted' }, statuses: ['2,3', '3'] },
  { id: 16, type: 'trash', name: { zh: '垃圾箱', en: 'Trash' }, forEditors: true },
]

/** What can be done with a bill, by the numbers on the wire. */
export const approvalOperations = {
  submit: 1,
  comment: 3,
  approve: 4,
  revoke: 5,
  returnToDraft: 6,
  resume: 9,
  resumeAborted: 10,
  finish: 14,
  abort: 15,
}
export type ApprovalOperation = keyof typeof approvalOperations
