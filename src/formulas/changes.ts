import type { FormulaField, FormulaRow } from './page'
import type { FormulaParameter, TableCursor } from './table-cursor'

/** Fields of a bill, each in some of its rows. */
export class FieldRows {
  private readonly rowsByField = new Map<FormulaParameter, Set<FormulaRow>>()

  add(parameter: FormulaParameter, rows: Iterable<FormulaRow>) {
    const known = this.rowsByField.get(parameter)
    if (!known) this.rowsByField.set(parameter, new Set(rows))
    else for (const row of rows) known.add(row)
  }

  get(parameter: FormulaParameter): ReadonlySet<FormulaRow> {
    return this.rowsByField.get(parameter) ?? noRows
  }

  get size() {
    return this.rowsByField.size
  }

  [Symbol.iterator]() {
    return this.rowsByField[Symbol.iterator]()
  }
}

const noRows: ReadonlySet<FormulaRow> = new Set()

/** What has happened to a bill since its formulas were calculated. */
export class Changes {
  readonly values = new FieldRows()
  /** Fields with values from the user, an import or a rule of the page. */
  readonly enteredFields = new Set<FormulaField>()
  /** Fields that stay as they are this time, whoever has filled them. */
  readonly keptFields = new Set<FormulaField>()
  /** Fields whose formulas lacked something that is there now. */
  readonly retried = new FieldRows()
  /** Where rows were taken out, or blank ones came. */
  readonly resizedTables = new Set<TableCursor>()

  /** The same as it is now, whatever happens next. */
  copy() {
    const copy = new Changes()
    for (const [parameter, rows] of this.values) copy.values.add(parameter, rows)
    for (const [parameter, rows] of this.retried) copy.retried.add(parameter, rows)
    for (const field of this.enteredFields) copy.enteredFields.add(field)
    for (const cursor of this.resizedTables) copy.resizedTables.add(cursor)
    return copy
  }

  get any() {
    return this.values.size > 0 || this.retried.size > 0 || this.resizedTables.size > 0
  }

  /** Rows that have lost their owner are out as well. */
  isResized(cursor: TableCursor): boolean {
    if (this.resizedTables.has(cursor)) return true
    return !!cursor.link && !!cursor.parent && this.isResized(cursor.parent)
  }

  addRow(cursor: TableCursor, row: FormulaRow) {
    for (const parameter of cursor.parameters) this.values.add(parameter, [row])
  }

  addEntered(parameter: FormulaParameter, row: FormulaRow, field: FormulaField) {
    this.values.add(parameter, [row])
    this.enteredFields.add(field)
  }
}
