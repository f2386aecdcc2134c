// What every module of bills answers: its lists, its searches, its records and the tables below them.
import {
  askedOwners,
  hasRight,
  hiddenColumns,
  mayOpen,
  seenOwners,
  without,
} from '../bills/rights.ts'
import type { ModuleRecords } from '../bills/records.ts'
import { searchRecords, toWireScheme } from '../bills/search.ts'
import {
  call,
  checkFields,
  freeCall,
  isMap,
  malformedField,
  Page,
  Refusal,
  type Area,
} from '../calls.ts'
import { mailQuickFields, mailSearchForms } from '../data/mail-search.ts'
import { messageQuickFields, messageSearchForms } from '../data/message-search.ts'
import { billModules } from '../data/modules/index.ts'
import { boxTypes, type BillModule, type Box, type Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import { listFields, pageFields, pageRows, queryRows, searchRows } from '../lists.ts'
import type { Store } from '../store.ts'

const billListFields = {
  module_id: 'integer',
  ...listFields,
  device: 'integer',
  op_codes: 'list',
  box_id: 'integer?',
} as const

const schemeFields = {
  id: 'integer',
  module_id: 'integer',
  track_id: 'integer?',
  query_kind: 'integer',
  scheme_id: 'integer',
  fields: 'list',
  sub_detail: 'list',
  ...pageFields,
} as const

const recordFields = {
  bill_id: 'integer?',
  product_id: 'integer?',
  spec_id: 'integer?',
  module_id: 'integer?',
} as const

/** Tables that every module asks for at the same paths. */
const commonTables: Record<string, string> = {
  cost: 'common/cost',
  fee: 'common/fee',
  bill_sum: 'common/bill-sum-data',
  bank_info: 'common/bank-info-data',
  declare_sum: 'common/declare-sum-data',
  cust_spec: 'product/spec-cust',
}

/** What is no bill is searched by forms of its own. */
const areaSearchForms = { ...mailSearchForms, ...messageSearchForms }
const areaQuickFields: Record<number, typeof mailQuickFields> = {
  200: mailQuickFields,
  900: messageQuickFields,
}

export default (store: Store): Area => {
  const area: Area = {
    'box/get': call({ module_id: 'integer', parent_id: 'integer?' }, ({ body, account }) => {
      const module = findModule(body.module_id)
      const boxes = module.boxes.filter((box) => mayUseBox(account.user, module, box))
      const { parent_id } = body
      return boxes
        .filter((box) => parent_id === undefined || (box.parentId ?? -1) === parent_id)
        .map((box) => toWireBox(box, boxes))
    }),

    'query/fields': call(
      {
        module_id: 'integer',
        query_kind: 'integer',
        track_id: 'integer?',
        scheme_id: 'integer',
      },
      ({ body }) =>
        toWireScheme(
          areaSearchForms[body.query_kind] ?? findModule(body.module_id),
          body.query_kind,
        ),
    ),

    'query/quick-fields': call({ module_id: 'integer', query_kind: 'integer' }, ({ body }) =>
      (areaQuickFields[body.module_id] ?? quickFieldsOf(findModule(body.module_id))).map(
        ({ id, field }) => ({
          id,
          field_name: field.name,
          field_caption: field.caption.zh,
          query_kind: body.query_kind,
          query_detail_i_d: 0,
          table_type: 0,
          condition_type: 0,
          value_type: 1,
          fixed_value: '',
        }),
      ),
    ),
  }

  for (const [table, path] of Object.entries(commonTables)) {
    area[path] = call(recordFields, ({ body, account }) => {
      const module = body.module_id
        ? findModule(body.module_id)
        : billModules.find(({ tables }) => table in tables)
      return module ? rowsBelow(store.recordsOf(module), account.user, table, requireId(body)) : []
    })
  }

  for (const module of billModules) {
    const records = store.recordsOf(module)
    const path = (name: string) => `${module.module}/${name}`

    const listPage = (user: User, body: Record<string, unknown>) => {
      checkFields(body, billListFields)
      const { sort, op_codes, box_id } = body
      const box = module.boxes.find(({ id }) => id === box_id)
      if (box_id && !(box && mayUseBox(user, module, box))) {
        throw new Refusal(403, { zh: '没有这个箱子的权限', en: 'You may not open this box' })
      }
      const isAsked = askedOwners(user, module, op_codes)
      const rows = visibleRows(records, user).filter(
        (row) => isInBox(row, box) && isAsked(row.opcode),
      )
      const page = queryRows(rows, { ...body, sort: sort?.length ? sort : newestFirst(module) })
      return showPage(page, module, user)
    }

    const searchPage = (user: User, body: Record<string, unknown>) => {
      checkFields(body, schemeFields)
      const found = searchRecords(records, visibleRows(records, user), body)
      return showPage(queryRows(found, { ...body, sort: newestFirst(module) }), module, user)
    }

    area[path('query')] = freeCall(({ body, account }) =>
      'fields' in body ? searchPage(account.user, body) : listPage(account.user, body),
    )
    if (module.boxes.length) {
      area[path('batch-get')] = freeCall(({ body, account }) => listPage(account.user, body))
    }

    area[path('quick-query')] = call(
      {
        module_id: 'integer',
        query_kind: 'integer',
        value: 'text?',
        data: 'list?',
        ...pageFields,
      },
      ({ body, account }) => {
        const fields = quickFieldsOf(module)
        const conditions = body.data?.filter(isMap) ?? [{ id: null, value: body.value }]
        const found = conditions.reduce(
          (rows, { id, value }) => {
            const asked = id ? fields.filter((field) => field.id === id) : fields
            if (!asked.length || typeof value !== 'string') {
              throw malformedField('data', {
                zh: '快速查询字段及其文本的列表',
                en: 'a list of quick-search fields with their texts',
              })
            }
            return searchRows(
              rows,
              value,
              asked.map(({ field }) => field.name.toLowerCase()),
            )
          },
          visibleRows(records, account.user) as readonly Row[],
        )
        return showPage(pageRows(found.toReversed(), body, 0), module, account.user)
      },
    )

    area[path('get')] = call(
      {
        bill_id: 'integer?',
        product_id: 'integer?',
        type_kind: 'integer?',
        is_edit: 'flag?',
      },
      ({ body, account }) => {
        const row = findRecord(records, account.user, requireId(body))
        return row ? showRecord(row, module, account.user) : null
      },
    )

    for (const table of Object.keys(module.tables)) {
      if (commonTables[table] || /^image| /.test(table)) continue
      area[path(table.replace('_', '-'))] = call(recordFields, ({ body, account }) =>
        rowsBelow(records, account.user, table, requireId(body)),
      )
    }
  }
  return area
}

export function findModule(moduleId: number): BillModule {
  const found = billModules.find((module) => module.moduleId === moduleId)
  if (found) return found
  throw new Refusal(404, { zh: `没有模块 ${moduleId}`, en: `There is no module ${moduleId}` })
}

/** A product goes by another name for its id, and so do the rows below it. */
function requireId(body: {
  bill_id?: number | null
  product_id?: number | null
  spec_id?: number | null
}) {
  const id = body.bill_id ?? body.product_id ?? body.spec_id
  if (id !== undefined && id !== null) return id
  throw new Refusal(400, { zh: '缺少字段 bill_id', en: 'The field bill_id is missing' })
}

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
  requireModule(user, module)
  const isSeen = seenOwners(user, module)
  return records.all.filter(({ opcode }) => isSeen(opcode))
}

/** A record that the user may see, with all that it holds. */
export function findRecord(records: ModuleRecords, user: User, id: number): Row | undefined {
  const { module } = records
  requireModule(user, module)
  const row = records.find(id)
  if (!row || seenOwners(user, module)(row.opcode)) return row
  throw new Refusal(403, {
    zh: '没有查看这条记录的权限',
    en: 'You may not see this record',
  })
}

/** A page of a list as the user may see it. */
export function showPage(page: Page, module: BillModule, user: User): Page {
  const rows = page.rows.filter(isMap).map((row) => showRecord(row, module, user))
  return new Page(rows, page.rowCount, page.pageCount)
}

export function showRecord(row: Row, module: BillModule, user: User): Row {
  const hidden = hiddenColumns(user, module.main.forms[0]?.fields ?? [])
  const added = module.forUser?.(row, hasRight(user, module.editRight))
  return Object.assign({}, without(row, hidden), added)
}

export function rowsBelow(records: ModuleRecords, user: User, table: string, id: number): Row[] {
  const head = findRecord(records, user, id)
  if (!head) return []
  const group = records.module.main.sub.find(({ name }) => name === table)
  const hidden = hiddenColumns(user, group?.forms[0]?.fields ?? [])
  return records.rowsOf(table, head).map((row) => without(row, hidden))
}

const newestFirst = ({ idField }: BillModule) => [{ field_name: idField, order: 1 }]

const mayUseBox = (user: User, module: BillModule, { forEditors }: Box) =>
  !forEditors || hasRight(user, module.editRight)

function isInBox(row: Row, box: Box | undefined): boolean {
  const isTrash = row.status === '1'
  if (isTrash !== (box?.type === 'trash')) return false
  const fits = (values: string[] | undefined, status: unknown) =>
    !values || values.includes(`${status}`)
  return (
    fits(box?.approval, row.approvestatus) &&
    fits(box?.execution, row.execstatus) &&
    (box?.holds?.(row) ?? true)
  )
}

function toWireBox({ id, type, name, approval, execution, parentId }: Box, boxes: Box[]) {
  const quoted = (values: string[] = []) => values.map((value) => `'${value}'`).join(',')
  return {
    box_id: id,
    box_type: boxTypes[type],
    box_name: name.zh,
    condition_sql: '',
    approve_status_value: quoted(approval),
    exec_status_value: quoted(execution),
    parent_id: parentId ?? -1,
    has_child: boxes.some((other) => other.parentId === id),
    box_value: 0,
  }
}

const quickFieldsOf = (module: BillModule) =>
  module.quickFields.flatMap((name, index) => {
    const field = module.main.forms[0]?.fields.find((other) => other.name.toLowerCase() === name)
    return field ? [{ id: module.moduleId * 100 + index + 1, field }] : []
  })
