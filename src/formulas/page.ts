// What formulas need of the bill that they run in. What a page has to call is told in `engine.ts`.
import { toRaw } from 'vue'
import type { DictionaryItem } from '@/dict/dictionary'
import type { EditorType, FieldType, FieldValue } from '@/forms/fields/types'

export interface FormulaFieldDefinition {
  readonly field_name: string
  readonly dict_name: string
  /** Whether its value is chosen; numbers and dates with a dictionary are typed. */
  readonly isFromDictionary: boolean
  readonly fieldType: FieldType
  readonly editorType: EditorType
  readonly precision: number
}

export interface FormulaField extends FormulaFieldDefinition {
  readonly value: FieldValue
  /** What the input shows: captions in place of keys. */
  readonly text: string
  /** Whether its value holds the keys of what is chosen, and not the captions. */
  readonly keepsKeys: boolean
  readonly selectedItems: readonly DictionaryItem[]
  setFormFieldValue(value: unknown): void
}

export interface FormulaRow {
  /** The values of its fields by their names in lower case. */
  readonly data: Readonly<Record<string, unknown>>
  readonly fields: readonly FormulaField[]
  /** In any letter case. */
  findFormField(name: string): FormulaField | undefined
  /** Tells of each change at once, whoever made it. Answers a function that ends it, as all of these do. */
  onFieldChange(listener: (change: { field: FormulaField }) => void): () => void
  addRowHook(kind: 'defaults', hook: () => Promise<boolean>): () => void
}

interface FormulaTable {
  /** In the order in which they show. */
  readonly rows: ReadonlyMap<number, FormulaRow>
  onRowCreated(listener: (row: FormulaRow) => void): () => void
  /** Tells that rows came or went. */
  onRowsChange(listener: (change: { lostRows: boolean }) => void): () => void
}

/** The head of a bill or what stands below it. */
export interface FormulaBlock {
  /** How formulas name it, such as "{frmContractEdit.FTTable1}"; empty where they cannot. */
  readonly blockReferenceKey: string
  readonly billId: number
  readonly childBlocks: readonly FormulaBlock[]
  /** Those of its form, whether or not there is a row. */
  readonly fields: readonly FormulaFieldDefinition[]
  /** Gets all its rows, where they don't come with the bill. */
  loadRows?(): Promise<void>
  /** Missing where there are no rows of fields, as in a block of files. */
  readonly table?: FormulaTable
  /** The one that the page shows or edits. */
  readonly currentRowModel?: FormulaRow
  /**
   * Where each row belongs to a row of the block above: the names, in lower case, under which their data hold the same
   * key. A row whose owner is gone does not count.
   */
  readonly link?: { field: string; parentField: string }
}

/** The current row of its table is the record itself. */
export interface FormulaHead extends FormulaBlock {
  readonly table: FormulaTable
}

/** A value that an import has written. */
export interface ImportFieldValue {
  block: FormulaBlock
  row: FormulaRow
  fieldName: string
  /** Whether it came from a formula, which may fill the field anew. */
  isCalculated?: boolean
  /** Whether it was there before: it stays, and nothing else follows from it. */
  isKept?: boolean
}

/** What formulas call the number of rows in a table, and the place of a row among them. */
export const rowVariables = { count: '__visiblecount__', index: '__visibleindex__' }

/** What has come in with a row: the values that it holds, and its place among the others. */
export function valuesOfRow(block: FormulaBlock, row: FormulaRow): ImportFieldValue[] {
  const filled = Object.entries(toRaw(row.data)).filter(([, value]) => value !== undefined)
  const names = [...Object.values(rowVariables), ...filled.map(([name]) => name)]
  return names.map((fieldName) => ({ block, row, fieldName }))
}

/** The same for a copy of a row: what formulas have made in the one they make anew in the other. */
export function valuesOfCopy<Field extends FormulaField>(
  block: FormulaBlock,
  { from, to }: { from: { findFormField(name: string): Field | undefined }; to: FormulaRow },
  isCalculated: (field: Field) => boolean,
): ImportFieldValue[] {
  return valuesOfRow(block, to).map((value) => {
    const field = from.findFormField(value.fieldName)
    return { ...value, isCalculated: !!field && isCalculated(field) }
  })
}
