import { markRaw } from 'vue'
import { isJsonMap, isTrue, textOf, type JsonMap } from '@/core/json'
import { logMessage } from '@/core/log'
import { locale, localizeServerText } from '@/core/translations'
import type { MemberScope } from '@/dict/users/member-scope'
import {
  controlTypes,
  editorTypes,
  fieldDataTypes,
  fieldTypes,
  type ControlType,
  type EditorType,
  type FieldDataType,
  type FieldType,
} from './types'

const sqlTypes: Record<string, FieldType> = {
  char: 'ftBool',
  bit: 'ftBool',
  varchar: 'ftString',
  nvarchar: 'ftString',
  int: 'ftInt',
  bigint: 'ftInt',
  mark: 'ftInt',
  decimal: 'ftFloat',
  percentage: 'ftFloat',
  permillage: 'ftFloat',
  datetime: 'ftDateTime',
  image: 'ftImage',
  'varchar(max)': 'ftText',
  'nvarchar(max)': 'ftText',
}

/** Numbers are 0 from the start, and flags off. */
const typesWithZero = ['int', 'decimal', 'bit', 'char']

const typesToChoose = ['ftBool', 'ftString', 'ftText', 'ftMemo', 'ftInt']

/** Fields that choose records though they name no dictionary. */
const recordDictionaries: Partial<
  Record<FieldDataType, Pick<FieldDefinition, 'dict_name' | 'editorType'>>
> = {
  dtUser: { dict_name: 'DictUser', editorType: 'etDict' },
  dtUsers: { dict_name: 'DictUser', editorType: 'etDictMulti' },
  dtCustomer: { dict_name: 'DictCustFast', editorType: 'etDict' },
  dtProduct: { dict_name: 'DictInputProduct', editorType: 'etDict' },
  dtMaterial: { dict_name: 'DictInputMaterial', editorType: 'etDict' },
}

const units: Partial<Record<FieldDataType, string>> = { dtPercentage: '(%)', dtThousandth: '(‰)' }

/**
 * What the server says about a field, read once for all records of its form. What is wrong in it is told in the log and
 * takes its default.
 */
export class FieldDefinition {
  field_name: string
  /** The name in the data of a record. */
  readonly dataKey: string
  field_caption: string
  /** The dictionary that the field takes its values from; empty for none. */
  dict_name: string
  fieldType: FieldType
  dataType: FieldDataType
  editorType: EditorType
  controlType: ControlType
  /** What the control needs to know, such as the rule of an automatic number. */
  control_string: string
  /** The most characters; 0 for any number of them. */
  length: number
  /** The decimals of a number; 0 where it is not told how many it may have. */
  precision: number
  required: boolean
  validation: string
  /** As the server writes it. */
  default_value: string
  is_readonly: boolean
  is_visible: boolean
  /** Whether the company added the field itself. */
  is_custom: boolean
  /** The field whose value limits what the dictionary offers. */
  parent_field_name: string
  parent_dict_field_name: string
  scheme_id: number
  /** Whom a field for users offers. Only the company's own fields limit it, and pages may. */
  userScope: MemberScope

  constructor(map: JsonMap) {
    const read = new DefinitionReader(map)
    const sqlType = read.text('sys_type')
    const typeNumber = read.number('data_type', -1)
    if (sqlType ? !sqlTypes[sqlType] : !fieldTypes[typeNumber]) {
      read.report(sqlType ? 'sys_type' : 'data_type')
    }
    this.field_name = read.text('field_name')
    this.dataKey = this.field_name.toLowerCase()
    this.field_caption = read.text('field_caption') || this.field_name
    this.dict_name = read.text('dict_name')
    this.fieldType = sqlType
      ? (sqlTypes[sqlType] ?? 'ftString')
      : (fieldTypes[typeNumber] ?? 'ftUnKnow')
    this.dataType = (sqlType && lookUp(fieldDataTypes, typeNumber)) || 'dtNone'
    this.editorType =
      editorTypes.find((type) => map.editor_Type === `EditorType.${type}`) ?? 'etAuto'
    this.controlType = lookUp(controlTypes, read.number('control_type', 0)) ?? 'ctNone'
    this.control_string = read.text('control_string')
    this.length = read.number('length', 0)
    // Below 0 it would round to whole numbers.
    this.precision = Math.max(read.number('precision', 0), 0)
    this.required = read.flag('required', false)
    this.validation = read.text('validation')
    const startsWithZero = !this.dict_name && typesWithZero.includes(sqlType)
    this.default_value = read.text('default_value') || (startsWithZero ? '0' : '')
    if (!this.dict_name && !isDefaultOf(this.fieldType, this.default_value)) {
      read.report('default_value')
      this.default_value = ''
    }
    this.is_readonly = read.flag('is_readonly', false)
    this.is_visible = read.flag('is_visible', true)
    this.is_custom = read.flag('is_custom', false)
    this.parent_field_name = read.text('parent_field_name').toLowerCase()
    this.parent_dict_field_name = read.text('parent_dict_field_name').toLowerCase()
    this.scheme_id = read.number('scheme_id', -1)
    this.userScope = this.is_custom
      ? { scopeType: this.controlType, scopeText: this.control_string }
      : {}
    Object.assign(this, chooseFieldEditor(this))
    markRaw(this)
  }

  /** The caption in the language in use, with the unit of percentages. */
  get label(): string {
    const caption = localizeServerText(this.field_caption)
    const unit = this.fieldType === 'ftFloat' && units[this.dataType]
    if (!unit) return caption
    return locale.languageCode === 'en' ? `${caption} ${unit}` : caption + unit
  }

  /** Whether its value is chosen. Numbers and dates with a dictionary are typed, and show its captions in lists only. */
  get isFromDictionary(): boolean {
    return !!this.dict_name && typesToChoose.includes(this.fieldType)
  }

  /** The same field with something about it changed. Records that want the same changes share it. */
  with(changes: Partial<FieldDefinition>): FieldDefinition {
    const known = variants.get(this) ?? new WeakMap<object, FieldDefinition>()
    variants.set(this, known)
    const variant =
      known.get(changes) ??
      markRaw(Object.assign(Object.create(FieldDefinition.prototype), this, changes))
    known.set(changes, variant)
    return variant
  }
}

/** Of each definition, by the changes. */
const variants = new WeakMap<FieldDefinition, WeakMap<object, FieldDefinition>>()

/** The fields of a form, as the server sends them. */
export function parseFieldDefinitions(rows: unknown): FieldDefinition[] {
  if (!Array.isArray(rows)) return []
  return rows.filter(isJsonMap).flatMap((row) => {
    const field = new FieldDefinition(row)
    if (field.field_name) return [field]
    void logMessage('field definition without a name', JSON.stringify(row))
    return []
  })
}

function isDefaultOf(fieldType: FieldType, text: string) {
  if (fieldType === 'ftInt') return Number.isInteger(Number(text))
  return fieldType !== 'ftFloat' || Number.isFinite(Number(text))
}

/** What follows from a field's types, whatever editor the server named. */
function chooseFieldEditor(field: FieldDefinition): Partial<FieldDefinition> {
  const { dict_name, dataType, controlType } = field
  const isMultiple = ['ctDictMultiCheck', 'ctDictMultiCheckSeq'].includes(controlType)
  const records = dict_name ? undefined : recordDictionaries[dataType]
  switch (field.fieldType) {
    case 'ftString': {
      if (!dict_name) return records ?? { editorType: 'etText' }
      const single = field.control_string === '1' ? 'etDictInput' : 'etDict'
      return { editorType: isMultiple ? 'etDictMulti' : single }
    }
    case 'ftInt':
      if (dict_name) return { editorType: isMultiple ? 'etDictMulti' : 'etDict' }
      if (dataType === 'dtBrand') return { dict_name: 'DictTradeMark', editorType: 'etBrand' }
      return { editorType: 'etInt', length: 11 }
    case 'ftText':
      return records?.dict_name === 'DictUser' ? records : {}
    case 'ftFloat': {
      const precision = field.precision || decimalsOf(controlType) || 0
      return { editorType: 'etFloat', length: 18, precision }
    }
    case 'ftDateTime': {
      const isDate = ['ctDate', 'ctToday', 'ctMonthDay'].includes(controlType)
      return { editorType: isDate ? 'etDate' : 'etDateTime' }
    }
    case 'ftImage':
      return { editorType: 'etImage' }
    case 'ftGuid':
      return { editorType: 'etText' }
    default:
      return {}
  }
}

/** The decimals that a control for numbers allows: `ctDecimal2`, `ctPercentDecimal2`. */
export function decimalsOf(controlType: ControlType): number | undefined {
  const [, decimals] = /Decimal(\d)$/.exec(controlType) ?? []
  return decimals ? Number(decimals) : undefined
}

function lookUp<Name>(names: Record<number, Name>, number: number): Name | undefined {
  return names[number]
}

/** Many forms have the same fields. */
const reported = new Set<string>()

class DefinitionReader {
  constructor(private readonly map: JsonMap) {}

  text(key: string) {
    const value = this.map[key]
    if (value instanceof Object) this.report(key)
    return textOf(value)
  }

  number(key: string, missing: number) {
    const text = this.text(key)
    if (!text) return missing
    const number = Number(text)
    if (Number.isInteger(number)) return number
    this.report(key)
    return missing
  }

  flag(key: string, missing: boolean) {
    const text = this.text(key)
    return text ? isTrue(text) : missing
  }

  report(key: string) {
    const value = JSON.stringify(this.map[key])
    const message = `field definition ${textOf(this.map.field_name)}: ${key} cannot be ${value}`
    if (reported.has(message)) return
    reported.add(message)
    void logMessage(message)
  }
}
