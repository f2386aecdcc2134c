// What every module of bills answers: its lists, its searches, its records and the tables below them.
import {
  askedOwners,
  hiddenColumns,
  mayEdit,
  mayOpen,
  refuse,
  seenRecords,
  without,
} from '../bills/rights.ts'
import type { ModuleRecords } from '../bills/records.ts'
import { searchFields, searchRecords, toWireScheme } from '../bills/search.ts'
import {
  call,
  checkFields,
  existing,
  freeCall,
  Refusal,
  type Area,
  type Fields,
  type Page,
} from '../calls.ts'
import {
  areaSearchForms,
  followUpQuickFields,
  mailQuickFields,
  messageQuickFields,
} from '../data/area-search.ts'
import { followUpKinds } from '../data/follow-ups.ts'
import { columnsOf, pathOf } from '../data/forms/form.ts'
import { groupsOf } from '../data/forms/index.ts'
import { billModules } from '../data/modules/index.ts'
import { boxTypes, type BillModule, type Box, type Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import {
  listFields,
  pageRows,
  queryRows,
  quickSearch,
  quickSearchFields,
  type QuickField,
} from '../lists.ts'
import type { Store } from '../store.ts'

/**
 * The list routes are free calls, because one path can take two shapes of body, so listPage checks
 * the body against these fields itself.
 */
const billListFields = {
  module_id: 'integer',
  ...listFields,
  device: 'integer',
  op_codes: 'texts',
  box_id: 'integer?',
} as const

/** What is no bill has fields of its own for a search by any text. */
const areaQuickFields: Record<number, QuickField[]> = {
  200: mailQuickFields,
  900: messageQuickFields,
}

/**
 * Three routes are shared by the modules. The loop then adds the routes of each module, whose
 * handlers keep that module and its records. A path that is assigned twice keeps the later
 * handler.
 */
export default (store: Store): Area => {
  const area: Area = {
    'box/get': call({ module_id: 'integer', parent_id: 'integer?' }, ({ body, account }) => {
      const module = findModule(body.module_id)
      // Rights come first, so that has_child in toWireBox counts just the children that this user
      // may use.
      const boxes = module.boxes.filter((box) => mayUseBox(account.user, module, box))
      const { parent_id } = body
      // A box without a parent counts as a child of -1. Asking for parent_id -1 gives the top
      // level, and leaving it out gives the boxes of every level.
      return boxes
        .filter((box) => parent_id === undefined || (box.parentId ?? -1) === parent_id)
        .map((box) => toWireBox(box, boxes))
    }),

    'query/fields': call(
      {
        module_id: 'integer',
        query_kind: 'integer',
        track_id: 'integer',
        scheme_id: 'integer',
      },
      ({ body }) =>
        toWireScheme(
          areaSearchForms[body.query_kind] ?? findModule(body.module_id),
          body.query_kind,
        ),
    ),

    'query/quick-fields': call({ module_id: 'integer', query_kind: 'integer' }, ({ body }) =>
      quickFieldsFor(body).map(({ id, field }) => ({
        id,
        field_name: field.name,
        field_caption: field.caption.zh,
        query_kind: body.query_kind,
        query_detail_i_d: 0,
        table_type: 0,
        condition_type: 0,
        value_type: 1,
        fixed_value: '',
      })),
    ),
  }

  for (const module of billModules) {
    const records = store.recordsOf(module)
    const path = (name: string) => pathOf(module, name)

    // Rows are narrowed by rights, box and owner before they are sorted and cut into a page, so
    // the page is taken from what this user may see.
    const listPage = (user: User, body: Record<string, unknown>) => {
      checkFields(body, billListFields)
      const { sort, op_codes, box_id } = body
      const box = module.boxes.find(({ id }) => id === box_id)
      // A box_id of 0 or none passes and means no box. An unknown id is refused in the same way as
      // a box that the user may not use.
      if (box_id && !(box && mayUseBox(user, module, box))) {
        throw new Refusal(403, { zh: '没有这个箱子的权限', en: 'You may not open this box' })
      }
      const isAsked = askedOwners(op_codes)
      const rows = visibleRows(records, user).filter(
        (row) => isInBox(row, box) && isAsked(row.opcode),
      )
      // An empty sort counts as none.
      const order = sort?.length ? sort : newestFirst(module)
      const page = queryRows(rows, { ...body, sort: order }, columnsIn(module))
      return listPageOf(page, module, user)
    }

    // A search ignores a sort in the body, as the spread is overridden with the order by id. The
    // rows a user may see are handed over beside the records, which are not narrowed by rights.
    const searchPage = (user: User, body: Record<string, unknown>) => {
      checkFields(body, searchFields)
      const found = searchRecords(records, visibleRows(records, user), body)
      return listPageOf(queryRows(found, { ...body, sort: newestFirst(module) }), module, user)
    }

    if (module.listPath) {
      area[path(module.listPath)] = freeCall(({ body, account }) => listPage(account.user, body))
    }
    // Where a module lists at 'query', this replaces the handler assigned just above. The body
    // then tells the two uses apart: with 'fields' in it, it is a search, without them a list.
    area[path('query')] = freeCall(({ body, account }) =>
      module.listPath === 'query' && !('fields' in body)
        ? listPage(account.user, body)
        : searchPage(account.user, body),
    )

    // visibleRows gives the oldest first, so what is found is turned round before it is paged.
    // Paging first would put the oldest records on the first page.
    area[path('quick-query')] = call(quickSearchFields, ({ body, account: { user } }) => {
      const found = quickSearch(visibleRows(records, user), body, quickFieldsOf(module))
      return listPageOf(pageRows(found.toReversed(), body, 0), module, user)
    })

    const recordFields = module.request ?? { bill_id: 'integer' }
    // One path can answer two questions. If the body has a field that module.answers asks for, the
    // reply is the rows of that table below a record; otherwise it is the record itself. Each
    // shape is checked against its own fields, which is why this is a free call.
    const showOne = freeCall(({ body, account: { user } }) => {
      const { name = '', request } = module.answers ?? {}
      if (request && Object.keys(request).some((field) => field in body)) {
        checkFields(body, request)
        return rowsBelow(records, user, name, idIn(body, request))
      }
      checkFields(body, recordFields)
      const row = findRecord(records, user, idIn(body, recordFields))
      // An id without a record gives null, while a record that exists but is hidden from the user
      // has already been refused with 403 in findRecord.
      return row ? showRecord(row, module, user) : null
    })
    if (!module.isWholeInLists) area[path('get')] = showOne

    for (const [name, { asks, answer }] of Object.entries(module.paths ?? {})) {
      // A name with a slash is a complete path; one without is put below the module's own path.
      area[name.includes('/') ? name : path(name)] = call(asks, ({ body, account: { user } }) => {
        // The right to open the module is checked for every path here. The right to edit is
        // checked only when the answer calls requireEditor, so an answer that changes something
        // has to do that before it writes.
        requireModule(user, module)
        const recordsOf = (id: number) => store.recordsOf(findModule(id))
        const requireInStock = (bill: Row) => store.stock.check(records, { before: bill })
        const requireEditor = () => {
          if (!mayEdit(user, module)) refuse()
        }
        return answer({ body, user, records, recordsOf, requireEditor, requireInStock })
      })
    }

    for (const table of loadedTables(module)) {
      const { name, request = { bill_id: 'integer', module_id: 'integer?' } } = table
      // Modules that share a table.path overwrite each other here, and the last handler stays. It
      // can serve them all because module_id in the request picks the module; without module_id
      // the last module is used.
      area[table.path ?? path(name.replace('_', '-'))] = call(request, ({ body, account }) => {
        // Several modules have their rows at the same path, and not all call them the same.
        const asked = body.module_id ? findModule(Number(body.module_id)) : module
        // The name of the table is looked up again in the module that was asked for. A table
        // without a path of its own finds nothing here and keeps its name.
        const own = loadedTables(asked).find((other) => table.path && other.path === table.path)
        const records = store.recordsOf(asked)
        return rowsBelow(records, account.user, own?.name ?? name, idIn(body, request))
      })
    }
  }
  return area
}

/** Messages share a number with a module of records, and have other search forms. */
const quickFieldsFor = ({ module_id, query_kind }: { module_id: number; query_kind: number }) =>
  followUpKinds
    .filter(({ id }) => module_id === 3900 && id === query_kind)
    .map(followUpQuickFields)[0] ??
  (areaSearchForms[query_kind] && areaQuickFields[module_id]) ??
  quickFieldsOf(findModule(module_id))

/** The tables below the records that have a path of their own. Files and the company's own tables share theirs. */
const loadedTables = ({ main }: BillModule) =>
  groupsOf(main).flatMap(({ customForms, ...group }) => [
    ...(group.rows && group.path !== null && group.name !== 'attachment' ? [group] : []),
    ...customForms.filter(({ rows }) => rows).map((form) => ({ ...form, name: form.kind })),
  ])

/** The first field of a request for a record names it. */
const idIn = (body: Record<string, unknown>, fields: Fields) =>
  Number(body[Object.keys(fields)[0] ?? ''])

/**
 * Module numbers come straight from requests, so the lookup goes through existing with a text that
 * names the number.
 */
export const findModule = (id: number) =>
  existing(
    billModules.find(({ moduleId }) => moduleId === id),
    `模块 ${id}`,
    `module ${id}`,
  )

/**
 * Returns quietly or throws, so it has to stand before the first row is read.
 */
export function requireModule(user: User, module: BillModule) {
  if (mayOpen(user, module)) return
  throw new Refusal(403, {
    zh: `没有${module.main.caption.zh}模块的权限`,
    en: `You may not use this module: ${module.main.caption.en}`,
  })
}

/** The records that a user may know of, the oldest first. */
export function visibleRows(records: ModuleRecords, user: User): Row[] {
  const { module } = records
  // Without this, a user who lacks the module could get an empty list in place of a refusal.
  requireModule(user, module)
  // The test is built once for the user and then applied to each row. A shared record is added
  // even if this test fails.
  const isSeen = seenRecords(user, module)
  return records.all.filter((row) => isSeen(row) || records.isSharedWith(user, row))
}

/** A record that the user may see, with all that it holds. */
export function findRecord(records: ModuleRecords, user: User, id: number): Row | undefined {
  const { module } = records
  requireModule(user, module)
  const row = records.find(id)
  // A missing row is returned as undefined and not refused, so each caller decides what that
  // means: null in showOne, an empty list in rowsBelow.
  if (!row || seenRecords(user, module)(row) || records.isSharedWith(user, row)) return row
  throw new Refusal(403, {
    zh: '没有查看这条记录的权限',
    en: 'You may not see this record',
  })
}

/** A page of a list as the user may see it. */
export const showPage = (page: Page<Row>, module: BillModule, user: User) =>
  page.map((row) => showRecord(row, module, user))

/** Lists don't tell the guids by which devices know what they have sent. */
const listPageOf = (page: Page<Row>, module: BillModule, user: User) =>
  showPage(page, module, user).map((row) => without(row as Row, ['recguid']))

/**
 * Hidden columns are dropped before the values of forUser are added, so a value from forUser is
 * sent even if its column is hidden. forUser itself gets the whole row. The result is a new
 * object, which keeps the added values out of the stored row.
 */
export function showRecord(row: Row, module: BillModule, user: User): Row {
  const hidden = hiddenColumns(user, module.main.forms[0]?.fields ?? [])
  const added = module.forUser?.(row, mayEdit(user, module, row))
  return Object.assign({}, without(row, hidden), added)
}

/**
 * The rights to the record above decide on its rows: findRecord throws if the user may not see it,
 * and an id without a record gives an empty list.
 */
export function rowsBelow(records: ModuleRecords, user: User, table: string, id: number): Row[] {
  const head = findRecord(records, user, id)
  if (!head) return []
  const group = groupsOf(records.module.main).find(({ name }) => name === table)
  // Columns are hidden by the first form of the group with this name. A table that is no such
  // group has no fields to go by here.
  const hidden = hiddenColumns(user, group?.forms[0]?.fields ?? [])
  const rows = records.rowsOf(table, head).map((row) => without(row, hidden))
  // Their column has a fixed width.
  return table === 'location' ? rows.map((row) => ({ ...row, recguid: `${row.recguid}  ` })) : rows
}

/** The fields that a list can be sorted by. */
export const columnsIn = ({ main }: BillModule) => columnsOf(main.forms[0]?.fields ?? [])

/**
 * Used for lists that ask for no order, and for every search. It goes by the id field of the
 * module, not by a date.
 */
const newestFirst = ({ idField }: BillModule) => [{ field_name: idField, order: 1 }]

/**
 * Editing is asked for the module as a whole, not for a single row. A box that isn't for editors
 * is open to whoever reaches this.
 */
const mayUseBox = (user: User, module: BillModule, { forEditors }: Box) =>
  !forEditors || mayEdit(user, module)

/**
 * Without a box the default {} applies, which lets in every row except those with status '1'.
 * These are found in a box of type 'trash' and nowhere else.
 */
function isInBox(row: Row, { type, statuses, holds }: Partial<Box> = {}): boolean {
  if ((row.status === '1') !== (type === 'trash')) return false
  const found = [`${row.approvestatus}`, `${row.execstatus}`]
  // The statuses go by position: the first is held against approvestatus, the second against
  // execstatus, each a list with commas. With ['2,3', '1'], a row with 3 and 1 fits, and a row
  // with 3 and 0 doesn't. A box without statuses lets every pair through.
  const fits = statuses?.every((known, index) => known.split(',').includes(found[index] ?? ''))
  return (fits ?? true) && (holds?.(row) ?? true)
}

function toWireBox(box: Box, boxes: Box[]) {
  const { id, type, name, statuses = ['', ''], parentId = -1, value = 0 } = box
  // Each digit gets quotes of its own, so '2,3' becomes '2','3' with the quotes in the text. This
  // relies on statuses of one digit, as 12 would be split into two.
  const [approve_status_value, exec_status_value] = statuses.map((known) =>
    known.replace(/\d/g, "'$&'"),
  )
  return {
    box_id: id,
    box_type: boxTypes[type],
    box_name: name.zh,
    condition_sql: '',
    approve_status_value,
    exec_status_value,
    parent_id: parentId,
    has_child: boxes.some((other) => other.parentId === id),
    box_value: value,
  }
}

/**
 * Names are compared with the lower-case field name, so quickFields must be written in lower case.
 * Only the first form is searched.
 */
const quickFieldsOf = (module: BillModule) =>
  module.quickFields.flatMap((name, index) => {
    const field = module.main.forms[0]?.fields.find((other) => other.name.toLowerCase() === name)
    // The id comes from the place in quickFields, counted before unknown names drop out. For
    // module 20 the third name gets 20 * 100 + 2 + 1 = 2003, whether or not the second was found.
    // More than 99 names would run into the ids of the next module number.
    return field ? [{ id: module.moduleId * 100 + index + 1, field }] : []
  })
