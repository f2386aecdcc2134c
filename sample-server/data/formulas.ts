import { followUpKinds } from './follow-ups.ts'
import { columnsOf } from './forms/form.ts'
import { dollar } from './modules/goods.ts'
import { moduleOf, type BillModule } from './modules/module.ts'
import { amountColumns } from './modules/sample-heads.ts'

/** The formulas of a form by the fields that they fill, in the language of the ERP. */
type Formulas = Record<string, string>

/** What formulas call the tables of a bill. */
interface Tables {
  head: string
  goods?: string | undefined
  costs?: string | undefined
  fees?: string | undefined
  /** The field of the head with the currency: in a formula it is what one unit of it is worth. */
  currency?: string | undefined
}

/** Movements and stocktakes: the amount of their goods is how many there are, and no money. */
const stockModules = [6351, 6361]

function formulasOf(module: BillModule): Formulas {
  const [head = '', goods, costs, fees] = (module.formulaTables ?? []).map((name) => `{${name}}`)
  const headColumns = columnsOf(module.main.forms[0]?.fields ?? [])
  const currency = headColumns.find((column) => column.startsWith('moneykind'))
  const tables = { head, goods, costs, fees, currency: currency && `${head}.[${currency}]` }
  return {
    ...(goods && formulasOfGoods(module, tables, headColumns)),
    ...(costs && formulasOfCosts(tables, headColumns)),
    ...(currency &&
      headColumns.includes('exchangerate') && {
        [`${head}.[exchangerate]`]: `${head}.[${currency}]`,
      }),
    ...(headColumns.includes('outersize') && formulasOfCarton(head)),
  }
}

/** In centimetres one writes how large a carton is, and in cubic metres what it takes up. */
function formulasOfCarton(head: string): Formulas {
  const size = ['outerlength', 'outerwidth', 'outerheight']
    .map((column) => `${head}.[${column}]`)
    .join(' * ')
  const volume = `${head}.[goodsbulk]`
  return { [volume]: `IIF(${size} = 0, ${volume}, ${size} / 1000000)` }
}

function formulasOfGoods(
  { moduleId, main }: BillModule,
  { head, goods, currency }: Tables,
  headColumns: string[],
): Formulas {
  const columns = columnsOf(main.sub[0]?.forms[0]?.fields ?? [])
  if (!columns.includes('amount') || stockModules.includes(moduleId)) return {}
  const own = (column: string) => `${goods}.[${column}]`
  const quantity = own(columns.includes('goodsnum') ? 'goodsnum' : 'num')
  const unitRate = `IIF(${own('unitrate')} = 0, 1, ${own('unitrate')})`
  const cartons = `${quantity} * ${unitRate} / ${own('packagenum')}`
  /** Who knows no carton of the goods writes what they weigh. */
  const ofCartons = (column: string, each: string, count = cartons) =>
    `IIF(${own(each)} = 0, ${own(column)}, ${count} * ${own(each)})`
  /** Nothing as long as the bill has no currency. The warehouse counts in the company's own. */
  const rate = currency ? `GetDictValue(${currency}, ${currency}, 'RATE')` : '1'
  /** Sales prices are listed in dollars, and costs in the company's own currency; both are those of a piece. */
  const [listed, listRate] = columns.includes('fobprice') ? ['fobprice', dollar] : ['costprice', 1]
  const sums = amountColumns.filter((column) => headColumns.includes(column))
  return {
    [own('amount')]: `${quantity} * ${own('price')}`,
    [own('piecenum')]: `// the last carton may be half empty\r
IIF(${own('packagenum')} = 0, 0, CEILING(${cartons}))`,
    [own('netweight')]: ofCartons('netweight', 'cartonnetweight'),
    [own('grossweight')]: ofCartons('grossweight', 'cartonweight'),
    [own('goodsbulk')]: ofCartons('goodsbulk', 'cartonbulk', own('piecenum')),
    ...((currency || listed === 'costprice') && {
      [own('price')]: `// the list only proposes\r
IIF(${own('price')} <> 0, ${own('price')},
  IIF(${own(listed)} = 0 OR ${rate} = '', NULL,
    ${own(listed)} * ${unitRate} * ${listRate} / ${rate}))`,
    }),
    ...Object.fromEntries(sums.map((column) => [`${head}.[${column}]`, `SUM(${own('amount')})`])),
  }
}

/** The discount and the commission follow by themselves. */
function formulasOfCosts(
  { head, goods, costs, fees, currency }: Tables,
  headColumns: string[],
): Formulas {
  const own = (column: string) => `${costs}.[${column}]`
  const fee = (column: string) => `${fees}.[${column}]`
  // The rate that was agreed on counts, and not that of the day on which somebody looks.
  const rate = headColumns.includes('exchangerate') ? `${head}.[exchangerate]` : currency
  return {
    [own('productsum')]: `SUM(${goods}.[amount])`,
    ...(fees && {
      [own('contractfeesum')]: `SUM(IIF(${fee('moneykind')} = ${currency}, ${fee('amount')},
  ${fee('amount')} * ${fee('moneykind')} / ${rate}))`,
    }),
    [own('contractamt')]: `${own('productsum')} + ${own('contractfeesum')} + ${own('commmoneyone')}
+ ${own('commmoneytwo')} - ${own('commamt')} - ${own('discountamt')}`,
  }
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
