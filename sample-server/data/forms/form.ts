import type { Fields } from '../../calls.ts'
import type { Text } from '../../texts.ts'

/** A record as the wire has it, its names in lower case. */
export type Row = Record<string, unknown>

/** The headings between the fields of a form. */
export const groupNames: Text[] = [
  { zh: '联系方式', en: 'Contact details' },
  { zh: '交易条件', en: 'Terms of trade' },
  { zh: '报关信息', en: 'Customs' },
  { zh: '价格', en: 'Prices' },
  { zh: '包装', en: 'Packing' },
  { zh: '条款', en: 'Terms' },
  { zh: '运输', en: 'Transport' },
  { zh: '类型', en: 'Types' },
  { zh: '列', en: 'Columns' },
  { zh: '记录', en: 'Records' },
  { zh: '控件', en: 'Controls' },
  { zh: '页面', en: 'Set by pages' },
  { zh: '错误', en: 'Mistakes' },
]

/** A field definition as the wire has it. */
export interface FieldDefinition {
  field_name: string
  field_caption: string
  dict_name: string
  data_type: number
  sys_type: string
  editor_Type: string
  length: number
  precision: number
  required: boolean
  validation: string
  default_value: string
  is_readonly: boolean
  is_visible: boolean
  is_custom: boolean
  control_type: number
  control_string: string
  parent_field_name: string
  parent_dict_field_name: string
  scheme_id: number
}

export interface Field {
  name: string
  caption: Text
  /** The group of the layout that it stands in. */
  group: string
  /** The code of the right without which a user neither sees the field nor what it holds. */
  right?: number
  definition: Partial<FieldDefinition>
}

export type FieldOptions = Partial<FieldDefinition> & Partial<Pick<Field, 'group' | 'right'>>

/** The columns of the server's database that a kind of field is kept in. */
const kinds = {
  text: { sys_type: 'nvarchar', data_type: 1, length: 100 },
  memo: { sys_type: 'nvarchar(max)', data_type: 2 },
  int: { sys_type: 'int', data_type: 3 },
  decimal: { sys_type: 'decimal', data_type: 4, precision: 2 },
  weight: { sys_type: 'decimal', data_type: 4, precision: 3 },
  date: { sys_type: 'datetime', data_type: 5, control_type: 31 },
  dateTime: { sys_type: 'datetime', data_type: 5, control_type: 40 },
  flag: { sys_type: 'bit', data_type: 6 },
  image: { sys_type: 'image', data_type: 7 },
  user: { sys_type: 'nvarchar', data_type: 12 },
} satisfies Record<string, Partial<FieldDefinition>>

export type FieldKind = keyof typeof kinds

/** Whether a field means a day, whatever time of it is kept. */
export const isDay = ({ definition }: Field) => definition.control_type === kinds.date.control_type

export const field = (
  kind: FieldKind,
  name: string,
  zh: string,
  en: string,
  { group = '', right, ...options }: FieldOptions = {},
): Field => ({
  name,
  caption: { zh, en },
  group,
  right,
  definition: { ...kinds[kind], ...options },
})

/** What a record has and no form shows. */
export const hidden = (kind: FieldKind, ...names: string[]) =>
  names.map((name) => field(kind, name, name, name, { is_visible: false }))

/** The names that records have for the fields. */
export const columnsOf = (fields: Field[]) => fields.map(({ name }) => name.toLowerCase())

/** Chosen from a dictionary; the record keeps the key. */
export const choice = (
  name: string,
  zh: string,
  en: string,
  dictionary: string,
  options: FieldOptions = {},
) => field('text', name, zh, en, { dict_name: dictionary, ...options })

/** Whether records keep a key there, which nobody would type. */
export const holdsKey = ({ definition: { dict_name = '' } }: Field) =>
  !!dict_name && !dict_name.endsWith('Fast')

/** A record chosen for its name: the field with the underscore takes its key. */
export const record = (...choiceOfRecord: Parameters<typeof choice>) => {
  const [name, zh, en] = choiceOfRecord
  return [choice(...choiceOfRecord), field('int', `_${name}`, zh, en, { is_visible: false })]
}

export interface Form {
  id: number
  /** 0: in lists, 1: to view and to edit, 2 and 3: to edit and to view a row on a page of its own. */
  style: number
  /** 0: of the module itself, 1: of a customised table, 2: of a customised form. */
  kind: number
  fields: Field[]
  /** Otherwise each field has its place. */
  layout?: ListLayout
  /** The fields that always stay in sight, by their names. */
  overview?: string[]
  /** Fields that only records of a kind have. */
  presets?: PresetGroup[]
}

interface PresetGroup {
  kind: number
  fields: Field[]
}

/** The fields that a list shows, by their names: the lines of a card, and the columns of a table. */
interface ListLayout {
  card: string[][]
  columns: string[]
}

/** A table of a module: the head of its bills, or what belongs to each of them. */
export interface FormGroup {
  name: string
  caption: Text
  forms: Form[]
  sub: FormGroup[]
  /** The field with a row's id, if that isn't "id" and the structure doesn't name it. */
  idField?: string
  /** The field with the id of the record that a row belongs to. */
  master?: string
  /** The field with the id of the row that it stands below. */
  parent?: string
  /** The fields that a row takes over from that one. */
  fromParent?: string[]
  /** The fields in which its rows follow the record, unless they have something of their own there. */
  fromHead?: string[]
  /** What the company has added to the module. */
  customTables: CustomTable[]
  customForms: CustomForm[]
  /** What else the structure tells of it, as the wire has it. */
  structure: Record<string, unknown>
  /** The module has a second structure, which alone tells of it: that of its reports. */
  isReported?: boolean
  /** The app knows of it: no structure tells. */
  isImplied?: boolean
  /** What the bills of the sample company have in it. */
  rows?: RowsOf
  /** Where the app asks for the rows, if that isn't the module's name and the table's; none: it never does. */
  path?: string | null
  /** What it says then, the id first, if that isn't "bill_id". */
  request?: Fields
}

/** The rows that belong to a record; some follow from its goods, which people may have written. */
export type RowsOf = (head: Row, goods?: Row[]) => Row[]

export interface CustomTable {
  id: number
  name: string
  /** 1: rows below each other, 2: one card. */
  showMode: 1 | 2
  fields: Field[]
  rows?: RowsOf
}

export interface CustomForm {
  id: number
  kind: 'attachment' | 'image' | 'bank_info' | 'declare_sum' | 'data_link' | 'cust_spec'
  caption: string
  fields: Field[]
  /** What else the structure tells of it, as the wire has it. */
  structure?: Record<string, unknown>
  rows?: RowsOf
  path?: string
  request?: Fields
}

interface FormOptions {
  styles?: number[]
  /** What lists show of its records. */
  list?: ListLayout
  /** What pages always show of a record. */
  overview?: string[]
  presets?: PresetGroup[]
}

/** The list and the edit form of a table with the same fields; without fields the group has no form. */
export const formGroup = (
  name: string,
  caption: Text,
  firstId: number,
  fields: Field[],
  { styles = [0, 1], list, overview, presets, ...more }: Partial<FormGroup> & FormOptions = {},
): FormGroup => ({
  name,
  caption,
  forms: fields.length
    ? styles.map((style) => ({
        id: firstId + style,
        style,
        kind: 0,
        fields,
        ...(style ? { overview, presets } : list && { layout: list }),
      }))
    : [],
  sub: [],
  customTables: [],
  customForms: [],
  structure: {},
  ...more,
})

export interface ModuleForms {
  moduleId: number
  /** The module's part of the paths. */
  module: string
  /** Paths that are called otherwise. */
  pathNames?: Record<string, string>
  main: FormGroup
  /** Forms that the module's structure doesn't tell of. */
  others?: FormGroup[]
  /**
   * What others have answered to a record, such as suppliers to an inquiry: records that have a structure of their own, and
   * are asked for by the one that they belong to.
   */
  answers?: FormGroup
}

/** Where a module answers what all modules do. */
export const pathOf = (
  { module, pathNames }: Omit<ModuleForms, 'main' | 'moduleId'>,
  name: string,
) => pathNames?.[name] ?? `${module}/${name}`

export function toDefinition({ name, caption, definition }: Field): FieldDefinition {
  return {
    field_name: name,
    field_caption: caption.zh,
    dict_name: '',
    data_type: 0,
    sys_type: '',
    editor_Type: 'EditorType.etAuto',
    length: 0,
    precision: 0,
    required: false,
    validation: '',
    default_value: '',
    is_readonly: false,
    is_visible: true,
    is_custom: false,
    control_type: 0,
    control_string: '',
    parent_field_name: '',
    parent_dict_field_name: '',
    scheme_id: -1,
    ...definition,
  }
}
