import { textOf, type JsonMap } from '@/core/json'
import { eitherSignal, RequestError } from '@/core/requests'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import { asConsequence } from '@/forms/record/causes'
import type { FormField } from '@/forms/record/form-field'
import type { FieldValue } from '@/forms/fields/types'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import type { FormulaEngine } from '@/formulas/engine'
import { showFailure } from '@/ui/overlay'
import { unitFieldOf } from '../model/block-kind'
import type { RecordPlace } from '../model/edit-rules'
import type { FieldSources, FieldRule, FieldRules, RuleImports } from '../model/field-rule'
import { ImportWriting, isChangedSince, type WrittenFields } from './import-writing'
import { RateFiller } from './rate-filler'

interface Choice {
  field: FormField
  /** That of the chosen record; empty where none was chosen. */
  key: string
  /** What the record held then. */
  before: JsonMap
}

interface RunningImport {
  field: FormField
  key: string
  value: FieldValue
  ending: AbortController
  /** Where an entry is chosen that belongs to the record. */
  entryField: FormField | undefined
  /** What was chosen or typed there last, until its own data come. */
  entry?: Choice
  /** Those are on their way. */
  entryEnding?: AbortController
}

interface RunningRule {
  ending: AbortController
  /** What the user, an import or a later rule has written since it began. */
  written: Set<FormField>
  isCalculation: boolean
  /** The choice whose data are on their way. */
  awaited?: { field: FormField; value: FieldValue } | undefined
}

/** Lets a record follow what is chosen in its fields, as its module tells. */
export class FieldRuleRunner {
  private running: RunningImport | undefined
  /** The field that a rule of its own is filling. */
  private filled: FormField | undefined
  /** The rule whose values are being written. */
  private filling: RunningRule | undefined
  /** By their turns, in the order in which they began. */
  private readonly runs = new Map<string, RunningRule>()
  /** What was chosen last: an import may well name the same entry again. */
  private readonly chosen = new Map<FormField, DictionaryItem>()
  private released = false
  readonly rates: RateFiller

  constructor(
    private readonly row: RecordRowModel,
    private readonly rules: FieldRules,
    private readonly place: RecordPlace,
    private readonly imports: RuleImports,
    private readonly imported = new ImportWriting(),
    private readonly engine?: FormulaEngine,
  ) {
    this.rates = new RateFiller(row, rules, imported, () => this.released)
  }

  /** Nothing that is on its way comes any more. */
  dispose() {
    this.released = true
    this.running?.ending.abort()
    for (const { ending } of this.runs.values()) ending.abort()
  }

  /** The same until the function is called that this gives. */
  pause() {
    this.dispose()
    this.running = undefined
    this.runs.clear()
    return () => void (this.released = false)
  }

  follow(change: FieldChange) {
    const { field } = change
    const isImported = !!this.imported.fields
    this.noteChange(change)
    const rule = this.ruleOf(field)
    if (!rule || field === this.filled || this.released) return
    if (rule.fill || rule.bring) {
      this.filled = field
      this.fillFields(rule.fill, change)
      this.fillFields(rule.bring, change, { keepsStored: true })
      this.filled = undefined
    }
    if (rule.rates) {
      this.row.saveAfter(this.rates.fill(rule.rates, field))
    }
    if (rule.importScheme && isImported) this.endReplaced(field)
    else if (rule.importScheme) this.row.saveAfter(this.importChosen(change))
    if (rule.run && !this.filling) this.run(rule.run, rule, change, isImported)
  }

  private noteChange(change: FieldChange) {
    const { field, item } = change
    // What only follows from it is worked out anew with its next value.
    if (!this.filling && field.value !== undefined) this.imported.fields?.add(field)
    for (const run of this.runs.values()) {
      // What began earlier comes too late.
      if (run === this.filling) break
      run.written.add(field)
    }
    if (item) this.chosen.set(field, item)
    const isCleared = field.value === undefined && !field.cause && !this.imported.fields
    const isOfUser = !!item || field.isBeingTyped || isCleared
    if (!isOfUser || field !== this.running?.entryField) return
    this.running.entry = this.choiceOf(change)
    this.running.entryEnding?.abort()
  }

  private choiceOf(change: FieldChange): Choice {
    return { field: change.field, key: keyOf(change), before: { ...this.row.data } }
  }

  private entryOf({ field, item }: FieldChange) {
    const held = textOf(field.value)
    // An empty field holds none, also of those without a key.
    const last = held ? this.chosen.get(field) : undefined
    const isLast = last && [last.key, last.value].includes(held)
    return item ?? (isLast ? last : undefined)
  }

  private run(
    run: NonNullable<FieldRule['run']>,
    rule: FieldRule,
    change: FieldChange,
    isImported: boolean,
  ) {
    const { field } = change
    const { turn = field.definition.dataKey } = rule
    const former = this.runs.get(turn)
    const isAwaited = former?.awaited?.field === field && former.awaited.value === field.value
    // The data of a product name it once more, and so do those of one that was chosen before its size.
    if (isImported && isAwaited) return
    former?.ending.abort()
    this.runs.delete(turn)
    const running: RunningRule = {
      ending: new AbortController(),
      written: new Set(),
      isCalculation: !!rule.isCalculation,
    }
    this.runs.set(turn, running)
    const { signal } = running.ending
    const { row, place, imports, engine } = this
    const { fields } = this.imported
    const fill = (values: Readonly<Record<string, unknown>>) => {
      if (signal.aborted) return
      asConsequence(field, () => this.write(values, running, fields))
    }
    const work = run(change, { ...place, row, signal, isImported, fill, imports, engine })
    if (!work) return
    running.awaited = { field, value: field.value }
    row.saveAfter(
      work
        .catch((error: unknown) => {
          if (!signal.aborted) tellFailure(error, field)
        })
        .finally(() => (running.awaited = undefined)),
    )
  }

  private write(
    values: Readonly<Record<string, unknown>>,
    rule: RunningRule,
    imported: WrittenFields | undefined,
  ) {
    const { filling } = this
    this.filling = rule
    try {
      for (const [name, value] of Object.entries(values)) {
        const field = this.row.findFormField(name)
        const isKept = field && (imported?.has(field) || rule.written.has(field))
        if (isKept) continue
        if (rule.isCalculation) field?.workOut(value)
        else field?.setFormFieldValue(value)
      }
    } finally {
      this.filling = filling
    }
  }

  private ruleOf({ definition }: FormField): FieldRule | undefined {
    return this.rules[definition.dataKey]
  }

  /**
   * A field that takes a column of its own entry keeps what is typed into it, or into the sheet of its dictionary. So do
   * the others what was typed into them, as long as no entry is chosen.
   */
  private fillFields(
    sources: FieldSources = {},
    change: FieldChange,
    { keepsStored = false } = {},
  ) {
    const item = this.entryOf(change)
    const isTyped = change.field.isBeingTyped || (!!change.item && !change.item.extra)
    // Whoever corrects a text may well empty it first.
    const isOfUser = !change.field.cause && !this.imported.fields
    for (const [name, column] of Object.entries(sources)) {
      const field = this.row.findFormField(name)
      if (!field || this.imported.fields?.has(field) || this.countsCartons(field)) continue
      const isOwn = !field.cause && (keepsStored ? isOfUser : isTyped && field.isChangedByUser)
      if (item?.extra || !(isOwn || field === change.field)) {
        field.setFormFieldValue(item?.extra?.[column])
      }
    }
  }

  /**
   * Whether it is the unit of goods that are counted in cartons, for example. That of a customs code would make as many
   * pieces of them, at the price of a carton.
   */
  private countsCartons({ definition, value }: FormField) {
    const { block } = this.place
    if (!block || definition.dataKey !== unitFieldOf(block.kind)) return false
    const { unitrate, stdunit } = this.row.data
    return (Number(unitrate) || 1) !== 1 || (!!value && !!stdunit && value !== stdunit)
  }

  /** While a record is taken over, all other fields follow it: only another choice in its own counts, and at once. */
  private async importChosen(change: FieldChange) {
    const { field } = change
    const { running } = this
    if (running && (running.field !== field || running.value === field.value)) return
    running?.ending.abort()
    this.running = undefined
    const choice = this.choiceOf(change)
    if (!choice.key) return
    const { firstEntry } = this.ruleOf(field) ?? {}
    const entryField = this.row.findFormField(firstEntry?.field)
    const { key } = choice
    const started = { field, key, value: field.value, ending: new AbortController(), entryField }
    this.running = started
    const { signal } = started.ending
    try {
      await this.importRecord(choice, started, signal)
    } catch (error) {
      if (signal.aborted) return
      holdChoice(error, field)
      tellFailure(error, field, entryField)
    }
    if (!signal.aborted) this.running = undefined
  }

  /** An import of another record has put that one's choice in the place of the user's. */
  private endReplaced(field: FormField) {
    const { running } = this
    if (running?.field !== field || running.value === field.value) return
    if (field.selectedItems[0]?.key === running.key) return
    running.ending.abort()
    this.running = undefined
  }

  private async importRecord(
    { field, key, before }: Choice,
    running: RunningImport,
    signal: AbortSignal,
  ) {
    const { importScheme, firstEntry } = this.ruleOf(field) ?? {}
    if (!importScheme || !key) return
    await asConsequence(field, () => this.imports.runImport(importScheme, key, signal, before))
    if (!firstEntry) return
    const [first] = await findEntriesOf(firstEntry.dictionary, key)
    if (signal.aborted) return
    // Another import may have named one meanwhile.
    const isFilled = !!running.entryField && isChangedSince(before, running.entryField)
    if (first && !running.entry && !isFilled) {
      asConsequence(field, () => this.chooseFirst(first, running, before))
    }
    // The user can go on choosing while the data of one come.
    while (running.entry && !signal.aborted) {
      const { entry } = running
      running.entry = undefined
      await this.importEntry(entry, running)
    }
  }

  /** Another choice ends it, and so does what ends the whole. */
  private async importEntry(entry: Choice, running: RunningImport) {
    const ending = new AbortController()
    running.entryEnding = ending
    const { signal, release } = eitherSignal(running.ending.signal, ending.signal)
    try {
      await this.importRecord(entry, running, signal)
    } catch (error) {
      if (!signal.aborted) throw error
    } finally {
      release()
    }
  }

  /** It belongs to the chosen record: what the user has written since he chose that one stays. */
  private chooseFirst(first: DictionaryItem, running: RunningImport, before: JsonMap) {
    const kept = this.row.fields.filter((field) => isChangedSince(before, field))
    this.imported.takeUp(() => running.entryField?.applyDictionarySelection([first]), kept)
    if (running.entry) running.entry.before = before
  }
}

/**
 * Without an answer the data of the former choice still stand beside the new one. Where the server itself fails, choosing
 * again would help nobody.
 */
export function holdChoice(error: unknown, field: FormField) {
  field.isUnanswered = error instanceof RequestError && error.isLost
}

/** Whoever chooses the same again tries again. */
function tellFailure(error: unknown, ...chosen: (FormField | undefined)[]) {
  for (const field of chosen) if (field) field.isIncomplete = true
  showFailure(error)
}

/** Empty for a text that was only typed: it names no record. */
function keyOf({ field, item }: FieldChange) {
  const key = item?.key ?? (field.isBeingTyped ? '' : textOf(field.value))
  return Number(key) > 0 ? key : ''
}

/** The first entries of a dictionary that belong to a record. Without its key the server would name those of all. */
export async function findEntriesOf(dictionaryName: string, ownerKey: string) {
  if (!(Number(ownerKey) > 0)) return []
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName)
  if (!dictionary) return []
  return isSearchedByServer(dictionary)
    ? dictionaryCache().fetchDictionaryPage(dictionary, { filterValue: ownerKey })
    : dictionary.filterDictionaryItems(ownerKey)
}
