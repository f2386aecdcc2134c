import { followUpKinds } from './follow-ups.ts'
import { columnsOf } from './forms/form.ts'
import { moduleOf, type BillModule } from './modules/module.ts'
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

/** The page that the formulas of a module are for. */
const formulaKindOf = ({ moduleId, formulaKind = moduleId * 100 + 1 }: BillModule) => formulaKind

const FOLLOW_UPS = 3900
/** Each kind of follow-up has a form of its own to edit. */
const followUpKindOf = (id: number) => (FOLLOW_UPS * 100 + id) * 100 + 2

function findFormulas(moduleId: number, kindId: number) {
  if (moduleId === FOLLOW_UPS) {
    return followUpKinds.find(({ id }) => followUpKindOf(id) === kindId)?.formulas
  }
  const module = moduleOf(moduleId)
  return module && formulaKindOf(module) === kindId ? formulasOf(module) : undefined
}

/** Those of a page, as the wire has them. */
export const toWireFormulas = (module_id: number, kind_id: number) =>
  Object.entries(findFormulas(module_id, kind_id) ?? {}).map(([target, expression], index) => {
    const [form_name, table_name, field_name] = target.match(/\w+/g) ?? []
    return { id: index + 1, module_id, kind_id, form_name, table_name, field_name, expression }
  })
