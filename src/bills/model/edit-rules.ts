import type { JsonMap } from '@/core/json'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { ImportScheme } from './import-scheme'
import type { Bill } from './bill'
import type { BillBlock } from './bill-block'
import type { NumberSource } from './module'
import type { FieldRules, RunImport } from './field-rule'
import type { FieldSetups } from './field-setups'

/** The bill that a record belongs to and, for a row, its part. */
export interface RecordPlace {
  readonly bill: Bill
  readonly block?: BillBlock
}

/** Fields that nobody may change, or see, as long as something is true of the record. */
export interface FieldLock {
  /** Asked each time the user comes to the record. */
  when: (row: RecordRowModel, place: RecordPlace) => boolean | Promise<boolean>
  fields: readonly string[]
  /** They don't show at all. */
  hidden?: boolean
}

interface ImportFeed {
  importKind: number
  ids?: readonly string[]
}

/** Whether an import is offered, by what its bill is right now. */
export type ImportOffer = (scheme: ImportScheme) => boolean

/**
 * What a module says of the records that a user edits: of its own (`head` in the module), or of the rows of a part
 * (`rows` in the kind of block). Nearly all of it is data. Names of fields count in any letter case, and what a form
 * lacks is passed over, so several modules can share a rule.
 *
 * A record is made ready when the user or an import first comes to it: `fields`, `numbers`, then `prepare`, then for a new
 * one `presets` and `firstEntries`, and the defaults of its form at last. `rules` and `follow` hold from the loading of
 * the bill until it closes, also for rows that nobody opens.
 */
export interface EditRules {
  /**
   * How fields differ from their form: a lock, another dictionary, the field that takes the key of a choice. A `value`
   * here replaces what a stored record holds.
   */
  fields?: FieldSetups
  /** The same for new records only: what they begin with. Formulas follow from it, and in the head the rates. */
  presets?: FieldSetups
  /** Fields of a new record that begin with the first entry of their dictionary. */
  firstEntries?: readonly string[]
  /** A new one can do without those rates of its currency that are not to be had, until the user chooses it himself. */
  mayLackFirstRates?: true
  locks?: readonly FieldLock[]
  /** Fields with automatic numbers of their own, and by what they are numbered. */
  numbers?: Readonly<Record<string, NumberSource>>
  /** What follows when the user or an import changes a field. */
  rules?: FieldRules
  /** What can't be said in data. It is done once, before the user edits, and counts as no change. */
  prepare?: (row: RecordRowModel, place: RecordPlace) => void | Promise<void>
  /**
   * Called once for each record of the bill. What it watches with `watch` is watched until the bill closes, so values can
   * follow from other records.
   *
   * What rules must remember of a record, such as the customer whose texts it has, they keep in a `WeakMap` by its row or
   * field, and nobody else knows of that. If somebody else has saved meanwhile, the user's changes go into new rows, of which
   * nothing is remembered yet: so begin here, with what the row holds by now. If he gives up what he has done to a row, its
   * values go back and the memory stays: so keep with it which value it belongs to, and pass it over when the field holds
   * another one.
   */
  follow?: (row: RecordRowModel, place: RecordPlace) => void
  /** What is still missing once an import has filled the record, by its `import_detail_id`. */
  imported?: Readonly<
    Record<number, (source: JsonMap, runImport: RunImport, row: RecordRowModel) => unknown>
  >
  /** Fields that say what the bill was made from: their values by the event of the import that has filled it. */
  origins?: Readonly<Record<string, Readonly<Record<number, number>>>>
  /**
   * Some imports leave it to the module how one of their tables is filled. Answers the import that does so, and the records
   * that it takes if not those that the user has chosen; nothing: the table stays as it is. `sourceId`: the first of them.
   * `record`: the bill's own with its origin, which is not written yet.
   */
  feed?: (
    importKind: number,
    sourceId: string,
    place: RecordPlace & { record: JsonMap },
  ) => ImportFeed | undefined | Promise<ImportFeed | undefined>
  /** Which imports the server's list offers here; otherwise all. What it needs to know it gets first. */
  imports?: (place: RecordPlace) => ImportOffer | Promise<ImportOffer>
}

/** For a table that leaves out a few imports which the server knows for it. */
export const withoutImports =
  (...kinds: readonly number[]): EditRules['imports'] =>
  () =>
  ({ import_kind }) =>
    !kinds.includes(import_kind)
