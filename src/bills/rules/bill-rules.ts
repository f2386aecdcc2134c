import { effectScope, watch } from 'vue'
import type { FormField } from '@/forms/record/form-field'
import type { FieldChange, RecordRowModel } from '@/forms/record/record-row-model'
import type { RowModels } from '@/forms/record/row-models'
import type { FormulaEngine } from '@/formulas/engine'
import type { Bill } from '../model/bill'
import { withBlocksBelow } from '../model/bill-block'
import type { EditRules, RecordPlace } from '../model/edit-rules'
import { FieldRuleRunner } from './field-rules'
import { currencyOf, tellKeptPrices, proposePricesAnew } from './goods-prices'
import { ImportWriting } from './import-writing'
import type { RuleImports } from '../model/field-rule'
import { outerSizeRules } from './outer-size'
import { rulesOfRows } from './row-rules'

/** Lets all records of a bill follow what changes in them, as its module tells, until the bill closes. */
export class BillRules {
  /** Of those records in which something has changed. */
  private readonly runners = new Map<RecordRowModel, FieldRuleRunner>()
  private readonly imported = new ImportWriting()
  private readonly scope = effectScope(true)
  private readonly releases: (() => void)[] = []

  constructor(
    private readonly bill: Bill,
    private readonly imports: RuleImports,
    private readonly engine: FormulaEngine | undefined,
  ) {
    const { head = {} } = bill.model.module
    this.watchTable(bill.table, { bill }, head)
    for (const block of withBlocksBelow(bill.blocks)) {
      this.watchTable(block.table, { bill, block }, rulesOfRows(block.kind))
    }
    const followCurrency = () => proposePricesAnew(bill, engine)
    this.scope.run(() => {
      watch(() => currencyOf(bill), followCurrency)
      tellKeptPrices(bill, engine)
    })
  }

  dispose() {
    this.scope.stop()
    for (const release of this.releases.splice(0)) release()
    for (const runner of this.runners.values()) runner.dispose()
    this.runners.clear()
  }

  /**
   * What an import writes stays, whatever else follows from it, and starts no other import. `kept`: what the user has
   * written in the meantime stays as well.
   */
  takeUpImport(write: () => void, kept?: readonly FormField[]) {
    this.imported.takeUp(write, kept)
  }

  /** Lets a record that has come in with its values follow them, as if they had been written one by one. */
  followValues(row: RecordRowModel, { block }: RecordPlace) {
    const { head = {} } = this.bill.model.module
    const rules = this.rulesOf(block ? rulesOfRows(block.kind) : head)
    const filled = Object.keys(rules).filter((name) => row.data[name] !== undefined)
    if (!filled.length) return
    this.takeUpImport(() => {
      this.imported.fields?.addValuesOf(row)
      for (const name of filled) {
        const field = row.findFormField(name)
        if (field) row.announceChange({ field })
      }
    })
  }

  /** What came from another version of the bill may be in another currency. */
  async takeUpCurrency(former: Bill) {
    const { bill, engine } = this
    if (currencyOf(former) !== currencyOf(bill)) await proposePricesAnew(bill, engine)
  }

  /** Fills the rates that belong to the currencies of a new bill. */
  async fillFirstRates() {
    const { head, model } = this.bill
    const rules = model.module.head ?? {}
    if (!head) return
    const options = { mayLack: rules.mayLackFirstRates }
    await this.runnerOf(head, { bill: this.bill }, rules).rates.fillFirst(options)
  }

  /**
   * The user gives up what he has done to a row: nothing comes after it. Nor does anything follow from what is put back,
   * until the function is called that this gives.
   */
  giveUp() {
    const goOn = [...this.runners.values()].map((runner) => runner.pause())
    return () => goOn.forEach((resume) => resume())
  }

  private watchTable(table: RowModels, place: RecordPlace, rules: EditRules) {
    const watchRow = (row: RecordRowModel) => {
      const follow = (change: FieldChange) => this.runnerOf(row, place, rules).follow(change)
      this.releases.push(row.onFieldChange(follow))
    }
    const follow = (row: RecordRowModel) => this.scope.run(() => rules.follow?.(row, place))
    for (const row of table.rows.values()) {
      watchRow(row)
      follow(row)
      // Before a save it gets what has not come yet.
      if (row.loadedValues.size) this.runnerOf(row, place, rules)
      this.calculateAnew(row, rules)
    }
    const watchNewRow = (row: RecordRowModel) => {
      watchRow(row)
      if (!rules.follow) return
      // It has no fields yet.
      const release = row.addRowHook('loaded', () => {
        release()
        follow(row)
        return true
      })
    }
    this.releases.push(table.onRowCreated(watchNewRow))
  }

  /** Changes that a record has by now were made in an older version of it. What they work out follows from this one. */
  private calculateAnew(row: RecordRowModel, rules: EditRules) {
    if (!row.loadedValues.size) return
    const own = this.rulesOf(rules)
    const changed = row.fields.filter(({ assigned }) => assigned)
    const causes = changed.filter(({ definition }) => own[definition.dataKey]?.isCalculation)
    this.takeUpImport(() => {
      for (const field of causes) row.announceChange({ field, isCarried: true })
    }, changed)
  }

  private runnerOf(row: RecordRowModel, place: RecordPlace, rules: EditRules) {
    const known = this.runners.get(row)
    if (known) return known
    const { imports, imported, engine } = this
    const runner = new FieldRuleRunner(row, this.rulesOf(rules), place, imports, imported, engine)
    this.runners.set(row, runner)
    return runner
  }

  private rulesOf({ rules }: EditRules) {
    return { ...outerSizeRules, ...rules }
  }
}
