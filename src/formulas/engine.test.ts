/*
 * Opens small bills with `openBill`, types into their fields and compares what the formulas then
 * leave in head and rows. The prefix of a reference picks the block: `h.` the head, `g.` the
 * goods, `p.` the parts and `s.` the suppliers. Opening a bill calculates nothing, so a computed
 * field stays undefined, or as its data had it, until something that it reads changes. A short
 * calculation ends within the call that caused it, which is why many checks follow `type` without
 * waiting; imports and long calculations have to be awaited. The captured log and the overlay are
 * shared by all tests and start empty in each.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { currentSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { valuesOfRow, type ImportFieldValue } from './page'
import { decimals, openBill, texts } from '../../tests/unit/formula-bill.ts'

let log: string

beforeEach(() => {
  log = ''
  // Debug output lands in `log` instead of the console, one line per call. Tests of broken
  // formulas look there for the field that failed.
  vi.spyOn(console, 'debug').mockImplementation((...parts) => void (log += `${parts.join(' ')}\n`))
  // The overlay belongs to the module, not to a bill, so a message left by one test would be seen
  // by the next.
  overlay.hide()
})
afterEach(() => vi.restoreAllMocks())

describe('what depends on a value', () => {
  // The formulas form a chain: qty and price give the amount, the amounts give the total, and from
  // that come the deposit, the rest and each share. They stand out of order so that a calculation
  // in the order of listing would fail.
  const bill = {
    head: {
      ...decimals('total', 'rest', 'deposit'),
      ...texts('title'),
      start: 'datetime',
      due: 'datetime',
    },
    goods: { ...decimals('qty', 'price', 'amount', 'share'), ...texts('code', 'label') },
    // The order in which they come does not matter.
    formulas: {
      'h.rest': 'h.total - h.deposit',
      'g.share': 'IIF(h.total = 0, 0, g.amount / h.total * 100)',
      'h.deposit': 'h.total * 30 / 100',
      'h.total': 'sum(g.amount)',
      'g.amount': 'g.qty * g.price',
      'g.label': "g.code + ' x ' + TOSTRING(TOINT(g.qty))",
      'h.title': "concat(g.label, '; ', 1)",
      'h.due': "DATEADD('M', 1, h.start)",
    },
    rows: [
      { code: 'A', qty: 1, price: 10 },
      { code: 'B', qty: 2, price: 5 },
    ],
  }

  // Nothing is awaited between typing and checking: the engine runs up to its first pause
  // synchronously, and so little work needs no pause.
  it('follows at once, in every row', async () => {
    const { type, value, column } = await openBill(bill)
    // 3 * 10 = 30 here and 2 * 5 = 10 in the second row make a total of 40, a deposit of 12 and
    // shares of 75 and 25. The second label stays blank, as neither its code nor its qty has been
    // touched, so the title ends with a bare separator.
    type('g.qty', '3')
    type('g.price', '5', 1)
    expect(column('g.amount')).toEqual([30, 10])
    expect(value('h.total')).toBe(40)
    expect([value('h.deposit'), value('h.rest')]).toEqual([12, 28])
    expect(column('g.share')).toEqual([75, 25])
    expect(value('h.title')).toBe('A x 3; ')
    // The second amount becomes 20 and the total 50. The first row's share falls from 75 to 60
    // although nothing in that row has changed, because it reads the total.
    type('g.qty', '4', 1)
    expect(column('g.share')).toEqual([60, 40])
    expect(value('h.title')).toBe('A x 3; B x 4')
    // A month after 31 January would be 31 February, so the last day of that month is taken, the
    // 29th in a leap year.
    type('h.start', '2024-01-31')
    expect(value('h.due')).toBe('2024-02-29 00:00:00')
    type('h.start', '')
    expect(value('h.due')).toBeUndefined()
  })

  it('follows a computed value that the user has changed, and that stays', async () => {
    const { type, value, column } = await openBill(bill)
    // An entry over a computed amount counts like any other change for the total, while the
    // amount's own formula rests until qty or price changes.
    type('g.amount', '99')
    type('g.amount', '1', 1)
    expect(column('g.amount')).toEqual([99, 1])
    expect(value('h.total')).toBe(100)
  })

  it('follows rows that come or go', async () => {
    const { products, type, value } = await openBill(bill)
    type('g.qty', '3')
    const row = products.addRow({ qty: 7, price: 10 })
    // Applying the defaults runs the hook by which the engine takes up a new row: 7 * 10 = 70
    // joins the 30 of the first row. The second row adds nothing, as its amount was never worked
    // out.
    await row.applyDefaultValues()
    expect(value('h.total')).toBe(100)
    products.table.removeListRow(row.recordId)
    expect(value('h.total')).toBe(30)
  })

  it('stays after the page has closed', async () => {
    const { engine, type, column } = await openBill(bill)
    // Disposal releases the listeners on rows and tables, so the qty typed afterwards reaches no
    // formula and the amounts stay as blank as they were on opening.
    engine.disposeFormulaEngine()
    type('g.qty', '4')
    expect(column('g.amount')).toEqual([undefined, undefined])
  })

  it('is filled after an import, whose own values stay, and a save waits for that', async () => {
    const { engine, products, type, column, value } = await openBill(bill)
    // Reports each name that the data holds as an imported value. The capitals in `AMOUNT` show
    // that names are matched regardless of case.
    const importRow = (data: Record<string, number>) => async (values: ImportFieldValue[]) => {
      const row = products.addRow(data)
      await row.applyDefaultValues()
      values.push(...Object.keys(data).map((name) => ({ block: products, row, fieldName: name })))
      return row
    }
    // Not awaited on purpose: `finishCalculation` has to find this import still running and wait
    // for it. The import is registered before its callback starts, so there is no gap between the
    // two.
    const running = engine.calculateAfterImport(async (values) => {
      await importRow({ qty: 2, price: 10, AMOUNT: 15 })(values)
      // One import can start another.
      const row = await engine.calculateAfterImport(importRow({ qty: 3, price: 1 }))
      // What is typed meanwhile counts as well.
      type('g.qty', '4')
      // The inner import is over, but the outer one still holds the formulas back; otherwise 3 * 1
      // = 3 would stand here already.
      expect(row.findFormField('amount')?.value).toBe(0)
      // A failing import still hands over the values that it listed before, and they are
      // calculated before the error reaches the caller.
      throw new Error('the rest is missing')
    })
    // The rejection is checked only at the end. Without this handler it would count as unhandled
    // in the meantime.
    running.catch(() => {})
    await engine.finishCalculation()
    // Typed during the import: 4 * 10 = 40. The second row was never touched. The imported 15
    // stands although 2 * 10 would be 20, and the last row gets its 3. Shares are parts of 40 + 15
    // + 3 = 58.
    expect(column('g.amount')).toEqual([40, undefined, 15, 3])
    expect(value('h.total')).toBe(58)
    expect(column('g.share')).toEqual([68.97, 0, 25.86, 5.17])
    await expect(running).rejects.toThrow('the rest')
  })
})

it('knows what is typed during an import from what a formula has proposed', async () => {
  const { engine, products, type } = await openBill({
    goods: decimals('listed', 'price'),
    rows: [{}],
    formulas: { 'g.price': 'IIF(g.price <> 0, g.price, g.listed)' },
  })
  // The price is still empty, so the formula proposes the listed 5. Once the field holds something
  // else than 0, the formula gives back what it finds.
  type('g.listed', '5')
  const price = [...products.table.rows.values()][0]?.findFormField('price')
  if (!price) throw new Error('no price')
  expect(engine.isCalculated(price)).toBe(true)
  await engine.calculateAfterImport(async () => {
    type('g.price', '7')
    // The formulas have not run since the entry, so the calculator alone would still take the
    // field for its own result. The entries that wait for the import are asked first.
    expect(engine.isCalculated(price)).toBe(false)
  })
})

it('counts the rows of a table together', async () => {
  // Each key is a formula and each value its result as text, for n = 1 to 4 and the names a, b, c,
  // b. A row that divides by zero counts as nothing: 12 / (n - 2) gives -12, nothing, 12 and 6,
  // hence 6.0. The last argument of `concat` decides whether repeated names stay (1) or are
  // dropped (0).
  const results = {
    'sum(g.n)': '10.0',
    'AVG(g.n * 2)': '5.0',
    'min(g.n) - Max(g.n)': '-3.0',
    'median(g.n)': '2.5',
    "count(g.n > 1 AND g.name <> 'c')": '2.0',
    "count(IIF(g.n > 1, 'true', ''))": '3.0',
    'sum(IIF(g.n > 2, g.n, 0)) / sum(g.n)': '0.7',
    'sum(12 / (g.n - 2))': '6.0',
    'max(h.go, 7)': '7',
    'sum(h.go)': '0.0',
    "getone(g.name = 'b', g.n, 1) + 1": '3.0',
    'getone(g.n > 2, g.name, 0)': 'c',
    "getone(g.n > 0, IIF(g.n = 1, 'first', MAX(g.name, 1)), 0)": 'first',
    'getone(g.n > 9, g.name, 0)': '',
    "concat(g.name, '#13#10', 1)": 'a\r\nb\r\nc\r\nb',
    "concat(g.name, ';', 0)": 'a;b;c',
    'concat(g.name, ;, 1)': 'a;b;c;b',
    'concat(g.name, #13#10, 0)': 'a\r\nb\r\nc',
    'concat(g.name,,0)': 'a,b,c',
    'h.go + g.__VisibleCount__ + h.__BillID__': '4',
    'CONCAT(g.__VisibleIndex__)': '0,1,2,3',
  }
  const names = Object.keys(results).map((_, index) => `r${index}`)
  const { type, value } = await openBill({
    head: { go: 'int', ...texts(...names) },
    goods: { ...decimals('n'), ...texts('name') },
    rows: ['a', 'b', 'c', 'b'].map((name, index) => ({ n: index + 1, name })),
    // Each reads the field that starts the calculation.
    formulas: Object.fromEntries(
      Object.keys(results).map((text, index) => [
        `h.r${index}`,
        `SPLIT(TOSTRING(${text}) + '|' + h.go, '|', 1)`,
      ]),
    ),
  })
  // One entry sets off all the formulas, since the wrapper appends `h.go` to each text and `SPLIT`
  // cuts it off again.
  type('h.go', '1')
  expect(names.map((name) => value(`h.${name}`) ?? '')).toEqual(Object.values(results))
  expect(overlay.content).toBeUndefined()
})

it('counts a row that comes with its values, and numbers it anew', async () => {
  const { engine, products, value, column } = await openBill({
    head: decimals('lines'),
    goods: decimals('no', 'price', 'half'),
    rows: [{ no: 1, price: 8 }],
    formulas: {
      'h.lines': 'g.__VisibleCount__',
      'g.no': 'g.__VisibleIndex__ + 1',
      'g.half': 'g.price / 2',
    },
  })
  // The copy brings the number 1 of its original and a half of 5 that differs from 8 / 2. It is
  // renumbered to 2, because its position has changed, but keeps the 5, because imported values
  // stay. The original's half remains blank, as its price did not change.
  const copy = products.addRow({ no: 1, price: 8, half: 5 })
  await engine.calculateAfterImport(async (values) => {
    values.push(...valuesOfRow(products, copy))
  })
  expect([value('h.lines'), column('g.no'), column('g.half')]).toEqual([2, [1, 2], [undefined, 5]])
})

it('counts half a metre that comes in, also where the form expects whole numbers', async () => {
  const { engine, products, column } = await openBill({
    goods: { ...decimals('price', 'amount'), qty: 'int 0' },
    formulas: { 'g.amount': 'g.qty * g.price' },
  })
  await engine.calculateAfterImport(async (values) => {
    // Rounding to the whole numbers of the field would make this 3 * 10 or 2 * 10. The 2.5 is
    // kept, and the amount is 25.
    const row = products.addRow({ qty: 2.5, price: 10 })
    values.push(...valuesOfRow(products, row))
    await row.applyDefaultValues()
  })
  expect([...column('g.qty'), ...column('g.amount')]).toEqual([2.5, 25])
})

it('gives the rows of a linked table to the rows that they belong to', async () => {
  const { products, components, sources, type, value, column } = await openBill({
    head: decimals('all', 'value', 'worth'),
    goods: decimals('qty', 'cost', 'latest'),
    parts: decimals('price', 'total'),
    suppliers: decimals('offer'),
    rows: [
      { guid: 'x', qty: 2 },
      { guid: 'y', qty: 3, cost: 7 },
    ],
    formulas: {
      'p.total': 'p.price * g.qty',
      'g.cost': 'sum(p.total)',
      'g.latest': 'p.price',
      's.offer': 'sum(p.total) * p.__VisibleCount__',
      'h.all': 'sum(p.total)',
      'h.value': 'sum(sum(p.total) * g.qty)',
      'h.worth': 'sum(g.qty * p.total)',
    },
  })
  // Owners match guids regardless of case, so the first two parts both belong to goods row x and
  // the third to y.
  for (const owner of ['x', 'X', 'y']) components.addRow({ owner, total: 1 })
  for (const owner of ['x', 'y']) sources.addRow({ owner })
  // The first part becomes 10 * 2 = 20, and with the 1 of its sibling x costs 21; y keeps its 7,
  // as none of its parts changed. The supplier of x gets 21 * 2 parts = 42. Both head sums come to
  // 45: 21 * 2 + 1 * 3, and 2 * 20 + 2 * 1 + 3 * 1.
  type('p.price', '10')
  expect(column('g.cost')).toEqual([21, 7])
  expect(column('g.latest')).toEqual([10, undefined])
  expect([value('s.offer', 0), value('s.offer', 1)]).toEqual([42, 1])
  expect([value('h.value'), value('h.worth')]).toEqual([45, 45])
  // The part of y has no price, so its total drops from 1 to 0 and the cost of y follows. Parts of
  // x are not recalculated: the second keeps its 1.
  type('g.qty', '4', 1)
  expect([value('p.total', 0), value('p.total', 1), value('p.total', 2)]).toEqual([20, 1, 0])
  expect(column('g.cost')).toEqual([21, 0])
  expect(value('h.all')).toBe(21)
  // A row whose owner is gone no longer counts.
  const [first] = products.table.rows.keys()
  products.table.removeListRow(first ?? 0)
  expect([value('h.all'), ...column('g.cost')]).toEqual([0, 0])
})

it('reads a column directly in the row that changed last, or not at all', async () => {
  const { type, value, products } = await openBill({
    head: decimals('rate', 'latest'),
    goods: decimals('price'),
    data: { latest: 8 },
    rows: [{ price: 3 }, { price: 4 }],
    formulas: { 'h.latest': 'g.price * h.rate' },
  })
  const latest = () => value('h.latest')
  // No row has changed yet, so there is no price to read, and the stored 8 stays. After the entry
  // in the second row its price is used, 5 * 2 and then 5 * 3, even when only the rate changes.
  type('h.rate', '2')
  expect(latest()).toBe(8)
  type('g.price', '5', 1)
  expect(latest()).toBe(10)
  type('h.rate', '3')
  expect(latest()).toBe(15)
  // Once the table has a current row, that one is read: 3 * 4 = 12.
  products.currentRowModel = [...products.table.rows.values()][0]
  type('h.rate', '4')
  expect(latest()).toBe(12)
})

it('counts a blank row, and leaves it blank', async () => {
  const { products, value, column } = await openBill({
    head: decimals('lines', 'unnamed'),
    goods: texts('name', 'label'),
    rows: [{ name: 'a' }],
    formulas: {
      'h.lines': 'g.__VisibleCount__',
      'h.unnamed': "count(g.name = '')",
      'g.label': "g.name + '!'",
    },
  })
  // The blank row raises both counts, but its label is not worked out; otherwise it would read `!`
  // and the row would no longer be blank.
  await products.addRow().applyDefaultValues()
  expect([value('h.lines'), value('h.unnamed')]).toEqual([2, 1])
  expect(column('g.label')).toEqual([undefined, undefined])
})

it('leaves alone what counts a column that the form lacks', async () => {
  const { products, value } = await openBill({
    head: { ...decimals('total'), ...texts('names') },
    goods: decimals('qty'),
    data: { total: 500, names: 'A;B' },
    rows: [{ qty: 1 }],
    formulas: { 'h.total': 'sum(g.qty * g.price)', 'h.names': "concat(g.name, ';', 1)" },
  })
  // The form has neither a price nor a name among its goods. Counting them as nothing would
  // overwrite the stored 500 with 0 and empty the names.
  await products.addRow({ qty: 7 }).applyDefaultValues()
  expect([value('h.total'), value('h.names')]).toEqual([500, 'A;B'])
})

it('takes what a table without rows lacks for nothing', async () => {
  const { type, value } = await openBill({
    head: { ...decimals('freight', 'total'), ...texts('goods') },
    goods: { ...decimals('amount'), ...texts('name') },
    formulas: { 'h.total': 'g.amount + h.freight', 'h.goods': "g.name + '/' + h.freight" },
  })
  // Unlike a table whose rows have not changed, one without rows does not hold the formula back:
  // the amount counts as 0 and the name as an empty text.
  type('h.freight', '5')
  expect([value('h.total'), value('h.goods')]).toEqual([5, '/5.0'])
})

describe('money', () => {
  it('adds up to the cent and rounds as on paper', async () => {
    const { type, value, column } = await openBill({
      head: decimals('total', 'half'),
      goods: { ...decimals('qty', 'amount'), price: 'decimal 4' },
      rows: Array.from({ length: 1000 }, () => ({ qty: 1, price: 0.1, amount: 0.1 })),
      formulas: {
        'g.amount': 'g.qty * g.price',
        'h.total': 'sum(g.amount)',
        'h.half': 'h.total / 8',
      },
    })
    // In binary 1.005 lies just below the half cent and would round down to 1.00. Halves go away
    // from zero on both sides, giving 1.01 and -1.12. With the other 998 rows of 0.1 the total is
    // 99.8 + 1.01 - 1.12 = 99.69.
    type('g.price', '1.005')
    type('g.price', '-1.115', 1)
    expect(column('g.amount').slice(0, 3)).toEqual([1.01, -1.12, 0.1])
    expect(value('h.total')).toBe(99.69)
    type('g.price', '0.21')
    type('g.price', '0', 1)
    expect([value('h.total'), value('h.half')]).toEqual([100.01, 12.5])
  })

  it('has four decimals where the form names none, and those that somebody types', async () => {
    const { type, value } = await openBill({
      head: { ...decimals('rate'), price: 'decimal 0', total: 'decimal 0' },
      formulas: { 'h.price': 'IIF(h.price <> 0, h.price, 8 / h.rate)', 'h.total': 'h.price * 3' },
    })
    // 8 / 7 is stored as 1.1429, and the total multiplies this rounded price: 3.4287, where the
    // exact quotient would give 3.4286.
    type('h.rate', '7')
    expect([value('h.price'), value('h.total')]).toEqual([1.1429, 3.4287])
    type('h.price', '0.123456')
    type('h.rate', '8')
    expect([value('h.price'), value('h.total')]).toEqual([0.123456, 0.3704])
    // Four decimals would turn 0.00003 into 0, so a result this small keeps its digits.
    type('h.price', '0.00001')
    expect(value('h.total')).toBe(0.00003)
  })
})

describe('a broken formula', () => {
  it.each([
    ['is not understood', 'h.a * * 2'],
    ['calls what does not exist', 'fetch(h.a)'],
    ['divides by zero', 'h.a / (h.b - h.b)'],
    ['names a missing field', 'h.a + h.nothing'],
    ['names something else', 'h.a * price'],
    ['depends on itself', 'h.broken + h.a'],
    ['takes a text for a number', "MAX(h.a, 'x')"],
  ])('that %s hurts only itself', async (_, formula) => {
    const { type, value } = await openBill({
      head: decimals('a', 'b', 'broken', 'next', 'sound'),
      formulas: { 'h.broken': formula, 'h.next': 'h.broken * 2', 'h.sound': 'h.a * 2' },
    })
    // An entry that the broken formula must leave alone. The field that follows it gets 5 * 2 = 10
    // and keeps that when the failure comes.
    type('h.broken', '5')
    type('h.a', '4')
    expect([value('h.broken'), value('h.next'), value('h.sound')]).toEqual([5, 10, 8])
    expect(log).toContain('{frmContractEdit.FTTable1}.[broken]')
    // The user sees only what he can mend.
    const shown = overlay.content?.text.includes('[broken]') ?? false
    // Only the text in place of a number comes from what a user can enter. The other failures go
    // to the log alone.
    expect(shown).toBe(formula.startsWith('MAX'))
  })

  it('may still ask what its own field holds', async () => {
    const { type, value } = await openBill({
      head: decimals('a', 'b'),
      formulas: { 'h.b': 'IIF(h.b = 0, h.a, h.b)' },
    })
    type('h.a', '4')
    // The formula reads the 4 that it gave before and returns it, so the second entry changes
    // nothing.
    type('h.a', '5')
    expect(value('h.b')).toBe(4)
  })

  it('cannot keep the page busy', async () => {
    const { components, type, value } = await openBill({
      head: decimals('a', 'slow', 'sound'),
      goods: decimals('n'),
      parts: decimals('m'),
      rows: Array.from({ length: 200 }, () => ({ n: 1 })),
      formulas: {
        'h.slow': 'sum(p.m * sum(p.m * sum(p.m))) + h.a',
        'h.sound': 'sum(g.n) * h.a',
      },
    })
    // Three nested sums over 200 parts mean 200 * 200 * 200 = 8 million products, enough to make
    // the engine pause and block the page.
    for (let count = 0; count < 200; count += 1) components.addRow({ m: 1 })
    type('h.slow', '5')
    type('h.a', '4')
    // What changes while it waits is not forgotten.
    expect(overlay.blocks).toBe(true)
    // Typed while a calculation runs, this starts no second one: the running one takes it up in
    // its next round. So the sound formula ends with 200 * 6 = 1200, and the slow one is given up
    // and keeps its 5.
    type('h.a', '6')
    await vi.waitFor(() => expect(overlay.blocks).toBe(false))
    expect([value('h.slow'), value('h.sound')]).toEqual([5, 1200])
    expect(log).toContain('[slow]')
  })

  it('that takes too long fills its whole column or nothing, and the user is told', async () => {
    const { type, column } = await openBill({
      head: { a: 'decimal 2', long: 'varchar' },
      goods: decimals('n', 'slow', 'sound'),
      data: { long: 'x,'.repeat(200_000) },
      rows: Array.from({ length: 300 }, (_, n) => ({ n, slow: 1 })),
      formulas: {
        'g.slow': "IIF(h.long LIKE '*y', 0, LEN(SPLIT(h.long, ',', 199999))) + h.a + g.n",
        'g.sound': 'h.a + g.n',
      },
    })
    type('h.a', '4')
    await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
    expect(overlay.content?.text).toContain('[slow] \npublic.formula_execution_error')
    // The set shrinks 300 equal values to one. A single row filled before the formula was given up
    // would show as a second value.
    expect(new Set(column('g.slow'))).toEqual(new Set([1]))
    expect(column('g.sound').at(-1)).toBe(303)
  })

  it('is shown for what the user can mend, whichever row fails first', async () => {
    const { type } = await openBill({
      head: { ...decimals('a'), text: 'varchar' },
      goods: decimals('n', 'share'),
      rows: [{ n: 0 }, { n: 1 }],
      formulas: { 'g.share': 'MAX(h.a / g.n, h.text)' },
    })
    // The first row fails at 4 / 0, which is not a matter for the user. The second gets past 4 / 1
    // and fails at the text, and its message must not be lost behind the first failure.
    type('h.a', '4')
    expect(overlay.content?.text).toContain('[share]')
  })

  it('is shown once as long as it lasts', async () => {
    const { type } = await openBill({
      head: { ...decimals('a', 'b'), text: 'varchar' },
      formulas: { 'h.b': "MAX(h.a, SWITCH(CASE(h.text = '', 1), h.text))" },
    })
    // Hides the former message first, so that only one raised by this very entry counts. The empty
    // text makes the formula work again, and therefore the next failure is shown anew.
    const isShown = (text: string) => {
      overlay.hide()
      type('h.text', text)
      return !!overlay.content
    }
    expect(['x', 'xy', 'xyz', '', 'x'].map(isShown)).toEqual([true, false, false, false, true])
  })
})

it('shows a number within a text as its field does', async () => {
  const { type, value } = await openBill({
    head: { ...decimals('net'), rate: 'decimal 0', whole: 'int', ...texts('label') },
    goods: decimals('amount'),
    rows: [{ amount: 1000.5 }, { amount: 0 }],
    formulas: { 'h.net': 'sum(g.amount)', 'h.label': "'Total: h.net USD at h.rate, h.whole lots'" },
  })
  type('h.whole', '3')
  type('h.rate', '7.25')
  // 1000.5 - 1 is written as 999.50, with the two decimals of its field. The rate keeps its 7.25
  // although its field names no decimals, and the whole number gets none.
  type('g.amount', '-1', 1)
  expect(value('h.label')).toBe('Total: 999.50 USD at 7.25, 3 lots')
})

it('takes what users write for nothing but text', async () => {
  const { type, value } = await openBill({
    head: texts('name', 'copy', 'found'),
    formulas: { 'h.copy': "'h.name!'", 'h.found': "IIF(h.name = 'x', 'yes', 'no')" },
  })
  // Pasted into the formula as they are, such entries would close its quotes, turn the comparison
  // into another one or be read as a reference. Each must come back unchanged with the `!` behind
  // it.
  for (const name of [
    "O'Brien",
    "x' = 'x",
    "'); DATE()",
    '{frmContractEdit.FTTable1}.[copy]',
    'C:\\',
  ]) {
    type('h.name', name)
    expect([value('h.copy'), value('h.found')]).toEqual([`${name}!`, 'no'])
  }
})

it("understands the server's own ways", async () => {
  currentSession().userName = 'demo'
  // Position of the first star. In `10*20*3` the stars are at 3 and 6, so the three cuts give 10,
  // 20 and 3, and the volume is 600.
  const half = "charindex('*',g.size)"
  const { type, column } = await openBill({
    goods: {
      ...texts('size', 'user', 'kept', 'unset', 'length'),
      ...decimals('volume', 'flag'),
      ok: 'bit',
      copy: 'bit',
    },
    rows: [{ size: '', kept: 'k' }],
    formulas: {
      'g.volume': `// length, width, height\r\ncast(substring(g.size,1,${half}-1) as decimal(16,4)) *
        cast(substring(g.size,${half}+1,charindex('*',g.size,${half}+1)-${half}-1) as decimal(16,4)) *
        CAST(SUBSTRING(g.size,charindex('*',g.size,${half}+1)+1,len(g.size)-charindex('*',g.size,${half}+1)) as decimal(16,4))`,
      'g.length': `'L' + cast(substring(g.size,1,${half}-1) as decimal(16,4))`,
      'g.user': "g.size + '　' + loginOpCode()",
      'g.kept': "GetSQLResult('select 1') + getDictValueEx(g.size, 1, 'name')",
      'g.copy': 'g.ok',
      'g.flag': "IIF(g.ok = '1', 1, 2)",
      'g.unset': "IIF(g.ok = '0', g.size, 'set')",
    },
  })
  type('g.size', '10*20*3')
  expect([...column('g.volume'), ...column('g.length')]).toEqual([600, 'L10'])
  expect(column('g.user')).toEqual(['10*20*3 demo'])
  // Without a second star the last two cuts find no number, and the volume becomes 0 instead of
  // keeping 600. The formula with `GetSQLResult` is not worked out here, so its field keeps `k`.
  type('g.size', '10*20')
  expect([...column('g.volume'), ...column('g.kept')]).toEqual([0, 'k'])
  // A bit that nobody has set equals '0' in a comparison.
  expect(column('g.unset')).toEqual(['10*20'])
  type('g.ok', '1')
  expect([...column('g.copy'), ...column('g.flag')]).toEqual(['1', 1])
})
