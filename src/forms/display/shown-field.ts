import { textOf, type JsonMap } from '@/core/json'
import { localizeServerText } from '@/core/translations'
import { withoutCodes } from '@/dict/dictionary'
import type { FieldDefinition } from '../fields/definition'
import type { FormSetField } from '../layouts/form-layout'
import { formatFieldValueForDisplay, formatLayoutFieldValue } from './field-value'

/** Changes what is shown of a value, to hide a part of it for example; undefined shows nothing. */
export type TextRewriter = (text: string, fieldName: string, data: JsonMap) => string | undefined

interface RecordView {
  /** The record, its keys in lower case. */
  data: JsonMap
  /** The fields of its table; what they don't tell stands in the layout. */
  fields?: readonly FieldDefinition[]
  rewrite?: TextRewriter
  pairedFields?: PairedFields
}

/** Fields that show behind the value of another one, such as an amount behind its currency. */
export type PairedFields = Readonly<Record<string, string>>

export interface ShownField {
  name: string
  caption: string
  text: string
  /** The picture that the field holds: its key on the server, its bytes in Base64, or those just taken. */
  image: string | Uint8Array
}

/** Those with a place of their own: not what shows in front of another one. */
export function withoutPartners(entries: readonly FormSetField[], pairedFields: PairedFields = {}) {
  const partners = Object.values(pairedFields)
  return entries.filter(({ field_name }) => !partners.includes(field_name))
}

/** What a layout's place shows of a record. */
export function showLayoutField(view: RecordView, entry: FormSetField): ShownField {
  const partner = view.pairedFields?.[entry.field_name]
  const shown = showPlainField(view, entry)
  if (!partner) return shown
  const before = showPlainField(view, { ...entry, field_name: partner })
  return { ...shown, text: `${before.text} ${shown.text}`.trim() }
}

function showPlainField(
  { data, fields = [], rewrite }: RecordView,
  entry: FormSetField,
): ShownField {
  const name = entry.field_name
  const value = data[name]
  const field = findShownField(fields, name)
  const text = fields.length
    ? formatFieldValueForDisplay(field, value)
    : formatLayoutFieldValue(entry, value)
  const dictionaryName = (field ?? entry).dict_name
  const isImage = field ? field.fieldType === 'ftImage' : entry.field_type === 'image'
  return {
    name,
    caption: localizeServerText(entry.field_caption || name),
    text: rewriteText({ data, rewrite }, name, withoutCodes(dictionaryName, text)),
    image: isImage ? imageOf(value) : '',
  }
}

/** The same for a field that no layout places. */
export function showField({ data, rewrite }: RecordView, field: FieldDefinition): ShownField {
  const name = field.dataKey
  const value = data[name]
  const text = withoutCodes(field.dict_name, formatFieldValueForDisplay(field, value))
  return {
    name,
    caption: field.label,
    text: rewriteText({ data, rewrite }, name, text),
    image: field.fieldType === 'ftImage' ? imageOf(value) : '',
  }
}

/** Those that a list shows without a layout. */
export function visibleFields(fields: readonly FieldDefinition[] = []) {
  return fields.filter(({ is_visible, dataKey }) => is_visible && !dataKey.startsWith('_'))
}

const imageOf = (value: unknown) => (value instanceof Uint8Array ? value : textOf(value))

function rewriteText({ data, rewrite }: RecordView, name: string, text: string) {
  return text && rewrite ? (rewrite(text, name, data) ?? '') : text
}

/** Lists ask for the same fields with every row. */
const maps = new WeakMap<readonly FieldDefinition[], Map<string, FieldDefinition>>()

/** By the name in lower case. */
export function findShownField(fields: readonly FieldDefinition[], name: string) {
  const map = maps.get(fields) ?? new Map(fields.map((field) => [field.dataKey, field]))
  maps.set(fields, map)
  return map.get(name)
}
