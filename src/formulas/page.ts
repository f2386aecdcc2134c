// What formulas need to know of the page that they run in.
import type { EditorType, FieldType, FieldValue } from '@/forms/fields/types'

export interface FormulaField {
  readonly field_name: string
  readonly dict_name: string
  /** Whether its value is chosen; numbers and dates with a dictionary are typed. */
  readonly isFromDictionary: boolean
  readonly fieldType: FieldType
  readonly editorType: EditorType
  readonly precision: number
  readonly value: FieldValue
  /** What the input shows: captions in place of keys. */
  readonly text: string
  setFormFieldValue(value: unknown): void
}

export interface FormulaRow {
  readonly fields: readonly FormulaField[]
  /** In any letter case. */
  findFormField(name: string): FormulaField | undefined
  /** Tells of each change at once. Answers a function that ends it, as all of these do. */
  onFieldChange(listener: (change: { field: FormulaField }) => void): () => void
  addRowHook(kind: 'defaults', hook: () => Promise<boolean>): () => void
}

interface FormulaTable {
  /** In the order in which they show. */
  readonly rows: ReadonlyMap<number, FormulaRow>
  onRowCreated(listener: (row: FormulaRow) => void): () => void
}

/** A value that an import has written. */
export interface ImportedValue {
  block: FormulaBlock
  row: FormulaRow
  fieldName: string
}

/** The head of a bill or one of its detail tables. */
export interface FormulaBlock {
  /** How formulas name it, such as "{frmContractEdit.FTTable1}"; empty where they cannot. */
  readonly blockReferenceKey: string
  readonly billId: number
  /** Those of its form without a record: they tell what fields there are, and have no values. */
  readonly fields: readonly FormulaField[]
  readonly table?: FormulaTable
  readonly childBlocks: readonly FormulaBlock[]
  /** The record that the page shows or edits. The head always has one. */
  readonly currentRow?: FormulaRow
  /** Where each row belongs to a row of the block above: the two fields that hold the same key. */
  readonly link?: { field: string; parentField: string }
  /** While it is `ready` or `running`, an import fills the rows. */
  readonly importState: 'none' | 'ready' | 'running' | 'done'
  /** Tells of a row that changed other than through its fields; without a row, that rows came or went. */
  onRowChange(listener: (row?: FormulaRow) => void): () => void
  /** An import has ended only when the listeners have. */
  onImportFinished(listener: (values: readonly ImportedValue[]) => Promise<void>): () => void
}
