// Takes what an edit page sends: the edit record of a bill with those of the tables below it.
import { randomUUID } from 'node:crypto'
import { isMap, malformedField, Refusal } from '../calls.ts'
import { columnsOf, type Field, type FormGroup } from '../data/forms/form.ts'
import { groupsOf } from '../data/forms/index.ts'
import { lackingIn, pictureOf } from '../data/modules/goods.ts'
import { customTable, directoryTable, fileTable, type Row } from '../data/modules/module.ts'
import { withProduct } from '../data/modules/product.ts'
import type { User } from '../data/users.ts'
import { formatDateTime } from '../texts.ts'
import {
  checkKeys,
  checkRequired,
  modes,
  readFields,
  readPairs,
  type EditRecord,
} from './edit-fields.ts'
import { issueNumbers, nextNumber } from './numbers.ts'
import type { ModuleRecords } from './records.ts'

const recordKeys = ['edit_mode', 'id', 'row_id', 'fields', 'custom_fields', 'log_info']

/** What a row may say although its form has no such field. */
const besideTheForm = ['edit_mode', 'custid', 'opcode', 'opname', 'contacttime', 'product_rec_guid']

/** What customers call the goods. A company adds the form, and its rows come with those of the goods. */
const CUSTOMER_NAMES = 'cust_spec'
const customerNames = ({ customForms }: FormGroup) =>
  customForms.map(({ kind }) => kind).filter((kind) => kind === CUSTOMER_NAMES)

/** Only the server writes these. */
const keptByServer = [
  'approvestatus',
  'execstatus',
  'approveflowid',
  'status',
  'createtime',
  'createdate',
]

export const goneRecord = () =>
  new Refusal(404, { zh: '记录已被他人删除', en: 'Somebody has deleted the record' }, {})

/** One save: what is changed is written when all of it has been found to be right. */
export class RecordSave {
  readonly head: Row
  /** The pictures of products that were added to the lines. */
  readonly pictures: Row[] = []
  private tables: Map<string, Row[]>
  readonly stored: Row | undefined

  constructor(
    private records: ModuleRecords,
    private user: User,
    id: number,
    /** What goods can be; without them it is about none. */
    private products?: ModuleRecords,
  ) {
    this.stored = records.find(id)
    if (id > 0 && !this.stored) throw goneRecord()
    this.head = Object.assign({}, this.stored ?? this.makeHead())
    // What is made from the head must not follow its changes, and a new record begins without rows.
    const { tablesOfGoods = [] } = records.module
    const kept = groupsOf(this.main).filter(({ name }) => !tablesOfGoods.includes(name))
    const names = kept.flatMap((group) => [group.name, ...customerNames(group)])
    this.tables = new Map(names.map((name) => [name, this.storedRows(name)]))
  }

  change(data: EditRecord) {
    const { main } = this
    const blocks = main.sub.map(({ name }) => name)
    if (main.forms.some(({ presets }) => presets)) blocks.push('preset')
    checkKeys(data, [...recordKeys, 'customize_table', 'customize_form', ...blocks], 'data')
    if (data.edit_mode !== modes.unchanged) this.changeHead(data)
    if (data.preset !== undefined) this.changePresets(data.preset)
    for (const group of main.sub) {
      this.changeRows(group, data[group.name])
      this.followHead(group)
    }
    for (const { table_id, data: entries } of listOf(data.customize_table, 'customize_table')) {
      this.changeCustomRows(customTable(table_id), entries)
    }
    for (const { name, object } of listOf(data.customize_form, 'customize_form')) {
      if (name === CUSTOMER_NAMES) {
        throw malformedField(name, {
          zh: '规格行中的表',
          en: 'a table in the row of a specification',
        })
      }
      for (const block of listOf(object, `${name}`)) this.changeCustomForm(`${name}`, block)
    }
    Object.assign(this.head, this.records.module.summaryOf?.(this.rowsOf, this.head))
  }

  /** An answer to the record is a row below it. */
  changeAnswer(answers: FormGroup, id: number, data: EditRecord) {
    const { customize_table: _, ...answer } = data
    this.changeRows(answers, { data: [{ ...answer, id }] })
  }

  write() {
    this.records.put(this.head)
    for (const [name, rows] of this.tables) this.records.putRows(name, this.head, rows)
  }

  readonly rowsOf = (table: string): Row[] => this.tables.get(table) ?? this.storedRows(table)

  private get main() {
    return this.records.module.main
  }

  private storedRows(table: string) {
    return this.stored ? this.records.rowsOf(table, this.stored) : []
  }

  private makeHead(): Row {
    const { idField, timeField } = this.records.module
    return {
      [idField]: this.records.nextId,
      approvestatus: '0',
      execstatus: '0',
      approveflowid: 0,
      status: '0',
      isautono: '1',
      opcode: this.user.code,
      opname: this.user.name,
      [timeField]: formatDateTime(Date.now()),
    }
  }

  private changeHead(data: EditRecord) {
    const { idField } = this.records.module
    const fields = fieldsOf(this.main)
    const values = readFields(data, fields, this.user)
    const { head } = this
    for (const name of [idField, ...keptByServer]) delete values[name]
    Object.assign(head, values)
    // Whoever makes a record looks after it, also where nobody says so.
    if (!head.opcode) Object.assign(head, { opcode: this.user.code, opname: this.user.name })
    issueNumbers(this.records, head, fields)
    checkRequired(fields, head, this.user)
  }

  private changePresets(preset: unknown) {
    if (!isMap(preset) || !Number.isInteger(preset.kind)) {
      throw malformedField('preset', { zh: '类型和字段', en: 'a kind and its fields' })
    }
    const { ____preset_attribute_data: before } = this.head
    const values = readPairs(preset.fields, 'preset')
    this.head.____preset_attribute_data = { ...(isMap(before) && before), ...values }
  }

  /** Carries out what is asked for a table, and for the tables below each of its rows. */
  private changeRows(group: FormGroup, block: unknown, above: Row = {}) {
    if (block === undefined) return
    if (!group.forms.length && isMap(block)) return this.changeFiles(block)
    const fields = fieldsOf(group)
    const column = `${group.idField ?? group.structure.id_field_name ?? 'id'}`.toLowerCase()
    const rows = this.rowsById(group.name, column)
    const goneNumbers = this.records.goneNumbersOf(this.head)
    const names = customerNames(group)
    const below = [...group.sub.map(({ name }) => name), ...names]
    const keys = [...recordKeys, 'module_product_image', ...below]
    const owner = group.parent && { [group.parent]: above.id }
    for (const entry of listOf(isMap(block) ? block.data : block, group.name)) {
      checkKeys(entry, keys, group.name)
      const before = rows.get(Number(entry.id))
      if (before && entry.edit_mode === modes.remove) this.removeBelow(group, before)
      const id = this.changeRow(rows, entry, column, (values) => {
        // Pictures have no form: they are kept as they come.
        const read = fields.length ? readFields(inForm(entry, fields), fields, this.user) : values
        const { productid, specid } = read
        const picture = productid && { __product_image_url: pictureOf(Number(productid), specid) }
        const isOfGoods = group.name === 'product'
        const lacking = isOfGoods && this.lackingOf(fields, read, before)
        return Object.assign(read, owner, picture, lacking)
      })
      const row = rows.get(id)
      if (row && group.master) row[group.master] = this.head[this.records.module.idField]
      if (row && group.name === 'spec') {
        row.__product_image_url = pictureOf(Number(row.productid), id)
        const numbers = new Set([...numbersIn(rows), ...goneNumbers])
        row.specno ||= nextNumber(`${this.head.goodscode}-*`, numbers)
      }
      if (before && group.name === 'spec' && before.specno !== row?.specno) {
        goneNumbers.add(`${before.specno}`)
      }
      if (row) checkRequired(fields, row, this.user)
      for (const child of group.sub) {
        this.changeRows(child, entry[child.name], row)
        if (row && child.fromParent) this.followParent(child, row)
      }
      for (const name of names) {
        const form = entry[name]
        if (isMap(form)) this.changeCustomForm(name, form)
      }
      const pictures = listOf(entry.module_product_image, 'module_product_image')
      if (row && pictures.length) rows.set(id, this.takePictures(row, id, pictures))
    }
    this.tables.set(group.name, [...rows.values()])
  }

  /** What rows leave open is what the record says, and what nobody has changed in them goes on being the same. */
  private followHead({ name, idField = 'id', fromHead }: FormGroup) {
    if (!fromHead) return
    const { head, stored } = this
    const known = new Map(this.storedRows(name).map((row) => [row[idField], row]))
    const rows = this.rowsOf(name).map((row) => {
      const before = known.get(row[idField])
      const follows = (column: string) =>
        !row[column] || (before?.[column] === row[column] && row[column] === stored?.[column])
      const common = fromHead.filter(follows)
      return { ...row, ...Object.fromEntries(common.map((column) => [column, head[column]])) }
    })
    this.tables.set(name, rows)
  }

  /** Rows that tell something of the one above them go on telling the truth when that one changes. */
  private followParent({ name, parent = '', fromParent = [] }: FormGroup, above: Row) {
    const told = Object.fromEntries(fromParent.map((column) => [column, above[column]]))
    const rows = this.rowsOf(name).map((row) =>
      row[parent] === above.id ? { ...row, ...told } : row,
    )
    this.tables.set(name, rows)
  }

  /** What changed goods leave to their product; what was known of other ones doesn't count. */
  private lackingOf(fields: Field[], changes: Row, before: Row = {}): Row {
    const { productid = before.productid, specid = before.specid } = changes
    const row = specid === before.specid ? { ...before, ...changes } : changes
    const product = this.products?.find(Number(productid))
    if (!product) return {}
    const specs = this.products?.rowsOf('spec', product) ?? []
    const spec = specs.find(({ productspecid }) => productspecid === specid) ?? {}
    return lackingIn(row, withProduct(spec, product), columnsOf(fields))
  }

  /** A picture that a product has in this bill alone is found by an id that only this row has. */
  private takePictures(row: Row, id: number, pictures: EditRecord[]): Row {
    const isOfProduct = ({ fields }: EditRecord) => isMap(fields) && Number(fields.productid) > 0
    const ownId = row._imageid ?? this.records.module.moduleId * 1e9 + id
    for (const picture of pictures) {
      const _imageid = isOfProduct(picture) ? ownId : undefined
      this.pictures.push({ ...picture, _imageid })
    }
    return pictures.some(isOfProduct) ? { ...row, _imageid: ownId } : row
  }

  /** Rows below others name them by their guid, or by their id in the field that is there for it. */
  private removeBelow(group: FormGroup, { id, recguid }: Row) {
    for (const { name, parent } of group.sub) {
      const isKept = (row: Row) =>
        parent ? row[parent] !== id : !recguid || row.recguid !== recguid
      this.tables.set(name, this.rowsOf(name).filter(isKept))
    }
    for (const name of customerNames(group)) {
      const isKept = ({ masterguid }: Row) => !recguid || masterguid !== recguid
      this.tables.set(name, this.rowsOf(name).filter(isKept))
    }
  }

  /** Answers the id of the row, which a new one gets here. */
  private changeRow(
    rows: Map<number, Row>,
    { edit_mode, id: sentId, fields }: EditRecord,
    column: string,
    read: (values: Row) => Row,
  ): number {
    const values = isMap(fields) ? { ...fields } : {}
    const id = Number(sentId ?? values[column] ?? 0)
    // A picture that was changed is put in once more.
    if (edit_mode === modes.add && !rows.has(id)) {
      const newId = this.records.newRowId(this.head)
      rows.set(newId, { ...read(values), [column]: newId })
      return newId
    }
    if (edit_mode === modes.unchanged) return id
    if (!rows.has(id)) throw goneRecord()
    if (edit_mode === modes.remove) rows.delete(id)
    else rows.set(id, Object.assign({}, rows.get(id), read(values), { [column]: id }))
    return id
  }

  private rowsById(table: string, column: string) {
    const byId = new Map(this.rowsOf(table).map((row) => [Number(row[column]), row]))
    this.records.noteRowIds(this.head, byId.keys())
    return byId
  }

  private changeFiles({ file_id, data, directory }: EditRecord) {
    const name = fileTable(file_id)
    const files = this.rowsById(name, 'id')
    this.changeDirectories(directoryTable(file_id), directory, files)
    for (const entry of listOf(data, 'data')) {
      this.changeRow(files, entry, 'id', (file) => {
        // A copy names the file that it is one of.
        const guid = file.guid || randomUUID()
        return { ...file, guid, type: entry.file_type }
      })
    }
    this.tables.set(name, [...files.values()])
  }

  /** Files go with their directory when it gets another name, and lie in none when it is gone. */
  private changeDirectories(name: string, entries: unknown, files: Map<number, Row>) {
    const directories = this.rowsById(name, 'filedirid')
    for (const entry of listOf(entries, 'directory')) {
      checkKeys(entry, ['edit_mode', 'fields'], 'directory')
      const values = isMap(entry.fields) ? entry.fields : {}
      const before = directories.get(Number(values.filedirid))?.dirname
      this.changeRow(directories, entry, 'filedirid', (fields) => fields)
      const catalog = entry.edit_mode === modes.remove ? '' : values.dirname
      for (const [id, file] of files) {
        if (before && file.catalog === before) files.set(id, { ...file, catalog })
      }
    }
    this.tables.set(name, [...directories.values()])
  }

  private changeCustomRows(name: string, entries: unknown) {
    const rows = this.rowsById(name, 'propertyid')
    for (const entry of listOf(entries, 'customize_table')) {
      this.changeRow(rows, entry, 'propertyid', () => readPairs(entry.fields, 'fields'))
    }
    this.tables.set(name, [...rows.values()])
  }

  private changeCustomForm(name: string, block: EditRecord) {
    if ('file_id' in block) return this.changeFiles(block)
    const rows = this.rowsById(name, 'id')
    for (const entry of listOf(block.data, name)) {
      this.changeRow(rows, entry, 'id', (values) => values)
    }
    this.tables.set(name, [...rows.values()])
  }
}

function inForm(entry: EditRecord, form: Field[]): EditRecord {
  const names = new Set(form.map(({ name }) => name.toLowerCase()))
  const isKept = ([name]: [string, unknown]) => !besideTheForm.includes(name) || names.has(name)
  const { fields } = entry
  if (!isMap(fields)) return entry
  return { ...entry, fields: Object.fromEntries(Object.entries(fields).filter(isKept)) }
}

const numbersIn = (specifications: Map<number, Row>) =>
  [...specifications.values()].map(({ specno }) => `${specno}`)

const fieldsOf = ({ forms }: FormGroup) => forms.find(({ style }) => style === 1)?.fields ?? []

function listOf(entries: unknown, name: string): EditRecord[] {
  if (entries === undefined) return []
  if (Array.isArray(entries) && entries.every(isMap)) return entries
  throw malformedField(name, { zh: '编辑记录的列表', en: 'a list of edit records' })
}
