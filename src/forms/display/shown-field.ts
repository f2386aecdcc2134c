import { textOf, type JsonMap } from '@/core/json'
import { localizeServerText } from '@/core/translations'
import { toShownCaptions } from '@/dict/dictionary'
import type { FieldDefinition } from '../fields/definition'
import type { FieldType } from '../fields/types'
import type { FormSetField } from '../layouts/form-layout'
import { formatFieldValueForDisplay, type ValueKind } from './field-value'

/** Changes what is shown of a value, to hide a part of it for example; undefined shows nothing. */
export type TextRewriter = (text: string, fieldName: string, data: JsonMap) => string | undefined

/** What shows of a value that is kept from the user. */
export const SECRET_TEXT = '******'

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

/** A layout also has places for fields that this user may not see: they are neither in the form nor in the record. */
export const isOffered = ({ data, fields }: RecordView, name: string) =>
  !fields?.length || name in data || !!findShownField(fields, name)

/** Those with a place of their own: not what shows in front of another one of them. */
export function withoutPartners(entries: readonly FormSetField[], pairedFields: PairedFields = {}) {
  const partners = entries.map(({ field_name }) => pairedFields[field_name])
  return entries.filter(({ field_name }) => !partners.includes(field_name))
}

/** As they lie on a card, from the left to the right in each row. */
export const placedFields = (entries: readonly FormSetField[]) =>
  entries.toSorted((a, b) => a.row_id - b.row_id || a.col_id - b.col_id)

/** What a layout's place shows of a record. */
export function showLayoutField(view: RecordView, entry: FormSetField): ShownField {
  const partner = view.pairedFields?.[entry.field_name]
  const shown = showPlainField(view, entry)
  if (!partner) return shown
  const before = showPlainField(view, { ...entry, field_name: partner })
  return { ...shown, text: `${before.text} ${shown.text}`.trim() }
}

function showPlainField(view: RecordView, entry: FormSetField) {
  const name = entry.field_name
  const field = findShownField(view.fields ?? [], name) ?? describeByLayout(entry, view.data[name])
  return show(view, { name, caption: localizeServerText(entry.field_caption || name), field })
}

/** The same for a field that no layout places. */
export function showField(view: RecordView, field: FieldDefinition) {
  return show(view, { name: field.dataKey, caption: field.label, field })
}

function show(
  { data, rewrite }: RecordView,
  { name, caption, field }: { name: string; caption: string; field: ValueKind },
): ShownField {
  const value = data[name]
  const plain = toShownCaptions(field.dict_name, formatFieldValueForDisplay(field, value))
  const text = rewrite ? (rewrite(plain, name, data) ?? '') : plain
  const hasImage = field.fieldType === 'ftImage' && text !== SECRET_TEXT
  return { name, caption, text, image: hasImage ? imageOf(value) : '' }
}

/** Some texts are lists of them, one to a line. */
export const hasOnlyFigures = (text: string) => /^-?[\d.]+(?:\r?\n-?[\d.]+)*\s*$/.test(text)

const layoutTypes: Record<string, FieldType> = {
  bit: 'ftBool',
  datetime: 'ftDateTime',
  image: 'ftImage',
}

/** Some lists know no more of a field than its place in the layout. */
function describeByLayout({ dict_name, field_type }: FormSetField, value: unknown): ValueKind {
  // A flag of which nothing is told is not off.
  const fieldType = (value != null && layoutTypes[field_type]) || 'ftString'
  return { dict_name, fieldType, editorType: 'etDate', precision: 0 }
}

/** Those that a list shows without a layout. */
export function visibleFields(fields: readonly FieldDefinition[] = []) {
  return fields.filter(({ is_visible, dataKey }) => is_visible && !dataKey.startsWith('_'))
}

const imageOf = (value: unknown) => (value instanceof Uint8Array ? value : textOf(value))

/** Lists ask for the same fields with every row. */
const maps = new WeakMap<readonly FieldDefinition[], Map<string, FieldDefinition>>()

/** By the name in lower case. */
export function findShownField(fields: readonly FieldDefinition[], name: string) {
  const map = maps.get(fields) ?? new Map(fields.map((field) => [field.dataKey, field]))
  maps.set(fields, map)
  return map.get(name)
}
