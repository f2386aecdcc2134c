// Takes what an edit page sends: the edit record of a bill with those of the tables below it.
import { isMap, malformedField, Refusal } from '../calls.ts'
import type { Field, FormGroup } from '../data/forms/form.ts'
import { groupsOf } from '../data/forms/index.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { pictureOf, picturesOf } from '../data/modules/trade-bills.ts'
import type { User } from '../data/users.ts'
import { formatDateTime } from '../texts.ts'
import { issueNumber } from './numbers.ts'
import type { ModuleRecords } from './records.ts'
import { mayUseField } from './rights.ts'

/** What the edit records ask for. */
const modes = { unchanged: -1, add: 1, change: 2, remove: 3 }

type EditRecord = Record<string, unknown>

const recordKeys = ['edit_mode', 'id', 'row_id', 'fields', 'custom_fields', 'log_info']
/** Files spell one of them otherwise. */
const rowKeys = [...recordKeys, 'file_type', 'log_Info', 'comment']
/** What every bill may carry besides its own tables. */
const commonBlocks = ['customize_table', 'customize_form', 'preset', 'module_product_image']

/** Only the server writes these. */
const keptByServer = [
  'approvestatus',
  'execstatus',
  'approveflowid',
  'status',
  'createtime',
  'createdate',
  'editno',
]

export function saveRecord(records: ModuleRecords, user: User, id: number, data: EditRecord): Row {
  const { module } = records
  const { main } = module
  checkKeys(data, [...recordKeys, ...commonBlocks, ...main.sub.map(({ name }) => name)], 'data')
  const stored = records.find(id)
  if (id > 0 && !stored) throw goneRecord()

  const head = Object.assign({}, stored ?? newHead(records, user))
  // What is made from the head must not follow its changes, and a new record begins without rows.
  const tables: Tables = new Map(
    groupsOf(main).map(({ name }) => [name, stored ? records.rowsOf(name, stored) : []]),
  )
  if (data.edit_mode !== modes.unchanged) changeHead(records, head, stored, data, user)
  for (const group of main.sub) {
    if (data[group.name] !== undefined)
      changeRows(tables, head, module, group, data[group.name], user)
  }
  for (const table of customTables(data)) {
    const name = customTable(table.table_id)
    tables.set(name, changeCustomRows(stored ? records.rowsOf(name, stored) : [], table.data))
  }
  const goods = tables.get('product')
  if (goods) Object.assign(head, picturesOf(goods))

  records.put(head)
  for (const [name, rows] of tables) records.putRows(name, head, rows)
  return head
}

type Tables = Map<string, Row[]>

/** The name under which the rows of a customised table are kept. */
export const customTable = (id: unknown) => `custom ${id}`

function changeHead(
  records: ModuleRecords,
  head: Row,
  stored: Row | undefined,
  data: EditRecord,
  user: User,
) {
  const { idField, numberField, main } = records.module
  const fields = fieldsOf(main)
  const values = readFields(data, fields, user)
  if (stored && values.editno !== undefined && values.editno !== stored.editno) {
    throw new Refusal(
      409,
      {
        zh: `${stored[numberField]} 已被他人修改，请刷新后重试`,
        en: `Somebody has changed ${stored[numberField]} in the meantime`,
      },
      {},
    )
  }
  for (const name of [idField, ...keptByServer]) delete values[name]
  Object.assign(head, values, { editno: Number(head.editno ?? 0) + 1 })
  issueNumber(records, head)
  checkRequired(fields, head, user)
}

const newHead = (records: ModuleRecords, user: User): Row => ({
  [records.module.idField]: records.nextId,
  approvestatus: '0',
  execstatus: '0',
  approveflowid: 0,
  status: '0',
  isautono: '1',
  opcode: user.code,
  opname: user.name,
  [records.module.timeField]: formatDateTime(Date.now()),
})

/** Carries the edit records of a table out, with those of the tables below its rows. */
function changeRows(
  tables: Tables,
  head: Row,
  module: BillModule,
  group: FormGroup,
  block: unknown,
  user: User,
) {
  const entries = isMap(block) ? block.data : block
  if (!Array.isArray(entries) || !entries.every(isMap)) throw badBlock(group.name)
  const idColumn = `${group.structure.id_field_name ?? 'id'}`.toLowerCase()
  const rows = new Map((tables.get(group.name) ?? []).map((row) => [Number(row[idColumn]), row]))
  const fields = fieldsOf(group)
  const below = group.sub.map(({ name }) => name)
  for (const entry of entries) {
    checkKeys(entry, [...rowKeys, ...commonBlocks, ...below], group.name)
    const { edit_mode } = entry
    const changes = asMap(entry.fields)
    const id = Number(entry.id ?? changes[idColumn] ?? 0)
    if ((edit_mode === modes.change || edit_mode === modes.remove) && !rows.has(id))
      throw goneRecord()
    if (edit_mode === modes.remove) rows.delete(id)
    if (edit_mode === modes.add || edit_mode === modes.change) {
      const key =
        edit_mode === modes.add
          ? Math.max(Number(head[module.idField]) * 1000, ...rows.keys()) + 1
          : id
      // Files have no form: they are kept as they come.
      const values = fields.length ? readFields(entry, fields, user) : changes
      const row: Row = Object.assign({}, rows.get(key), values, { [idColumn]: key })
      if (group.master) row[group.master] = head[module.idField]
      if (row.productid) row.__product_image_url = pictureOf(Number(row.productid))
      checkRequired(fields, row, user)
      rows.set(key, row)
    }
    for (const child of group.sub) {
      if (entry[child.name] !== undefined)
        changeRows(tables, head, module, child, entry[child.name], user)
    }
  }
  tables.set(group.name, [...rows.values()])
}

function customTables({ customize_table = [] }: EditRecord) {
  if (Array.isArray(customize_table) && customize_table.every(isMap)) return customize_table
  throw badBlock('customize_table')
}

/** The values of customised tables come as pairs. */
function changeCustomRows(stored: Row[], entries: unknown): Row[] {
  if (!Array.isArray(entries) || !entries.every(isMap)) throw badBlock('customize_table')
  const rows = new Map(stored.map((row) => [Number(row.propertyid), row]))
  for (const { id, edit_mode, fields } of entries) {
    if (edit_mode === modes.remove) rows.delete(Number(id))
    if (edit_mode === modes.remove || !Array.isArray(fields)) continue
    const key = edit_mode === modes.add ? Math.max(0, ...rows.keys()) + 1 : Number(id)
    const values = fields.filter(isMap).map(({ name, value }) => [`${name}`.toLowerCase(), value])
    rows.set(key, { ...rows.get(key), ...Object.fromEntries(values), propertyid: key })
  }
  return [...rows.values()]
}

const fieldsOf = ({ forms }: FormGroup) => forms.find(({ style }) => style === 1)?.fields ?? []

const asMap = (value: unknown) => (isMap(value) ? value : {})

/** The values by their columns; refuses a field that the form doesn't have or that holds something else. */
function readFields(record: EditRecord, fields: Field[], user: User): Row {
  const { fields: ordinary, custom_fields = [] } = record
  if (!isMap(ordinary)) throw malformedField('fields', { zh: '对象', en: 'an object' })
  if (!Array.isArray(custom_fields))
    throw malformedField('custom_fields', { zh: '列表', en: 'a list' })
  const customs = custom_fields.filter(isMap).map(({ name, value }) => [`${name}`, value] as const)
  const row: Row = {}
  for (const [isCustom, entries] of [
    [false, Object.entries(ordinary)],
    [true, customs],
  ] as const) {
    for (const [name, value] of entries) {
      const column = name.toLowerCase()
      const field = fields.find((other) => other.name.toLowerCase() === column)
      if (!field || !!field.definition.is_custom !== isCustom) {
        throw new Refusal(400, {
          zh: `表单没有字段 ${name}`,
          en: `The form has no field ${name}`,
        })
      }
      if (!mayUseField(user, field)) continue
      checkValue(field, value)
      row[column] = value
    }
  }
  return row
}

function checkValue({ name, caption, definition }: Field, value: unknown) {
  const isNumber = ['int', 'decimal', 'percentage', 'mark'].includes(definition.sys_type ?? '')
  if (isNumber && !definition.is_custom && typeof value !== 'number') {
    throw malformedField(name, { zh: '数字', en: 'a number' })
  }
  if (!isNumber && value !== null && typeof value !== 'string') {
    throw malformedField(name, { zh: '文本', en: 'a text' })
  }
  const { length = 0 } = definition
  if (length && typeof value === 'string' && value.length > length) {
    throw new Refusal(400, {
      zh: `${caption.zh}不能超过 ${length} 个字符`,
      en: `${caption.en} has more than ${length} characters`,
    })
  }
}

function checkRequired(fields: Field[], row: Row, user: User) {
  const missing = fields.find((field) => {
    const value = row[field.name.toLowerCase()] ?? ''
    const isEmpty = value === '' || (value === 0 && field.definition.sys_type === 'int')
    return isEmpty && field.definition.required && mayUseField(user, field)
  })
  if (!missing) return
  throw new Refusal(
    400,
    {
      zh: `请填写${missing.caption.zh}（${missing.name}）`,
      en: `Please fill in ${missing.caption.en} (${missing.name})`,
    },
    {},
  )
}

function checkKeys(map: EditRecord, known: string[], where: string) {
  const stranger = Object.keys(map).find((name) => !known.includes(name))
  if (stranger === undefined) return
  throw new Refusal(400, {
    zh: `${where} 中没有 ${stranger}`,
    en: `There is no ${stranger} in ${where}`,
  })
}

const badBlock = (name: string) =>
  malformedField(name, { zh: '编辑记录的列表', en: 'a list of edit records' })

export const goneRecord = () =>
  new Refusal(404, { zh: '记录已被他人删除', en: 'Somebody has deleted the record' }, {})
