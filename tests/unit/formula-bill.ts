// A bill without a page, for tests and measurements.
import type { JsonMap } from '@/core/json'
import { FieldDefinition } from '@/forms/fields/definition'
import { nextDetailRowId, RowModels } from '@/forms/record/row-models'
import { parseFormulaDefinition } from '@/formulas/definitions'
import { FormulaEngine } from '@/formulas/engine'
import type { FormulaBlock, FormulaHead } from '@/formulas/page'

/**
 * The part before the dot is the form, the one after it the table. In braces the whole name refers
 * to the block, both in expressions and as the key of a TestBlock, so the two have to come from
 * this one list.
 */
const blockNames: Record<string, string> = {
  h: 'frmContractEdit.FTTable1',
  g: 'ContractProductInfo.FTWriteProduct1',
  p: 'frmProductPartsEx.FTTblParts',
  s: 'frmProductSupply.ftblSupply',
}

/**
 * Formulas by the fields that they fill, as the server sends them. Here "h.x" is a field of the head, "g.x"
 * one of the goods, "p.x" one of their parts and "s.x" one of their suppliers.
 */
export function defineFormulas(formulas: Record<string, string>): JsonMap[] {
  // For example, "g.total" with the text "g.price * h.rate" becomes the field "total" of form
  // "ContractProductInfo" and table "FTWriteProduct1", with the expression
  // "{ContractProductInfo.FTWriteProduct1}.[price] * {frmContractEdit.FTTable1}.[rate]".
  return Object.entries(formulas).map(([target, text]) => {
    const [block = '', field_name] = target.split('.')
    const [form_name, table_name] = blockNames[block]?.split('.') ?? []
    // The word boundary keeps the end of a longer name, such as the "g.x" in "tag.x", from being
    // taken for a block.
    const expression = text.replace(
      /\b([hgps])\.(\w+)/g,
      (_, block, field) => `{${blockNames[block]}}.[${field}]`,
    )
    return { form_name, table_name, field_name, expression }
  })
}

/** Field definitions by name, as the server sends them or read; or only SQL types and decimals: "decimal 4". */
type TestFields = Record<string, string | JsonMap | FieldDefinition>

export function fieldsOfType(type: string, names: readonly string[]): TestFields {
  return Object.fromEntries(names.map((name) => [name, type]))
}

export const decimals = (...names: string[]) => fieldsOfType('decimal 2', names)
export const texts = (...names: string[]) => fieldsOfType('varchar', names)

/**
 * What the formula engine needs of a block, without a page: fields, rows, child blocks and the
 * link to the block above. The engine takes the head in the same shape as the others.
 */
export class TestBlock implements FormulaHead {
  billId = -1
  childBlocks: FormulaBlock[] = []
  currentRowModel: FormulaBlock['currentRowModel']
  readonly fields: readonly FieldDefinition[]
  readonly table: RowModels
  readonly blockReferenceKey: string

  constructor(
    name: 'h' | 'g' | 'p' | 's',
    fields: TestFields,
    readonly link?: FormulaBlock['link'],
  ) {
    this.blockReferenceKey = `{${blockNames[name]}}`
    // A ready definition is used as it is, and an object as the server would send it. "decimal 4"
    // becomes type "decimal" with precision 4; a type without a number gets 2.
    const definitions = Object.entries(fields).map(([field_name, type]) => {
      if (type instanceof FieldDefinition) return type
      if (typeof type !== 'string') return new FieldDefinition({ field_name, ...type })
      const [sys_type, precision = 2] = type.split(' ')
      return new FieldDefinition({
        field_name,
        sys_type,
        precision: Number(precision),
        data_type: 1,
      })
    })
    this.fields = definitions
    this.table = new RowModels(1, () => ({ definitions }))
  }

  addRow(data: JsonMap = {}) {
    // The id is worked out from those already in the table, because a known id would give back its
    // existing row.
    const row = this.table.getOrCreateRowModel(nextDetailRowId(this.table.rows.keys()))
    if (!row) throw new Error('no row')
    row.applyFormData(data)
    return row
  }
}

export interface Bill {
  head?: TestFields
  goods?: TestFields
  parts?: TestFields
  suppliers?: TestFields
  data?: JsonMap
  rows?: JsonMap[]
  formulas: Record<string, string>
}

/** A contract with goods, their parts and who supplies them. */
export async function openBill({
  head = {},
  goods = {},
  parts = {},
  suppliers = {},
  data,
  rows = [],
  formulas,
}: Bill) {
  const main = new TestBlock('h', head)
  // Nobody fills these below the head.
  const products = new TestBlock('g', goods, { field: '_guid', parentField: 'recguid' })
  // A part or a supplier belongs to the goods whose "guid" it carries in "owner".
  const toGoods = { field: 'owner', parentField: 'guid' }
  const components = new TestBlock('p', parts, toGoods)
  const sources = new TestBlock('s', suppliers, toGoods)
  main.childBlocks = [products]
  products.childBlocks = [components, sources]
  const record = main.addRow(data)
  main.currentRowModel = record
  for (const row of rows) products.addRow(row)

  const engine = new FormulaEngine(main, 170001, 1700)
  // Blocks, links and rows are in place before the engine starts. Parts and suppliers begin
  // without rows; a test adds them through the returned blocks.
  await engine.start(defineFormulas(formulas).map(parseFormulaDefinition))

  // "g.price" with index 1 is the price in the second row of goods. An unknown block, a missing
  // row and an unknown field all end in the same error, which names the path.
  const find = (path: string, index = 0) => {
    const [block = '', name = ''] = path.split('.')
    const table = { h: main, g: products, p: components, s: sources }[block]?.table
    const field = [...(table?.rows.values() ?? [])][index]?.findFormField(name)
    if (!field) throw new Error(path)
    return field
  }
  return {
    engine,
    main,
    products,
    components,
    sources,
    type: (path: string, text: string, index = 0) => find(path, index).enterText(text),
    value: (path: string, index = 0) => find(path, index).value,
    // Goes by the number of goods rows at the time of the call, so the path should name a field of
    // the goods.
    column: (path: string) =>
      [...products.table.rows.keys()].map((_, index) => find(path, index).value),
  }
}
