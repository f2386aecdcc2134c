// How a module gets its sample data: one file in this folder.
//
//   export const purchase = billModule(2101, {
//     caption: { zh: '采购合同', en: 'Purchase order' },
//     prefix: 'PO',
//     head: 'stockno signdate! custname! custid! opcode! opname moneykind! totalprice deliverydate remark',
//     card: 'stockno, custname, totalprice, opcode deliverydate',
//     goods: { master: 'stockid' },
//     parts: [attachments()],
//     bills: after(1700, { days: 3, perSupplier: true }),
//   })
//
// Tables below a bill that several modules have, and `table` for those of one module, stand in `parts.ts`; what bills of
// the warehouse share, in `warehouse.ts`. What sets a module apart otherwise stands in `settings`: imports, paths of
// its own, how it changes the stock.
//
// `catalogue.ts` knows its paths, fields, rights and approvals by its number, `forms/vocabulary.ts` what its fields are
// called: a word that lacks there is added there. `after` makes its bills from those of another module, so that the
// goods, partners and sums of a contract go through all that follows from it; `series` makes them out of nothing.
// Boxes, search forms, formulas, number rules, rights, reports and all paths follow from that.
import type { Body, Fields } from '../../calls.ts'
import type { Text } from '../../texts.ts'
import { directoriesOf } from '../bill-files.ts'
import type { FormGroup, ModuleForms, Row, RowsOf } from '../forms/form.ts'
import type { User } from '../users.ts'
import type { Import } from './imports.ts'
import { catalogue, type ModuleId, type ModuleIdentity } from './catalogue.ts'

export type { Row } from '../forms/form.ts'

/** All that the server knows of a module: the rest of it is the same for every module. */
export interface BillModule extends ModuleForms, ModuleIdentity {
  idField: string
  timeField: string
  /** What its approvals are filed under; 0: it has none. */
  approvalType: number
  editRight: number
  /** Whether everybody who may open the module sees all of its records. */
  isShared?: boolean
  /** Lists tell all of a record, and no path tells of a single one. */
  isWholeInLists?: boolean
  boxes: Box[]
  /** Where its list is; undefined: an area of its own answers that. */
  listPath?: 'query' | 'batch-get'
  /** What a request for a record says, the id first, if that isn't "bill_id". */
  request?: Fields
  /** The fields of the search form. */
  searchFields: string[]
  /** The tables whose fields can be searched for, too. */
  searchTables?: Record<string, string[]>
  /** The fields that a search by any text looks into. */
  quickFields: string[]
  /** What its records can take over from others. */
  imports?: Import[]
  /** Paths besides those that every module has, below the module's own unless they have a "/". */
  paths?: Record<string, ModulePath>
  /** The field with what later bills have left of the goods, and the modules of these. */
  remaining?: { field: string; later: ModuleId[] }
  /** What saves do to a record that only name the record and an edit mode of the module's own. */
  marks?: Record<number, Row>
  /** What a request to delete a record must say besides its id. */
  removalFields?: string[]
  /** The table with what has been paid: as long as it has rows, the record stays approved. */
  paidTable?: string
  /** What an approved bill changes in the warehouses, from its goods and their places. */
  stock?: (goods: Row[], places: Row[], bill: Row) => StockChange[]
  /** The work lists that the company has set up for it. */
  tasks?: TaskList[]
  /** What the numbers begin with that the system gives; undefined: people type them. */
  numberPrefix?: string
  /** The records, the oldest first: always the same ones. */
  makeRecords: () => Row[]
  /** Tables whose rows follow from the goods as long as nobody writes them, whoever has made the record. */
  tablesOfGoods?: string[]
  /** What a record tells of the rows below it. */
  summaryOf?: (rowsOf: (table: string) => Row[], head: Row) => Row
  /** What a record says to one user alone. */
  forUser?: (row: Row, mayEdit: boolean) => Row
  /** The rows below a record, by the names of their tables. */
  tables: Record<string, RowsOf>
}

/** Bills of another module that wait for one of this module. */
export interface TaskList {
  id: number
  name: Text
  from: ModuleId
  /** The import that takes them over, and the right that it needs. */
  kind: number
  right: number
  /** The imports by whose goods a bill waits, if it isn't that one alone. */
  waitsFor?: number[]
  /** Which of the others' bills wait; otherwise all that have goods left. */
  when?: (bill: Row) => boolean
  /** Nothing but finished goods is made from them. */
  isOfProducts?: true
  /** The module's own list of what its users have to do: the app knows what can be made from it. */
  isOwn?: true
}

/** The records of a module on one server. */
export interface Records {
  /** The oldest first. */
  readonly all: Row[]
  find(id: number): Row | undefined
  rowsOf(table: string, head: Row): Row[]
  put(head: Row): void
  remove(id: number): void
}

/** The first of these bills that has taken some of the goods. */
export function findTaker(bills: Records, goods: Row[]) {
  const guids = new Set(goods.map(({ recguid }) => recguid))
  return bills.all.find(
    (bill) =>
      bill.status !== '1' &&
      bills.rowsOf('product', bill).some(({ sourceguid }) => guids.has(sourceguid)),
  )
}

interface PathRequest<Asked extends Fields> {
  body: Body<Asked>
  user: User
  /** The module's own. */
  records: Records
  recordsOf(module: ModuleId): Records
  /** Refuses whoever may only look at the module's records. */
  requireEditor(): void
  /** Refuses to take a bill back whose goods have left the warehouses since. */
  requireInStock(bill: Row): void
}

/** A path that only one module has. */
interface ModulePath {
  asks: Fields
  answer: (request: PathRequest<Fields>) => unknown
}

/** What a path asks for, as a call declares it, and what it answers. */
export const path = <const Asked extends Fields>(
  asks: Asked,
  answer: (request: PathRequest<Asked>) => unknown,
): ModulePath => ({ asks, answer: answer as unknown as ModulePath['answer'] })

export interface StockChange {
  /** The goods. */
  row: Row
  warehouseId: number
  /** 0: they lie in no place of their own. */
  placeId: number
  lotNo: string
  /** In the unit that the article is counted in. */
  quantity: number
  /** What the books said when they were copied to be counted. */
  copied?: number
}

const modules = new Map<number, BillModule>()

/** The module of this number, when its file has been loaded. */
export const moduleOf = (id: number) => modules.get(id)

export const allModules = () =>
  [...modules.values()].toSorted((one, other) => one.moduleId - other.moduleId)

/** The modules whose bills take goods away from those of another one. Its own bills only reverse each other. */
export const takersFrom = ({ moduleId }: BillModule): ModuleId[] => {
  const imports = allModules().flatMap((other) => other.imports ?? [])
  const takers = imports.flatMap(({ from, leftBy }) => (from === moduleId && leftBy) || [])
  return [...new Set(takers)].filter((id) => id !== moduleId)
}

type Described = Omit<BillModule, 'moduleId' | 'tables' | keyof ModuleIdentity> &
  Partial<ModuleIdentity>

export function defineModule(
  moduleId: ModuleId,
  described: Omit<Described, 'approvalType' | 'boxes'> & Partial<Described>,
): BillModule {
  const first = moduleId * 100 + 1
  const identity: ModuleIdentity = catalogue[moduleId]
  const editRight = identity.editRight ?? first
  let records: Row[] | undefined
  const module: BillModule = {
    idField: 'id',
    timeField: 'createtime',
    approvalType: first,
    editRight,
    boxes: [],
    ...identity,
    ...(identity.approvalRights && {
      approvalRights: {
        submit: editRight,
        approve: 0,
        returnToDraft: 0,
        ...identity.approvalRights,
      },
    }),
    ...described,
    moduleId,
    tables: { ...tablesOf(described.main), ...(described.answers && tablesOf(described.answers)) },
    makeRecords: () => (records ??= described.makeRecords()),
  }
  modules.set(moduleId, module)
  return module
}

/** The names under which the rows and files are kept that the company has added to a form. */
export const customTable = (id: unknown) => `custom ${id}`
export const fileTable = (id: unknown) => `files ${id}`
export const directoryTable = (id: unknown) => `directories ${id}`

function tablesOf({
  name,
  rows,
  sub,
  customTables,
  customForms,
  structure,
}: FormGroup): Record<string, RowsOf> {
  const tables: Record<string, RowsOf> = {}
  const catalogue = Number(structure.catalog_id)
  if (rows) tables[name === 'attachment' ? fileTable(catalogue) : name] = rows
  if (structure.attribute) tables[directoryTable(catalogue)] = directoriesOf(catalogue)
  for (const table of customTables) if (table.rows) tables[customTable(table.id)] = table.rows
  for (const form of customForms) if (form.rows) tables[form.kind] = form.rows
  return Object.assign(tables, ...sub.map(tablesOf))
}

/** The kinds of boxes by their numbers on the wire. */
export const boxTypes = {
  draft: 1,
  pending: 2,
  approved: 3,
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
  /** What its records say of themselves by a number. */
  value?: number
  /** Only for those who may change records. */
  forEditors?: boolean
  holds?: (row: Row) => boolean
}

/** Where the work begins with an operation of its own, approved bills wait for that. */
export const waitingBox: Box = {
  id: 17,
  type: 'approved',
  name: { zh: '已批箱', en: 'Approved' },
  statuses: ['2,3', '0'],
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
