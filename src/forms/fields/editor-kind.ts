/*
 * Decides which editor a form shows for a field, if any. Hidden fields are sorted out first, then
 * those with a dictionary; the rest go by field type, and within it by editor type, data type and
 * length.
 */
import type { FieldDefinition } from './definition'

export type EditorKind =
  | 'text'
  | 'memo'
  | 'int'
  | 'decimal'
  | 'date'
  | 'dateTime'
  | 'time'
  | 'switch'
  | 'dictionary'
  | 'multiDictionary'
  | 'brand'
  | 'select'
  | 'strict'
  | 'autoNumber'
  | 'file'
  | 'image'

/** From this length on a text is edited on a page of its own. */
const MEMO_LENGTH = 1000

interface ShownField {
  definition: FieldDefinition
  is_visible: boolean
}

/** What edits the field; undefined: it is not on the form. */
export function editorKindOf({ definition, is_visible }: ShownField): EditorKind | undefined {
  const { field_name, fieldType, editorType } = definition
  // A leading underscore marks a field that holds something for another one, such as the key
  // beside a caption, so it has no editor even where it is visible.
  if (!is_visible || field_name.startsWith('_')) return undefined
  if (definition.isFromDictionary) return dictionaryKindOf(definition)
  switch (fieldType) {
    case 'ftBool':
      return 'switch'
    case 'ftString':
    case 'ftText':
    case 'ftMemo':
      return textKindOf(definition)
    case 'ftInt':
      return isSelect(definition) ? 'select' : 'int'
    case 'ftFloat':
      return 'decimal'
    case 'ftDateTime':
      return editorType === 'etDate' ? 'date' : editorType === 'etTime' ? 'time' : 'dateTime'
    case 'ftImage':
      return editorType === 'etFile' ? 'file' : editorType === 'etImage' ? 'image' : undefined
    default:
      return 'text'
  }
}

function dictionaryKindOf({ editorType }: FieldDefinition) {
  if (editorType === 'etBrand') return 'brand'
  return editorType === 'etDictMulti' ? 'multiDictionary' : 'dictionary'
}

function textKindOf(field: FieldDefinition): EditorKind {
  if (field.dataType === 'dtAutoNum') return 'autoNumber'
  // Length comes before the editor type: a string of 1000 characters is a memo even with a select
  // editor, one of 999 can still be a select.
  if (field.fieldType !== 'ftString' || field.length >= MEMO_LENGTH) return 'memo'
  if (isSelect(field)) return 'select'
  return field.editorType === 'etStrict'
    ? 'strict'
    : field.editorType === 'etMemo'
      ? 'memo'
      : 'text'
}

const isSelect = ({ editorType }: FieldDefinition) =>
  editorType === 'etSelectKey' || editorType === 'etSelectValue'
