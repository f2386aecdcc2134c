// How fast formulas are: the language beside a general expression library, and a large contract.
import { Parser } from 'expr-eval-fork'
import type { FormulaValue } from '@/formulas/language/values'

// As in the built app: while one develops, Vue checks more.
process.env.NODE_ENV = 'production'
// Neither a server nor a database is here, which the engine would mention.
console.debug = () => {}
/**
 * Imported here and not at the top, because static imports are evaluated before any statement of
 * the module: Vue would then load before `NODE_ENV` is set.
 */
const { compileExpression } = await import('@/formulas/language/evaluate')
const { parseFormula } = await import('@/formulas/language/parser')
const { parseFormulaDefinition } = await import('@/formulas/definitions')
const { FormulaEngine } = await import('@/formulas/engine')
const { defineFormulas, fieldsOfType, TestBlock } = await import('../unit/formula-bill.ts')

const numbers = { qty: 12, price: 1.15, rate: 6.87, discount: 5, boxes: 7, perbox: 24 }
const sizes = { depth: 52.5, width: 40, height: 38.5 }
/**
 * Both languages read their variables from here, so they calculate with the same input.
 */
const values: Record<string, number | string> = { ...numbers, ...sizes, code: 'SC-2024-0815' }

const expressions = [
  'qty * price',
  'qty * price * (1 - discount / 100)',
  'ROUND(qty * price * rate, 2)',
  'depth * width * height / 1000000 * boxes',
  'IIF(qty > 0, price * rate / qty, 0)',
  'IIF(qty >= 100 and discount > 0, price * 0.95, price)',
  'MAX(depth, width, height) - MIN(depth, width, height)',
  'CEILING(qty / perbox) * perbox',
  '(price * rate - price) / price * 100',
  'ABS(price - rate) * 3',
  'price ^ 2 + rate ^ 2',
  'LEFT(code, 2)',
]

/** What the library lacks of our functions. */
const functions = {
  // `toFixed` gives a text, which has to become a number again to be comparable with our result.
  ROUND: (x: number, decimals: number) => Number(x.toFixed(decimals)),
  IIF: (condition: boolean, a: unknown, b: unknown) => (condition ? a : b),
  MAX: Math.max,
  MIN: Math.min,
  CEILING: Math.ceil,
  ABS: Math.abs,
  LEFT: (text: string, count: number) => text.slice(0, count),
}

const library = new Parser()
// Adds to the functions of the parser, and replaces those that have the same name.
Object.assign(library.functions, functions)
/**
 * Compiling asks once for each name and gets a function that reads the value at every evaluation.
 * An unknown name yields null. References to a field of a block yield null too; no expression
 * above has one.
 */
const scope = {
  reference: () => () => null,
  name: (name: string) => () => values[name] ?? null,
}

const languages = {
  // Both entries turn a text into a function without arguments, so that the loops below can treat
  // them alike. Parsing happens here, outside the returned function.
  formulas: (text: string) => compileExpression(parseFormula(text), scope),
  'expr-eval-fork': (text: string) => {
    const parsed = library.parse(text)
    return (): FormulaValue => parsed.evaluate(values)
  },
}

function median(times: number[]) {
  // Sorts a copy, so the caller's order stays, which matters where the first time is printed as
  // well. With an even count it takes the upper of the two middle values: of 10 times the one at
  // index 5. An empty list gives 0.
  return times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0
}

function timeOf(work: () => void) {
  const start = performance.now()
  work()
  return performance.now() - start
}

/** In microseconds for each expression, once the engine is warm. */
function measure(work: () => void) {
  // One run is too short for the clock, so each of the 30 rounds does 500. The first ten rounds
  // only warm the engine up and are dropped.
  const rounds = Array.from({ length: 30 }, () =>
    timeOf(() => {
      for (let count = 0; count < 500; count += 1) work()
    }),
  )
  // From milliseconds for a round to microseconds for one expression: a round of 12 ms is 0.024 ms
  // for each run, so 24 µs, and 2 µs for each of the 12 expressions.
  return ((median(rounds.slice(10)) / 500) * 1000) / expressions.length
}

/**
 * Numbers may differ by less than 1e-9, as the two languages can round differently in the last
 * digits; anything else must be identical. An expected value that is no number becomes NaN, which
 * fails the comparison.
 */
function check(what: string, found: unknown, expected: unknown) {
  const isClose =
    typeof found === 'number' || typeof found === 'bigint'
      ? Math.abs(Number(found) - Number(expected)) < 1e-9
      : found === expected
  if (!isClose) throw new Error(`${what}: ${found} in place of ${expected}`)
}

console.log(`${expressions.length} expressions, µs for each    parse   evaluate`)
/**
 * `Object.values` keeps the order in which the languages are written above, so ours comes first.
 */
const [ours, theirs] = Object.values(languages).map((parse) => expressions.map(parse))
// Compared before anything is timed: a language that calculates something else would make the
// times meaningless.
for (const [index, text] of expressions.entries())
  check(text, ours?.[index]?.(), theirs?.[index]?.())
for (const [name, parse] of Object.entries(languages)) {
  const evaluations = expressions.map(parse)
  // Parses all texts anew in each run, whereas `evaluating` reuses the functions made once above.
  const parsing = measure(() => expressions.forEach(parse))
  const evaluating = measure(() => evaluations.forEach((evaluate) => evaluate()))
  console.log(name.padEnd(32), parsing.toFixed(2).padStart(6), evaluating.toFixed(2).padStart(10))
}

/**
 * Fields of the goods begin with `g.`, those of the contract with `h.`. They build on each other
 * across both: `g.net` goes into `h.total`, which `g.share` needs, and that in turn `g.freight`.
 * One new price therefore reaches the contract and from there all rows.
 */
const formulas: Record<string, string> = {
  'g.amount': 'ROUND(g.qty * g.price, 2)',
  'g.net': 'g.amount * (1 - g.discount / 100)',
  'g.rmb': 'g.net * h.rate',
  'g.boxes': 'CEILING(g.qty / IIF(g.perbox = 0, 1, g.perbox))',
  'g.volume': 'g.length * g.width * g.height / 1000000 * g.boxes',
  'g.gross': 'g.boxes * g.boxgross',
  'g.netweight': 'g.boxes * g.boxnet',
  'g.cost': 'g.qty * g.purchase',
  'g.profit': 'g.rmb - g.cost',
  'g.margin': 'IIF(g.rmb = 0, 0, g.profit / g.rmb * 100)',
  'g.share': 'IIF(h.total = 0, 0, g.net / h.total * 100)',
  'g.freight': 'h.freight * g.share / 100',
  'g.label': "UPPER(LEFT(g.code, 2)) + '-' + g.code",
  'g.tax': 'ROUND(g.rmb * 0.13, 2)',
  'g.refund': 'g.tax * 0.9',
  'h.total': 'SUM(g.net)',
  'h.pieces': 'SUM(g.qty)',
  'h.boxes': 'SUM(g.boxes)',
  'h.volume': 'SUM(g.volume)',
  'h.gross': 'SUM(g.gross)',
  'h.netweight': 'SUM(g.netweight)',
  'h.cost': 'SUM(g.cost)',
  'h.profit': 'SUM(g.profit)',
  'h.average': 'AVG(g.price)',
  'h.dearest': 'MAX(g.price)',
  'h.lines': 'COUNT(g.qty > 0)',
  'h.deposit': 'ROUND(h.total * 0.3, 2)',
  'h.rest': 'h.total - h.deposit',
  'h.rmb': 'h.total * h.rate',
  'h.due': "DATEADD('D', 30, h.signed)",
}

const ROWS = 500
const sameInAll = { discount: 0, perbox: 12, boxgross: 12.5, boxnet: 11, purchase: 4.2 }
/**
 * Quantity and price grow with the index, so every row has another amount: row 0 has 10 pieces at
 * 1.25, row 1 has 11 at 1.26.
 */
const productOf = (index: number) => {
  const own = { qty: 10 + index, price: 1.25 + index / 100, code: `ab${index}` }
  return { ...sameInAll, ...own, length: 50, width: 40, height: 30 }
}

/** Fields that no formula knows are there as well. */
function fieldsOf(block: string, inputs: string[]) {
  // Targets of formulas need a field too. `slice(2)` below takes off the block and its dot, so
  // `g.amount` becomes `amount`.
  const filled = Object.keys(formulas).filter((target) => target.startsWith(block))
  const others = Array.from({ length: 30 }, (_, index) => `other${index}`)
  return {
    ...fieldsOfType('decimal 4', [
      ...inputs,
      ...filled.map((target) => target.slice(2)),
      ...others,
    ]),
    ...fieldsOfType('varchar', ['code', 'label']),
    ...fieldsOfType('datetime', ['signed', 'due']),
  }
}

const goods = new TestBlock('g', fieldsOf('g', Object.keys(productOf(0))))
const contract = new TestBlock('h', fieldsOf('h', ['rate', 'freight']))
// The blocks are linked and the contract has its current row before the engine gets them.
contract.childBlocks = [goods]
const head = contract.addRow({ rate: 7, freight: 1000, signed: '2024-01-01' })
contract.currentRowModel = head
const engine = new FormulaEngine(contract, 170001, 1700)
// Started while the goods are still empty; the rows come with the imports below.
await engine.start(defineFormulas(formulas).map(parseFormulaDefinition))

// Counted in whole cents, so that no rounding can hide.
const totalCents = Array.from({ length: ROWS }, (_, index) => (10 + index) * (125 + index)).reduce(
  (total, amount) => total + amount,
)
/**
 * `h.total` sums `g.net`, which equals `g.amount` because the discount is 0. Row 0 adds 10 * 125 =
 * 1250 cents, hence 12.50.
 */
function checkTotal(cents: number) {
  check('total', head.findFormField('total')?.value, cents / 100)
}

const imports: number[] = []
for (let round = 0; round < 10; round += 1) {
  // Each round begins without goods, so every import does the same work and must give the same
  // total.
  goods.table.removeAllRows()
  let start = 0
  await engine.calculateAfterImport(async (values) => {
    for (let index = 0; index < ROWS; index += 1) {
      const row = goods.addRow(productOf(index))
      const names = Object.keys(productOf(index))
      // Names every imported field of the row to the engine. This `values` is the list of the
      // import and hides the variables of the expressions above.
      values.push(...names.map((fieldName) => ({ block: goods, row, fieldName })))
    }
    // Set as the last act of the callback, so that adding 500 rows is not counted, only the
    // calculation that follows it.
    start = performance.now()
  })
  imports.push(performance.now() - start)
  checkTotal(totalCents)
}

const rows = [...goods.table.rows.values()]
let cents = totalCents
/**
 * Takes the first 100 rows and sets each price to 2. The total is checked right after, without
 * waiting, so entering a text must have calculated everything by the time it returns.
 */
const changes = rows.slice(0, 100).map((row, index) => {
  const time = timeOf(() => row.findFormField('price')?.enterText('2'))
  // The change in cents is the quantity times the new price less the old. Row 0 adds 10 * 75 =
  // 750; row 99 had 2.24 and takes off 109 * 24 = 2616.
  cents += (10 + index) * (200 - 125 - index)
  checkTotal(cents)
  return time
})

const inColumn = (value: number) => value.toFixed(1).padStart(10)
// `first` is the run with code that is still cold. The median covers all runs, that one included.
console.log(
  `\n${ROWS} products, ${Object.keys(formulas).length} formulas, ms  first    median       aim`,
)
console.log(
  'all rows imported       ',
  inColumn(imports[0] ?? 0),
  inColumn(median(imports)),
  inColumn(200),
)
console.log(
  'one price changed       ',
  inColumn(changes[0] ?? 0),
  inColumn(median(changes)),
  inColumn(16),
)
