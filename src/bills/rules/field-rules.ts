import { toRaw } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { reasonOf } from '@/core/text'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import type { FormField } from '@/forms/record/form-field'
import type { FieldValue } from '@/forms/fields/types'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import { loadCurrencyRates, lookupExchangeRate } from '@/formulas/exchange-rates'
import { showFailure } from '@/ui/overlay'
import type { RecordPlace } from './edit-rules'

/** Fields by what they take: a column of an entry, or a currency. */
export type FieldSources = Readonly<Record<string, string>>

interface FirstEntry {
  /** Where it is chosen; its own import follows. */
  field: string
  dictionary: string
  fill?: FieldSources
}

/** What follows when a field changes. Fields that a form lacks are passed over. */
export interface FieldRule {
  /** The chosen record fills this one by an import of the server. */
  importScheme?: number
  /** After the import the first entry that belongs to the chosen record is chosen in its turn. */
  firstEntry?: FirstEntry
  /** Fields that take columns of the chosen entry, and are emptied without one. */
  fill?: FieldSources
  /** Fields that take what one unit of the chosen currency is worth in another one. */
  rates?: FieldSources
  /** What only this module does. The record isn't saved before it has ended. */
  run?: (change: FieldChange, context: RuleContext) => void | Promise<void>
}

/** By the names of the fields in lower case. */
export type FieldRules = Readonly<Record<string, FieldRule>>

/** What a rule may need. */
export interface RuleContext extends RecordPlace {
  readonly row: RecordRowModel
  /** Aborted when the same rule runs again for the record, or nobody needs its result any more. */
  readonly signal: AbortSignal
  /** An import has written the value; it was not the user's choice. */
  readonly isImported: boolean
  /** Writes into fields of the record without starting such rules of its again. What an import has written stays. */
  fill(values: Readonly<Record<string, unknown>>): void
  readonly imports: RuleImports
}

/** Fills the bill from the record with the key, unless it is given up first. */
export type RunImport = (schemeId: number, key: string, signal?: AbortSignal) => Promise<unknown>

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
    product: { importKind: number; source: JsonMap; signal: AbortSignal },
  ): Promise<number | undefined>
}

/** What an import is writing right now: it stays, whatever else follows from it, and starts no other import. */
export interface ImportWriting {
  fields: WrittenFields | undefined
}

export class WrittenFields {
  private readonly fields: Set<FormField>
  /** Of rows that came in whole, what came with a value: most of their fields nobody ever asks for. */
  private readonly namesOfRows = new Map<object, ReadonlySet<string>>()

  constructor(fields?: Iterable<FormField>) {
    this.fields = new Set(fields)
  }

  has(field: FormField) {
    const names = this.namesOfRows.get(toRaw(field.row))
    return this.fields.has(field) || !!names?.has(field.definition.dataKey)
  }

  add(field: FormField) {
    this.fields.add(field)
  }

  addValuesOf(row: RecordRowModel) {
    const filled = Object.entries(toRaw(row.data)).filter(([, value]) => value !== undefined)
    this.namesOfRows.set(toRaw(row), new Set(filled.map(([name]) => name)))
  }
}

interface RunningImport {
  field: FormField
  value: FieldValue
  ending: AbortController
}

/** Lets a record follow what is chosen in its fields, as its module tells. */
export class FieldRuleRunner {
  private running: RunningImport | undefined
  /** The field that a rule of its own is filling. */
  private filled: FormField | undefined
  private isFilling = false
  private readonly runs = new Map<FieldRule, AbortController>()
  private released = false

  constructor(
    private readonly row: RecordRowModel,
    private readonly rules: FieldRules,
    private readonly place: RecordPlace,
    private readonly imports: RuleImports,
    private readonly imported: ImportWriting = { fields: undefined },
  ) {
    row.addRowHook('beforeSave', async () => {
      await this.fillMissingRates()
      return true
    })
  }

  /** Nothing that is on its way comes any more. */
  dispose() {
    this.released = true
    this.running?.ending.abort()
    for (const ending of this.runs.values()) ending.abort()
  }

  /** Fills the rates that belong to the currencies of a new record. */
  async fillFirstRates() {
    for (const [name, { rates }] of Object.entries(this.rules)) {
      const currency = rates && this.row.findFormField(name)
      if (currency) await this.fillExchangeRates(rates, currency)
    }
  }

  follow(change: FieldChange) {
    const { field, item } = change
    const isImported = !!this.imported.fields
    this.imported.fields?.add(field)
    const rule = this.ruleOf(field)
    if (!rule || field === this.filled || this.released) return
    if (rule.fill) {
      this.filled = field
      this.fillFields(rule.fill, item, field)
      this.filled = undefined
    }
    if (rule.rates) {
      this.row.saveAfter(this.fillExchangeRates(rule.rates, field))
    }
    if (rule.importScheme && !isImported) this.row.saveAfter(this.importChosen(change))
    if (rule.run && !this.isFilling) this.run(rule.run, rule, change, isImported)
  }

  private run(
    run: NonNullable<FieldRule['run']>,
    rule: FieldRule,
    change: FieldChange,
    isImported: boolean,
  ) {
    this.runs.get(rule)?.abort()
    const ending = new AbortController()
    this.runs.set(rule, ending)
    const { signal } = ending
    const { row, place, imports } = this
    const fill = (values: Readonly<Record<string, unknown>>) => {
      if (!signal.aborted) this.write(values)
    }
    const work = run(change, { ...place, row, signal, isImported, fill, imports })
    if (!work) return
    row.saveAfter(
      work.catch((error: unknown) => {
        if (!signal.aborted) showFailure(error)
      }),
    )
  }

  private write(values: Readonly<Record<string, unknown>>) {
    const { isFilling } = this
    this.isFilling = true
    try {
      for (const [name, value] of Object.entries(values)) {
        const field = this.row.findFormField(name)
        if (field && !this.imported.fields?.has(field)) field.setFormFieldValue(value)
      }
    } finally {
      this.isFilling = isFilling
    }
  }

  private ruleOf({ definition }: FormField): FieldRule | undefined {
    return this.rules[definition.dataKey]
  }

  /** A field that takes a column of its own entry keeps what is typed into it. */
  private fillFields(sources: FieldSources, item?: DictionaryItem, changed?: FormField) {
    for (const [name, column] of Object.entries(sources)) {
      const field = this.row.findFormField(name)
      if (!field || this.imported.fields?.has(field)) continue
      if (item || field !== changed) field.setFormFieldValue(item?.extra?.[column])
    }
  }

  private async fillExchangeRates(currencies: FieldSources, currency: FormField) {
    const key = textOf(currency.value)
    if (!key) return
    const { fields } = this.imported
    // Whatever lacks its rate says so.
    await loadCurrencyRates().catch(debugLog)
    if (this.released || textOf(currency.value) !== key) return
    for (const [name, target] of Object.entries(currencies)) {
      const field = this.row.findFormField(name)
      if (field && !fields?.has(field)) fillExchangeRate(field, key, target)
    }
  }

  /** They may have come by now. */
  private async fillMissingRates() {
    for (const [name, { rates = {} }] of Object.entries(this.rules)) {
      const currency = this.row.findFormField(name)
      const missing = Object.entries(rates).filter(([filled]) => {
        const field = this.row.findFormField(filled)
        return field?.emptyReason && field.value === undefined
      })
      if (currency && missing.length) {
        await this.fillExchangeRates(Object.fromEntries(missing), currency)
      }
    }
  }

  /** While a record is taken over, all other fields follow it: only another choice in its own counts, and at once. */
  private async importChosen(change: FieldChange) {
    const { field } = change
    const { running } = this
    if (running && (running.field !== field || running.value === field.value)) return
    running?.ending.abort()
    this.running = undefined
    this.dropFirstEntry(field)
    if (!keyOf(change)) return
    const ending = new AbortController()
    this.running = { field, value: field.value, ending }
    try {
      await this.importRecord(change, ending.signal)
    } catch (error) {
      if (!ending.signal.aborted) showFailure(error)
    }
    if (!ending.signal.aborted) this.running = undefined
  }

  /** The contact of the former customer has gone with him, and so does his address. */
  private dropFirstEntry(owner: FormField) {
    const { firstEntry } = this.ruleOf(owner) ?? {}
    const isEmpty = firstEntry && !this.row.findFormField(firstEntry.field)?.value
    if (isEmpty && firstEntry.fill) this.fillFields(firstEntry.fill)
  }

  private async importRecord(change: FieldChange, signal: AbortSignal) {
    const { importScheme, firstEntry } = this.ruleOf(change.field) ?? {}
    if (!importScheme) return
    const key = keyOf(change)
    await this.imports.runImport(importScheme, key, signal)
    if (!firstEntry) return
    const [first] = await findEntriesOf(firstEntry.dictionary, key)
    if (first && !signal.aborted) await this.choose(first, firstEntry, signal)
  }

  private async choose(
    entry: DictionaryItem,
    { field, fill = {} }: FirstEntry,
    signal: AbortSignal,
  ) {
    this.row.findFormField(field)?.applyDictionarySelection([entry])
    this.fillFields(fill, entry)
    const { importScheme } = this.rules[field] ?? {}
    if (importScheme && entry.value) await this.imports.runImport(importScheme, entry.key, signal)
  }
}

/** The rate of the former currency would be worse than none. */
function fillExchangeRate(field: FormField, currencyId: string, target: string) {
  field.emptyReason = ''
  try {
    field.setFormFieldValue(lookupExchangeRate(currencyId, target))
  } catch (error) {
    field.emptyReason = reasonOf(error)
    field.setFormFieldValue(undefined)
    showFailure(error)
  }
}

/** Empty for a text that was only typed: it names no record. */
function keyOf({ field, item }: FieldChange) {
  const key = item?.key ?? textOf(field.value)
  return Number(key) > 0 ? key : ''
}

/** The first entries of a dictionary that belong to a record. */
export async function findEntriesOf(dictionaryName: string, ownerKey: string) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName)
  if (!dictionary) return []
  return isSearchedByServer(dictionary)
    ? dictionaryCache().fetchDictionaryPage(dictionary, { filterValue: ownerKey })
    : dictionary.filterDictionaryItems(ownerKey)
}
