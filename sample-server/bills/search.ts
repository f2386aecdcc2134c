import { malformedField, type Body } from '../calls.ts'
import { areaSearchForms } from '../data/area-search.ts'
import { holdsKey, toDefinition, type Field, type FormGroup } from '../data/forms/form.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { isFiled } from '../data/product-types.ts'
import { nameOfUser } from '../data/users.ts'
import { pageFields } from '../lists.ts'
import type { Text } from '../texts.ts'
import type { ModuleRecords } from './records.ts'

/** The types of fields by the numbers that a search form has for them. */
export const fieldTypes: Record<string, number> = { bit: 0, int: 2, decimal: 3, datetime: 4 }
/** Ways to enter a condition: a user, yes or no, a customer. */
const inputModes: Record<string, number> = { DictUser: 1, DictBoolean: 2, DictCustFast: 9 }

const conditionFields = { id: 'integer', value: 'text' } as const

/** What a search asks for. */
export const conditionsFields = {
  fields: [conditionFields],
  /** Of the tables below the records. */
  sub_detail: [
    {
      id: 'integer',
      query_detail_id: 'integer',
      query_kind: 'integer',
      fields: [conditionFields],
    },
  ],
} as const

/** What every search by a form sends. */
export const searchFields = {
  id: 'integer',
  module_id: 'integer',
  query_kind: 'integer',
  scheme_id: 'integer',
  ...conditionsFields,
  ...pageFields,
} as const

type Comparison = 'holds' | 'from' | 'to'

interface Condition {
  id: number
  field: Field
  column: string
  comparison: Comparison
}

/** A search form: of a module's records, or of a table below them. */
interface Scheme {
  id: number
  table: string
  conditions: Condition[]
}

type Searched = Pick<BillModule, 'moduleId' | 'main' | 'searchFields' | 'searchTables'>

/** The search forms of a module: the first searches the records themselves. */
function schemesOf(module: Searched): Scheme[] {
  const { moduleId, main, searchFields, searchTables = {} } = module
  const tables = Object.entries(searchTables)
  return [['', searchFields] as const, ...tables].map(([table, names], index) => {
    const group = table ? main.sub.find(({ name }) => name === table) : main
    const id = moduleId * 10 + index
    return { id, table, conditions: conditionsOf(group, names, id * 100) }
  })
}

/** A day is searched for by a first and a last one. */
function conditionsOf(group: FormGroup | undefined, names: readonly string[], firstId: number) {
  const fields = names.flatMap(
    (name) => group?.forms[0]?.fields.find((field) => field.name.toLowerCase() === name) ?? [],
  )
  return fields
    .flatMap((field): Omit<Condition, 'id'>[] => {
      const column = field.name.toLowerCase()
      const isDate = field.definition.sys_type === 'datetime'
      const comparisons: Comparison[] = isDate ? ['from', 'to'] : ['holds']
      return comparisons.map((comparison) => ({ field, column, comparison }))
    })
    .map((condition, index) => ({ id: firstId + index + 1, ...condition }))
}

const captionEndings: Record<Comparison, Text> = {
  holds: { zh: '', en: '' },
  from: { zh: '从', en: ' from' },
  to: { zh: '到', en: ' to' },
}

function captionOf({
  field: { caption },
  comparison,
}: Pick<Condition, 'field' | 'comparison'>): Text {
  const { zh, en } = captionEndings[comparison]
  return { zh: caption.zh + zh, en: caption.en + en }
}

/** What the search forms of a module call their conditions. */
export const searchCaptions = (module: Searched) =>
  schemesOf(module).flatMap(({ conditions }) => conditions.map(captionOf))

/** As the wire has a search form and those below it. */
export function toWireScheme(module: Searched, queryKind: number) {
  const toScheme = ({ id, table, conditions }: Scheme) => ({
    id,
    query_detail_id: table ? id : 0,
    query_kind: queryKind,
    query_desc: table,
    module_id: module.moduleId,
    memo: '',
    query_is_custom: false,
    fields: conditions.map((condition) => toWireCondition(condition, queryKind)),
  })
  const [main, ...below] = schemesOf(module).map(toScheme)
  return { ...main, sub_detail: below.map((scheme) => ({ ...scheme, sub_detail: [] })) }
}

function toWireCondition({ id, field, comparison }: Condition, queryKind: number) {
  const { field_name, dict_name, sys_type, data_type } = toDefinition(field)
  const dictionary = data_type === 12 ? 'DictUser' : dict_name
  return {
    id,
    query_kind: queryKind,
    query_detail_id: 0,
    table_type: 0,
    field_name,
    field_caption: captionOf({ field, comparison }).zh,
    field_type: fieldTypes[sys_type] ?? 1,
    field_condition: 0,
    dict_name: dictionary,
    input_mode: inputModes[dictionary] ?? (sys_type === 'bit' ? 2 : null),
    is_multi_select: dictionary === 'DictUser' || dictionary === 'DictCurrency',
    is_hide: false,
    depend_input: false,
    control_string: '',
    default_value: '',
    value: null,
  }
}

/** The records for which all of the conditions hold; those of a table need one row that fits them. */
export function searchRecords(
  records: ModuleRecords,
  rows: Row[],
  { fields, sub_detail }: Body<typeof conditionsFields>,
): Row[] {
  const [main, ...tables] = schemesOf(records.module)
  const fitsMain = testOf(main, fields)
  const below = sub_detail.map((query) => {
    const scheme = tables.find(({ id }) => id === query.id)
    return { table: scheme?.table ?? '', fits: testOf(scheme, query.fields) }
  })
  return rows.filter(
    (row) =>
      fitsMain(row) && below.every(({ table, fits }) => records.rowsOf(table, row).some(fits)),
  )
}

type SentConditions = Body<{ fields: [typeof conditionFields] }>['fields']

/** Whether a mail or a message meets the conditions of its search form. */
export function areaTest(queryKind: number, conditions: SentConditions) {
  const form = areaSearchForms[queryKind]
  return testOf(form && schemesOf(form)[0], conditions)
}

function testOf(scheme: Scheme | undefined, sent: SentConditions): (row: Row) => boolean {
  const tests = sent.map(({ id, value }) => {
    const condition = scheme?.conditions.find((other) => other.id === id)
    if (condition) return (row: Row) => holds(condition, row[condition.column], value)
    throw malformedField('fields', {
      zh: '该查询方案的条件列表',
      en: 'a list of conditions of this search',
    })
  })
  return (row) => tests.every((test) => test(row))
}

/** Texts need only contain what is searched for; of several keys one must be the record's. */
function holds({ field, comparison }: Condition, value: unknown, wanted: string): boolean {
  const text = `${value ?? ''}`
  if (comparison === 'from') return text.slice(0, 10) >= wanted.slice(0, 10)
  if (comparison === 'to') return !!text && text.slice(0, 10) <= wanted.slice(0, 10)
  const { data_type, dict_name, sys_type = '' } = field.definition
  if (sys_type === 'int' || sys_type === 'decimal') return Number(value) === Number(wanted)
  // Some fields of people hold their names.
  if (data_type === 12) {
    return wanted.split(';').some((code) => [code, nameOfUser(code)].includes(text))
  }
  if (dict_name === 'DictProductDir') {
    return wanted.split(';').some((key) => isFiled(value, Number(key)))
  }
  if (holdsKey(field)) return wanted.split(';').some((key) => key === text)
  return text.toLowerCase().includes(wanted.toLowerCase())
}
