import type { JsonMap } from '@/core/json'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import type { FormulaEngine } from '@/formulas/engine'
import type { RecordPlace } from './edit-rules'

/** Fields by what they take: a column of an entry, or a currency. */
export type FieldSources = Readonly<Record<string, string>>

interface FirstEntry {
  /** Where it is chosen; what follows there comes with it. */
  field: string
  dictionary: string
}

/** What follows when a field changes. Fields that a form lacks are passed over. */
export interface FieldRule {
  /** The chosen record fills this one by an import of the server. */
  importScheme?: number
  /** After the import the first entry that belongs to the chosen record is chosen in its turn, unless the user does so. */
  firstEntry?: FirstEntry
  /** Fields that take columns of the chosen entry, and are emptied without one. */
  fill?: FieldSources
  /** The same, but without one they keep what others have written there. */
  bring?: FieldSources
  /** Fields that take what one unit of the chosen currency is worth in another one. */
  rates?: FieldSources
  /** What only this module does. The record isn't saved before it has ended. */
  run?: (change: FieldChange, context: RuleContext) => void | Promise<void>
  /** Of quick changes to fields that name the same turn only the last one counts. Otherwise each field has its own. */
  turn?: string
  /**
   * Whether that only works out fields from what the record holds. They are nobody's own words, and when changes come
   * into a newer version of the record, they follow anew.
   */
  isCalculation?: true
  /** It lists the numbers of other records, with commas between them: those that an import brings come to them. */
  listsNumbers?: true
  /**
   * Whether the amount was agreed as a sum in such a record, to which that of other goods is added. Otherwise it follows
   * from a rate.
   */
  isAgreedSum?: (record: JsonMap) => boolean
}

/** By the names of the fields in lower case. */
export type FieldRules = Readonly<Record<string, FieldRule>>

/** What a rule may need. */
export interface RuleContext extends RecordPlace {
  readonly row: RecordRowModel
  /** Aborted when the same field changes again, or one that shares its turn, or nobody needs the result any more. */
  readonly signal: AbortSignal
  /** An import has written the value; it was not the user's choice. */
  readonly isImported: boolean
  /**
   * Writes into fields of the record without starting such rules of its again. What an import has written stays, and so
   * does what others have written since the rule began.
   */
  fill(values: Readonly<Record<string, unknown>>): void
  readonly imports: RuleImports
  /** The formulas of the bill; missing where nobody changes its fields. */
  readonly engine: FormulaEngine | undefined
}

/**
 * Fills the bill from the record with the key, unless it is given up first. What has been written since the bill held
 * `before` stays; without it, what is written from now on.
 */
export type RunImport = (
  schemeId: number,
  key: string,
  signal?: AbortSignal,
  before?: JsonMap,
) => Promise<unknown>

/** The imports that rules can start. */
export interface RuleImports {
  runImport: RunImport
  /**
   * Fills a row of goods from the product that was chosen for it. Answers how many products were not there any more;
   * undefined: no such import is set up.
   */
  importProduct(
    place: RecordPlace,
    row: RecordRowModel,
    /** `before`: what the row held, if not right now. What differs from it stays. */
    product: {
      importKind: number
      source: JsonMap
      signal: AbortSignal
      before?: JsonMap | undefined
    },
  ): Promise<number | undefined>
}
