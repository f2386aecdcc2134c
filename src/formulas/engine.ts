import { markRaw, toRaw } from 'vue'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { dismissLoading, showLoading } from '@/ui/overlay'
import { FormulaCalculator } from './calculator'
import { Changes, FieldRows } from './changes'
import { parseFormulaDefinition, type FormulaDefinition } from './definitions'
import { loadCurrencyRates } from './exchange-rates'
import type { FormulaBlock, FormulaField, FormulaHead, FormulaRow, ImportFieldValue } from './page'
import type { TableCursor } from './table-cursor'

/** Rules and formulas that answer each other longer than this would do so for ever. */
const MAX_ROUNDS = 20

/** The formulas of a kind of bill; 0: it has none. */
export async function fetchFormulas(kind_id: number, module_id: number) {
  if (!kind_id) return []
  const data = { module_id, kind_id }
  const list = await currentSession().loadDataList('formula/get', { data })
  return list.map(parseFormulaDefinition)
}

/**
 * Keeps the values of a bill that depend on others up to date while a page edits it. The page
 * - calls `loadFormulas` once, when the record is there. The rows of all blocks that formulas name come then: a sum
 *   would lack what came later;
 * - has nothing to do when a field changes, whether by the user or by its own rules, when a new row gets its
 *   defaults, and when rows are taken out;
 * - runs within `calculateAfterImport` what puts in rows with their values, such as imports and copies;
 * - awaits `finishCalculation` before it saves, and calls `disposeFormulaEngine` when it closes.
 */
export class FormulaEngine {
  private calculator: FormulaCalculator | undefined
  private changes = new Changes()
  /** How often the formulas have gone on with what rules of the page made of their results. */
  private rounds = 0
  private isCalculating = false
  private calculation: Promise<void> | undefined
  private readonly imports = new Set<Promise<unknown>>()
  /** What imports have brought without a value. */
  private emptied = new FieldRows()
  private findKept: () => readonly FormulaField[] = () => []
  private released = false
  private readonly releases: (() => void)[] = []

  constructor(
    private readonly head: FormulaHead,
    private readonly kindId: number,
    private readonly moduleId: number,
  ) {
    markRaw(this)
  }

  /** Calculates nothing yet. `asked`: where the page has not waited for the record to ask for them. */
  async loadFormulas(asked = fetchFormulas(this.kindId, this.moduleId)) {
    await this.start(await asked)
  }

  async start(definitions: readonly FormulaDefinition[]) {
    await loadNamedBlocks(this.head.childBlocks, definitions)
    const calculator = new FormulaCalculator(this.head, definitions)
    await preloadFormulaDictionaries(calculator)
    // Without the rates only those formulas fail that need one.
    if (calculator.readsCurrencies) await loadCurrencyRates().catch(debugLog)
    if (this.released) return
    this.calculator = calculator
    for (const cursor of calculator.cursors) this.watchTable(cursor)
  }

  /** Whether a formula has given the field its value. What somebody has written since can still wait for an import. */
  isCalculated(field: FormulaField) {
    const own = toRaw(field)
    return !this.changes.enteredFields.has(own) && !!this.calculator?.isCalculated(own)
  }

  /**
   * Formulas wait while an import fills the bill. Then they fill what depends on the values that it has put into the
   * given list; these themselves stay. What an import calls in its turn is part of it.
   */
  async calculateAfterImport<Result>(
    runImport: (values: ImportFieldValue[]) => Promise<Result>,
  ): Promise<Result> {
    const values: ImportFieldValue[] = []
    const running = Promise.resolve(values).then(runImport)
    this.imports.add(running)
    try {
      return await running
    } finally {
      this.imports.delete(running)
      for (const value of values) this.takeImportedValue(value)
      await this.calculate()
      if (!this.imports.size) await this.fillEmptied()
    }
  }

  /**
   * What has come without a value can be worked out, but only once the others have followed it: an amount that is still that
   * of the goods before would bring their price back.
   */
  private async fillEmptied() {
    const { emptied } = this
    this.emptied = new FieldRows()
    for (const [parameter, rows] of emptied) {
      const isEmpty = (row: FormulaRow) =>
        row.findFormField(parameter.fieldName)?.value === undefined
      const empty = [...rows].filter(isEmpty)
      if (empty.length) this.changes.retried.add(parameter, empty)
    }
    await this.calculate()
  }

  hasFormula(place: ImportFieldValue) {
    return !!this.calculator?.formulasOf(place).length
  }

  /** Whether the formula of a field only fills it where it is empty, for example. */
  keepsWhatItFinds(place: ImportFieldValue) {
    return !!this.calculator?.formulasOf(place).some(({ readsItself }) => readsItself)
  }

  /** Empties fields: formulas that keep what they find there fill them anew. */
  async fillAnew(fields: readonly ImportFieldValue[]) {
    const filling = this.calculateAfterImport(async (values) => {
      values.push(...fields.map((value) => ({ ...value, isCalculated: true })))
    })
    for (const { row, fieldName } of fields) {
      row.findFormField(fieldName)?.setFormFieldValue(undefined)
    }
    await filling
  }

  /** `find` tells which fields stay as they are when formulas follow the record itself, such as its currency. */
  keepInRows(find: () => readonly FormulaField[]) {
    this.findKept = find
  }

  /** Works out what a row holds that was missing when the others got their values. */
  async calculateRow(block: FormulaBlock, row: FormulaRow) {
    const parameters = this.calculator?.findCursor(block)?.parameters ?? []
    for (const parameter of parameters) this.changes.retried.add(parameter, [toRaw(row)])
    await this.calculate()
  }

  /** Ends when all values are there, those of an import too. */
  async finishCalculation() {
    while (this.imports.size) await Promise.allSettled(this.imports)
    await this.calculation
    await this.fillFieldsWithoutRate()
  }

  /** Answers a function for who takes back what has changed since: it is neither worked out nor anybody's entry. */
  remember() {
    const restoreEntries = this.calculator?.rememberEntries()
    // Some may still wait for an import.
    const changes = this.changes.copy()
    return () => {
      this.changes = changes.copy()
      restoreEntries?.()
    }
  }

  disposeFormulaEngine() {
    this.released = true
    for (const release of this.releases.splice(0)) release()
  }

  /** The rates may have come by now. */
  private async fillFieldsWithoutRate() {
    const fields = this.calculator?.takeFieldsWithoutRate()
    if (!fields?.size) return
    await loadCurrencyRates().catch(debugLog)
    for (const [parameter, rows] of fields) this.changes.retried.add(parameter, rows)
    await this.calculate()
  }

  private watchTable(cursor: TableCursor) {
    const { table } = cursor.block
    if (!table) return
    const watchRow = (row: FormulaRow) => this.watchRow(cursor, toRaw(row))
    for (const row of table.rows.values()) watchRow(row)
    const followRemoval = ({ lostRows }: { lostRows: boolean }) => {
      if (lostRows) this.changes.resizedTables.add(cursor)
      void this.calculate()
    }
    this.releases.push(table.onRowCreated(watchRow), table.onRowsChange(followRemoval))
  }

  private watchRow(cursor: TableCursor, row: FormulaRow) {
    this.releases.push(
      row.onFieldChange((change) => {
        const field = toRaw(change.field)
        const parameter = cursor.findParameter(field.field_name)
        if (!parameter || field === this.calculator?.filledField) return
        this.changes.addEntered(parameter, row, field)
        void this.calculate()
      }),
      row.addRowHook('defaults', async () => {
        // A row without any value is a blank one, and stays it. It counts all the same.
        if (isBlank(cursor.block, row)) this.changes.resizedTables.add(cursor)
        else this.changes.addRow(cursor, row)
        await this.calculate()
        return true
      }),
    )
  }

  private takeImportedValue({ block, row, fieldName, isCalculated, isKept }: ImportFieldValue) {
    const parameter = this.calculator?.findCursor(block)?.findParameter(fieldName)
    if (!parameter) return
    const field = row.findFormField(fieldName)
    if (field && isKept) return void this.changes.enteredFields.add(toRaw(field))
    if (field && field.value === undefined) this.emptied.add(parameter, [toRaw(row)])
    if (field && !isCalculated) return this.changes.addEntered(parameter, toRaw(row), toRaw(field))
    if (field) {
      this.changes.enteredFields.delete(toRaw(field))
      this.calculator?.takeResult(toRaw(field))
      this.changes.retried.add(parameter, [toRaw(row)])
    }
    this.changes.values.add(parameter, [toRaw(row)])
  }

  private calculate(): Promise<void> | undefined {
    if (this.imports.size) return undefined
    if (!this.isCalculating) this.calculation = this.applyChanges()
    return this.calculation
  }

  /** Done at once, unless there is so much to do that the user has to wait. */
  private async applyChanges() {
    if (!this.calculator || !this.changes.any) return
    const work = this.calculator.applyChanges(() => this.takeChanges())
    let isLong = false
    this.isCalculating = true
    this.rounds = 0
    try {
      while (!this.released && !work.next().done) {
        isLong = true
        await showThatItCalculates()
      }
    } finally {
      this.isCalculating = false
      if (isLong) dismissLoading({ kind: 'system' })
    }
  }

  private takeChanges() {
    const { changes } = this
    if (!changes.any || this.imports.size || this.rounds === MAX_ROUNDS) return undefined
    const [head] = this.calculator?.cursors ?? []
    const isOfHead = [...changes.values].some(([{ cursor }]) => cursor === head)
    if (isOfHead) for (const field of this.findKept()) changes.keptFields.add(toRaw(field))
    this.rounds += 1
    this.changes = new Changes()
    return changes
  }
}

function isBlank({ fields }: FormulaBlock, { data }: FormulaRow) {
  const values = toRaw(data)
  return fields.every(({ field_name }) => values[field_name.toLowerCase()] === undefined)
}

/** A page that calculates draws nothing, and so it needs a moment for this. */
async function showThatItCalculates() {
  const text = `${translateKey('public.calculation_running')}...`
  showLoading({ text, kind: 'system', closeOnTap: false })
  await pause(30)
}

/** Whether or not anybody looks at them: what isn't there would count as nothing. The server's formulas need none. */
async function loadNamedBlocks(
  blocks: readonly FormulaBlock[],
  definitions: readonly FormulaDefinition[],
): Promise<void> {
  const isNamed = ({ blockReferenceKey }: FormulaBlock) =>
    !!blockReferenceKey &&
    definitions.some(
      ({ text, targetReference }) =>
        text &&
        `${targetReference} ${text}`.toLowerCase().includes(blockReferenceKey.toLowerCase()),
    )
  await Promise.all(
    blocks.map(async (block) => {
      if (isNamed(block)) await block.loadRows?.()
      await loadNamedBlocks(block.childBlocks, definitions)
    }),
  )
}

/** What formulas look up is here before the first of them runs. */
async function preloadFormulaDictionaries({ dictionaries }: FormulaCalculator) {
  const names = [...dictionaries]
  await dictionaryCache().loadDictionaries(names)
  const cached = names.flatMap((name) => dictionaryCache().getCachedDictionary(name) ?? [])
  await Promise.all(cached.map((dictionary) => dictionaryCache().loadFullDictionary(dictionary)))
}
