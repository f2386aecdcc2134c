import { markRaw, toRaw } from 'vue'
import { isJsonMap } from '@/core/json'
import { getPostDataList } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { dismissLoading, showLoading } from '@/ui/overlay'
import { addChange, FormulaCalculator, type ChangeOptions, type Changes } from './calculator'
import { parseFormulaDefinition, type FormulaDefinition } from './definitions'
import { loadCurrencyRates } from './exchange-rates'
import type { FormulaBlock, FormulaField, FormulaRow, ImportedValue } from './page'
import type { TableCursor } from './table-cursor'

/** Keeps the values of a bill that depend on others up to date while a page edits it. */
export class FormulaEngine {
  private calculator: FormulaCalculator | undefined
  /** Whether the changes that are announced are the formulas' own. */
  private isFilling = false
  /** What is being calculated, and what has come up in its pauses. */
  private readonly works: Iterator<void>[] = []
  private released = false
  private readonly releases: (() => void)[] = []
  /** Rows that got their defaults during an import. */
  private readonly newRows: [TableCursor, FormulaRow][] = []

  constructor(
    private readonly mainBlock: FormulaBlock,
    private readonly kindId: number,
    private readonly moduleId: number,
  ) {
    markRaw(this)
  }

  /** Called once, when the blocks of the page and the head's fields are there. Calculates nothing yet. */
  async loadFormulas() {
    const data = { module_id: this.moduleId, kind_id: this.kindId }
    const list = await getPostDataList('formula/get', { data })
    await this.start((list ?? []).filter(isJsonMap).map(parseFormulaDefinition))
  }

  async start(definitions: readonly FormulaDefinition[]) {
    this.calculator = new FormulaCalculator(this.mainBlock, definitions)
    await loadLookups(this.calculator)
    if (!this.released) for (const cursor of this.calculator.cursors) this.watchTable(cursor)
  }

  /** Called when the page closes. */
  disposeFormulaEngine() {
    this.released = true
    for (const release of this.releases.splice(0)) release()
  }

  private watchTable(cursor: TableCursor) {
    const { block } = cursor
    this.releases.push(
      block.onRowChange((row) => {
        if (row) void this.applyRow(cursor, toRaw(row))
        else void this.applyChanges(new Map(), { resizedTable: cursor })
      }),
      block.onImportFinished((values) => this.recalculateAllFormulas(values)),
    )
    const watchRow = (row: FormulaRow) => this.watchRow(cursor, toRaw(row))
    if (block.table) this.releases.push(block.table.onRowCreated(watchRow))
    cursor.refresh()
    cursor.rows.forEach(watchRow)
  }

  private watchRow(cursor: TableCursor, row: FormulaRow) {
    this.releases.push(
      row.onFieldChange(({ field }) => {
        if (this.isFilling || isImporting(cursor)) return
        // What the user types stays, even where a formula would fill the field.
        const changes = new Map([[cursor.getParameter(field.field_name), new Set([row])]])
        void this.applyChanges(changes, { keptFields: new Set([toRaw(field)]) })
      }),
      row.addRowHook('defaults', async () => {
        // A row without any value is a blank one, and stays it.
        if (row.fields.every(({ value }) => value === undefined)) return true
        if (isImporting(cursor)) this.newRows.push([cursor, row])
        else await this.applyRow(cursor, row)
        return true
      }),
    )
  }

  /** Takes each value of the row for a new one. */
  private async applyRow(cursor: TableCursor, row: FormulaRow) {
    const changes: Changes = new Map()
    for (const parameter of cursor.parameters) addChange(changes, parameter, row)
    await this.applyChanges(changes)
  }

  /** Fills what depends on imported values; these themselves stay. */
  private async recalculateAllFormulas(values: readonly ImportedValue[]) {
    const changes: Changes = new Map()
    const keptFields = new Set<FormulaField>()
    for (const { block, row, fieldName } of values) {
      const field = row.findFormField(fieldName)
      const cursor = this.calculator?.cursors.find((cursor) => cursor.block === block)
      if (!field || !cursor) continue
      keptFields.add(toRaw(field))
      addChange(changes, cursor.getParameter(fieldName), toRaw(row))
    }
    for (const [cursor, row] of this.newRows.splice(0)) {
      for (const parameter of cursor.parameters) addChange(changes, parameter, row)
    }
    await this.applyChanges(changes, { keptFields })
  }

  /** Done at once, unless there is so much to do that the user has to wait. */
  private async applyChanges(changes: Changes, options?: ChangeOptions) {
    if (this.isFilling || !this.calculator) return
    this.works.push(this.calculator.applyChanges(changes, options))
    if (this.works.length > 1) return
    let isLong = false
    try {
      for (const work of this.works) {
        while (!this.released && !this.isDone(work)) {
          isLong = true
          await showThatItCalculates()
        }
      }
    } finally {
      this.works.length = 0
      if (isLong) dismissLoading({ kind: 'system' })
    }
  }

  /** Goes on until the next pause. */
  private isDone(work: Iterator<void>) {
    this.isFilling = true
    try {
      return !!work.next().done
    } finally {
      this.isFilling = false
    }
  }
}

/** A page that calculates draws nothing, and so it needs a moment for this. */
async function showThatItCalculates() {
  const text = `${translateKey('public.calculation_running')}...`
  showLoading({ text, kind: 'system', closeOnTap: false })
  await new Promise((resolve) => setTimeout(resolve, 30))
}

/** What formulas look up is here before the first of them runs. */
async function loadLookups(calculator: FormulaCalculator) {
  const names = [...calculator.dictionaries]
  await dictionaryCache.loadDictionaries(names)
  const dictionaries = names.flatMap((name) => dictionaryCache.getCachedDictionary(name) ?? [])
  await Promise.all([
    ...dictionaries.map((dictionary) => dictionaryCache.loadFullDictionary(dictionary)),
    calculator.readsCurrencies && loadCurrencyRates(),
  ])
}

/** Then the values are still on their way. */
function isImporting({ block }: TableCursor) {
  return block.importState === 'ready' || block.importState === 'running'
}
