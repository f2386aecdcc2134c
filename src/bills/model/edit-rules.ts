import type { JsonMap } from '@/core/json'
import type { FieldRules, RunImport } from '@/formulas/field-rules'
import type { FieldSetups } from '@/formulas/field-setups'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import type { BillBlock } from './bill'

/**
 * What a module says of the records that a user edits: of its own (`head` in the module), or of the rows of a part
 * (`rows` in the kind of block). Nearly all of it is data. Names of fields count in any letter case, and what a form
 * lacks is passed over, so several modules can share a rule.
 */
export interface EditRules {
  /** How fields differ from their form: a lock, another dictionary, the field that takes the key of a choice. */
  fields?: FieldSetups
  /** The same for new records only: what they begin with. Formulas and rates follow from it. */
  presets?: FieldSetups
  /** Fields of a new record that begin with the first entry of their dictionary. */
  firstEntries?: readonly string[]
  /** What follows when the user or an import changes a field. */
  rules?: FieldRules
  /** What no value can tell. It is done once, before the user edits. `block`: the part that the record is in. */
  prepare?: (row: RecordRowModel, block?: BillBlock) => void | Promise<void>
  /** What an import lacks that has filled the record from a row, by the number of its part. */
  imported?: Readonly<
    Record<number, (source: JsonMap, runImport: RunImport, row: RecordRowModel) => unknown>
  >
  /** Imports that the server knows for the table and nobody is offered here. */
  withoutImports?: readonly number[]
}
