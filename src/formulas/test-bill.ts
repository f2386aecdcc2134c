// A bill without a page, for tests and measurements.
import type { JsonMap } from '@/core/json'
import { FormField } from '@/forms/fields/form-field'
import { RowModels } from '@/forms/record-row/row-models'
import type { FormulaBlock, FormulaRow, ImportedValue } from './page'

/**
 * Form and table, joined by a dot. Formulas and blocks both take their names from here, since a
 * reference finds its block only if the two are equal.
 */
const blockNames: Record<string, string> = {
  h: 'frmContractEdit.FTTable1',
  g: 'ContractProductInfo.FTWriteProduct1',
  p: 'frmProductPartsEx.FTTblParts',
}

/**
 * Formulas by the fields that they fill, as the server sends them. Here "h.x" is a field of the head, "g.x"
 * one of the goods and "p.x" one of their parts.
 */
export function defineFormulas(formulas: Record<string, string>): JsonMap[] {
  // For example, 'h.rmb' with 'h.money * 2' fills rmb and has the expression
  // '{frmContractEdit.FTTable1}.[money] * 2'.
  return Object.entries(formulas).map(([target, text]) => {
    const [block = '', field_name] = target.split('.')
    const [form_name, table_name] = blockNames[block]?.split('.') ?? []
    const expression = text.replace(
      /\b([hgp])\.(\w+)/g,
      (_, block, field) => `{${blockNames[block]}}.[${field}]`,
    )
    return { form_name, table_name, field_name, expression }
  })
}

/** Field definitions by name, or only their SQL types and decimals: "decimal 4". */
export type TestFields = Record<string, string | JsonMap>

export function fieldsOfType(type: string, names: readonly string[]): TestFields {
  return Object.fromEntries(names.map((name) => [name, type]))
}

type ImportListener = Parameters<FormulaBlock['onImportFinished']>[0]

/**
 * Stands in for a block of the page: it holds fields and rows, and passes on row changes and
 * imports when a test says so.
 */
export class TestBlock implements FormulaBlock {
  billId = -1
  importState: FormulaBlock['importState'] = 'none'
  childBlocks: TestBlock[] = []
  currentRow: FormulaBlock['currentRow']
  readonly fields: readonly FormField[]
  readonly table: RowModels
  private readonly rowListeners = new Set<(row?: FormulaRow) => void>()
  private readonly importListeners = new Set<ImportListener>()

  readonly blockReferenceKey: string

  constructor(
    name: 'h' | 'g' | 'p',
    fields: TestFields,
    readonly link?: FormulaBlock['link'],
  ) {
    // Has the same form as the references that defineFormulas writes, braces included.
    this.blockReferenceKey = `{${blockNames[name]}}`
    // 'decimal 4' becomes the type decimal with precision 4; without a number the precision is 2.
    // A definition given as an object gets no such defaults.
    const definitions = Object.entries(fields).map(([field_name, type]) => {
      if (typeof type !== 'string') return { field_name, ...type }
      const [sys_type, precision = 2] = type.split(' ')
      return { field_name, sys_type, precision: Number(precision), data_type: 1 }
    })
    this.fields = definitions.map((definition) => new FormField(definition))
    this.table = new RowModels(1, () => ({ definitions }))
  }

  addRow(data: JsonMap = {}) {
    // The ids run -1, -2, -3 with the number of rows, so new rows do not collide as long as none
    // is removed.
    const row = this.table.getOrCreateRowModel(-1 - this.table.rows.size)
    if (!row) throw new Error('no row')
    row.applyFormData(data)
    return row
  }

  onRowChange(listener: (row?: FormulaRow) => void) {
    this.rowListeners.add(listener)
    // Hands back the way to unsubscribe; void drops the boolean that delete returns.
    return () => void this.rowListeners.delete(listener)
  }

  /**
   * Adding a row does not call this; a test announces the change itself.
   */
  announceRowChange(row?: FormulaRow) {
    for (const listener of this.rowListeners) listener(row)
  }

  onImportFinished(listener: ImportListener) {
    this.importListeners.add(listener)
    return () => void this.importListeners.delete(listener)
  }

  async finishImport(values: readonly ImportedValue[]) {
    // Set first, so that listeners already see the import as done. They run one after another, and
    // one that fails stops the rest.
    this.importState = 'done'
    for (const listener of this.importListeners) await listener(values)
  }
}
