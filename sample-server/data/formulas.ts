import { columnsOf } from './forms/form.ts'
import type { BillModule } from './modules/module.ts'
import { amountColumns } from './modules/sample-heads.ts'

/** Movements and stocktakes: the amount of their goods is how many there are, and no money. */
const stockModules = [6351, 6361]

/** The formulas of a module by the fields that they fill, in the language of the ERP. */
function formulasOf({ moduleId, main, formulaTables = [] }: BillModule): Record<string, string> {
  const [head, goods] = formulaTables.map((name) => `{${name}}`)
  const headColumns = columnsOf(main.forms[0]?.fields ?? [])
  const rowColumns = columnsOf(main.sub[0]?.forms[0]?.fields ?? [])
  const currency = headColumns.find((column) => column.startsWith('moneykind'))
  const formulas: Record<string, string> = {}
  if (goods && rowColumns.includes('amount') && !stockModules.includes(moduleId)) {
    const quantity = rowColumns.includes('goodsnum') ? 'goodsnum' : 'num'
    formulas[`${goods}.[amount]`] = `${goods}.[${quantity}] * ${goods}.[price]`
    formulas[`${goods}.[piecenum]`] = `// the last carton may be half empty\r
IIF(${goods}.[packagenum] = 0, 0, CEILING(${goods}.[${quantity}] / ${goods}.[packagenum]))`
    for (const column of amountColumns.filter((name) => headColumns.includes(name))) {
      formulas[`${head}.[${column}]`] = `SUM(${goods}.[amount])`
    }
  }
  // A currency counts as what one unit of it is worth.
  if (currency && headColumns.includes('exchangerate')) {
    formulas[`${head}.[exchangerate]`] = `${head}.[${currency}]`
  }
  return formulas
}

/** As the wire has them. */
export const toWireFormulas = (module: BillModule) =>
  Object.entries(formulasOf(module)).map(([target, expression], index) => {
    const [form_name, table_name, field_name] = target.match(/\w+/g) ?? []
    const page = { module_id: module.moduleId, kind_id: formulaKindOf(module) }
    return { id: index + 1, ...page, form_name, table_name, field_name, expression }
  })

/** The page that the formulas are for. */
export const formulaKindOf = ({ moduleId, formulaKind = moduleId * 100 + 1 }: BillModule) =>
  formulaKind
