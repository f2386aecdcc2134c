/*
 * Tests how formulas that read each other settle on one result: which side of the circle follows a
 * change and which stays. Most cases open a small bill once for each order of its formulas, change
 * it through typing, an import or a field handler, and compare whole columns afterwards. The
 * expected numbers don't depend on that order, except in the carton case, where the order itself
 * decides. Typed steps within a case build on each other, because later expectations rely on which
 * entry came first.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openBill, decimals, type Bill } from '../../tests/unit/formula-bill.ts'

// The `void` matters: Vitest takes a function returned from `beforeEach` as a cleanup, and a spy
// is a function.
beforeEach(() => void vi.spyOn(console, 'debug').mockImplementation(() => {}))

/** Every order in which the server can list them. */
function ordersOf<Item>(items: readonly Item[]): Item[][] {
  // An empty list gives one empty order, not none, so a bill without formulas would still be
  // opened and checked once.
  if (items.length < 2) return [[...items]]
  // Items are told apart by identity, so equal but separate entries are fine. The number of orders
  // is the factorial: 2 for a pair, 6 for three formulas, 120 for five.
  return items.flatMap((first) =>
    ordersOf(items.filter((item) => item !== first)).map((rest) => [first, ...rest]),
  )
}

/** Opens the bill once for each order of its formulas. */
async function inEachOrder(
  bill: Bill,
  check: (bill: Awaited<ReturnType<typeof openBill>>) => void | Promise<void>,
) {
  for (const formulas of ordersOf(Object.entries(bill.formulas))) {
    // String keys such as `g.price` keep their insertion order in an object, which is how the
    // chosen order reaches the bill. Each order gets a newly opened bill.
    await check(await openBill({ ...bill, formulas: Object.fromEntries(formulas) }))
  }
}

/**
 * On a tie the amount follows, because its formula has no division.
 */
const pair = { 'g.price': 'g.amount / g.qty', 'g.amount': 'g.qty * g.price' }
const goods = decimals('qty', 'price', 'amount')

describe('of a price and an amount that follow from each other', () => {
  it('an import fills what each of its rows lacks', () =>
    inEachOrder({ goods, formulas: pair }, async ({ engine, products, column }) => {
      await engine.calculateAfterImport(async (values) => {
        for (const data of [
          { qty: 2, price: 10 },
          { qty: 4, amount: 100 },
          { qty: 0, price: 7 },
        ]) {
          const row = products.addRow(data)
          await row.applyDefaultValues()
          const names = Object.keys(data)
          // Just the fields named in the data are reported as imported. The one left out stays
          // open to its formula: 100 / 4 gives the price 25 in the second row, and 0 * 7 the
          // amount 0 in the third.
          values.push(...names.map((fieldName) => ({ block: products, row, fieldName })))
        }
      })
      expect(column('g.price')).toEqual([10, 25, 7])
      expect(column('g.amount')).toEqual([20, 100, 0])
    }))

  it('the one stays that the user has typed', () =>
    inEachOrder({ goods, rows: [{}], formulas: pair }, ({ type, column }) => {
      const row = () => [...column('g.qty'), ...column('g.price'), ...column('g.amount')]
      type('g.qty', '3')
      type('g.price', '1.11')
      expect(row()).toEqual([3, 1.11, 3.33])
      // Both formulas read the quantity, but the price is an entry of the user and the amount a
      // mere result, so the amount follows: 4 * 1.11 = 4.44.
      type('g.qty', '4')
      expect(row()).toEqual([4, 1.11, 4.44])
      type('g.amount', '10')
      expect(row()).toEqual([4, 2.5, 10])
      // Now the amount is the later entry, so the price gives way: 10 / 5 = 2.
      type('g.qty', '5')
      expect(row()).toEqual([5, 2, 10])
    }))

  it('a new quantity leaves a stored price alone', () =>
    inEachOrder(
      {
        goods: { ...goods, price: 'decimal 4' },
        rows: [{ qty: 1, price: 1.115, amount: 1.12 }],
        formulas: pair,
      },
      ({ type, column }) => {
        type('g.qty', '3')
        // 3 * 1.115 = 3.345 is rounded to 3.35. Had the price followed instead, the stored 1.115
        // would have become 1.12 / 3.
        expect([...column('g.price'), ...column('g.amount')]).toEqual([1.115, 3.35])
        type('g.amount', '4')
        expect([...column('g.price'), ...column('g.amount')]).toEqual([1.3333, 4])
      },
    ))

  it.each([
    [{ price: 20, rate: 2 }, 'g.amount * g.rate / g.qty', 'g.qty * g.price / g.rate'],
    [
      { price: 11.3, rate: 13 },
      'g.amount * (1 + g.rate / 100) / g.qty',
      'g.qty * g.price / (1 + g.rate / 100)',
    ],
  ])('so it does where both are quotients: %j', ({ price, rate }, priceFormula, amountFormula) =>
    inEachOrder(
      {
        goods: { ...decimals('qty', 'rate', 'amount'), price: 'decimal 4' },
        rows: [{ qty: 1, price, amount: 10, rate }],
        formulas: { 'g.price': priceFormula, 'g.amount': amountFormula },
      },
      ({ type, column }) => {
        // With a division on both sides, the field with fewer decimals follows, here the amount.
        // Both sets of numbers lead to 30: 3 * 20 / 2 and 3 * 11.3 / 1.13.
        type('g.qty', '3')
        expect([...column('g.price'), ...column('g.amount')]).toEqual([price, 30])
      },
    ),
  )

  it("goods don't keep the price of the product before if the chosen one has none", () =>
    inEachOrder(
      { goods, rows: [{ qty: 3, price: 10, amount: 30 }], formulas: pair },
      async ({ engine, products, column }) => {
        await engine.calculateAfterImport(async (values) => {
          const [row] = products.table.rows.values()
          row?.findFormField('price')?.setFormFieldValue(null)
          // Reporting the emptied field as imported keeps its formula from filling it again, which
          // would bring back the old price as 30 / 3 = 10.
          if (row) values.push({ block: products, row, fieldName: 'price' })
        })
        // A blank price and a price of 0 are both accepted.
        expect(column('g.price')[0] || 0).toBe(0)
      },
    ))

  /** 0: the form doesn't say how many decimals a field has. */
  const decimalsOfBoth = [0, 2, 4].flatMap((price) =>
    [0, 2, 4].map((amount) => ({ price, amount })),
  )
  // The price divides by other fields, the amount just by the constant 100. With `off` at 0, both
  // sets of formulas must give the same 10 and 30.
  const discounted = {
    'g.price': 'g.amount * 100 / g.qty / (100 - g.off)',
    'g.amount': 'g.qty * g.price * (100 - g.off) / 100',
  }

  it.each(decimalsOfBoth)('so it does whatever decimals they have: %j', async (named) => {
    const [price, amount] = [`decimal ${named.price}`, `decimal ${named.amount}`]
    const fields = { ...decimals('qty', 'off'), price, amount }
    const rows = [{ qty: 1, price: 10, amount: 10, off: 0 }]
    for (const formulas of [pair, discounted]) {
      await inEachOrder({ goods: fields, rows, formulas }, ({ type, column }) => {
        type('g.qty', '3')
        expect([...column('g.price'), ...column('g.amount')]).toEqual([10, 30])
      })
    }
  })

  // Does without `inEachOrder`, since the order of the formulas is what makes the difference here.
  it('whole numbers stand where the company has put them: more in each carton means fewer of these, or more goods', async () => {
    const cartons = { 'g.cartons': 'IIF(g.each = 0, 0, g.qty / g.each)' }
    const quantity = { 'g.qty': 'g.cartons * g.each' }
    const typed = async (formulas: Record<string, string>) => {
      const { type, column } = await openBill({
        goods: { ...decimals('qty'), each: 'int 0', cartons: 'int 0' },
        rows: [{ qty: 1000, each: 10, cartons: 100 }],
        formulas,
      })
      // Whichever formula comes first follows, and the field it read then stays. Cartons first:
      // 1000 / 20 = 50, quantity kept. Quantity first: 100 * 20 = 2000, cartons kept.
      type('g.each', '20')
      return [...column('g.cartons'), ...column('g.qty')]
    }
    expect(await typed({ ...cartons, ...quantity })).toEqual([50, 1000])
    expect(await typed({ ...quantity, ...cartons })).toEqual([100, 2000])
  })

  it('a new quantity leaves it alone also where the way back is longer', () =>
    inEachOrder(
      {
        head: decimals('rate'),
        goods: { ...goods, rmb: 'decimal 2' },
        data: { rate: 7 },
        rows: [{ qty: 1, price: 10, amount: 10, rmb: 70 }],
        formulas: {
          'g.amount': 'g.qty * g.price',
          'g.rmb': 'g.amount * h.rate',
          'g.price': 'g.rmb / h.rate / g.qty',
        },
      },
      ({ type, column }) => {
        // The price reads the quantity directly, but also `rmb`, which is still to change.
        // Calculated too early from the old 70, it would drop to 70 / 7 / 2 = 5.
        type('g.qty', '2')
        expect([...column('g.price'), ...column('g.amount'), ...column('g.rmb')]).toEqual([
          10, 20, 140,
        ])
      },
    ))

  it('a price reaches the amount although its own formula reads it', () =>
    inEachOrder(
      {
        goods,
        rows: [{ qty: 2, price: 1, amount: 2 }],
        formulas: { ...pair, 'g.price': 'IIF(g.price = 0, g.amount / g.qty, g.price)' },
      },
      ({ type, column }) => {
        // The typed price is held against its own formula in this calculation, so the amount need
        // not wait for it: 2 * 5 = 10.
        type('g.price', '5')
        expect([...column('g.price'), ...column('g.amount')]).toEqual([5, 10])
      },
    ))

  it('the amount follows where the price would be divided by zero', () =>
    inEachOrder(
      { goods, rows: [{ qty: 2, price: 10, amount: 20 }], formulas: pair },
      ({ type, column }) => {
        // The amount becomes 0 * 10 = 0, and the price it was calculated from then stays, so 20 /
        // 0 is not stored.
        type('g.qty', '0')
        expect([...column('g.price'), ...column('g.amount')]).toEqual([10, 0])
      },
    ))
})

it('of three that follow from each other, the oldest entry gives way', () =>
  inEachOrder(
    {
      goods: decimals('length', 'width', 'area'),
      rows: [{}],
      formulas: {
        'g.area': 'g.length * g.width',
        'g.length': 'IIF(g.width = 0, 0, g.area / g.width)',
        'g.width': 'IIF(g.length = 0, 0, g.area / g.length)',
      },
    },
    ({ type, column }) => {
      const row = () => [...column('g.length'), ...column('g.width'), ...column('g.area')]
      type('g.length', '2')
      type('g.width', '3')
      expect(row()).toEqual([2, 3, 6])
      // Length is the oldest entry, so it gives way: 12 / 3 = 4.
      type('g.area', '12')
      expect(row()).toEqual([4, 3, 12])
      // Typing the length again makes it the newest entry. Width is now older than area and
      // becomes 12 / 6 = 2.
      type('g.length', '6')
      expect(row()).toEqual([6, 2, 12])
    },
  ))

it('who reads a result of a circle comes after all of it', () =>
  inEachOrder(
    {
      head: decimals('total', 'rate'),
      goods: decimals('qty', 'price', 'amount', 'rmb', 'tax'),
      data: { rate: 7 },
      rows: [
        { qty: 1, price: 10, amount: 10, rmb: 70 },
        { qty: 1, price: 5, amount: 5, rmb: 35 },
      ],
      formulas: {
        'h.total': 'sum(g.amount)',
        'g.tax': 'g.amount * 0.1',
        'g.amount': 'g.qty * g.price',
        'g.rmb': 'g.amount * h.rate',
        'g.price': 'g.rmb / h.rate / g.qty',
      },
    },
    ({ type, value, column }) => {
      // The total must wait for the new amount: 20 + 5 = 25. The second row isn't affected, so its
      // tax, which the data didn't contain, remains undefined.
      type('g.price', '20')
      expect([value('h.total'), ...column('g.tax'), ...column('g.rmb')]).toEqual([
        25,
        2,
        undefined,
        140,
        35,
      ])
      // The last argument picks the second row, counted from 0. The change runs the other way
      // round the circle: price 700 / 7 / 1 = 100, amount 100, total 20 + 100 = 120.
      type('g.rmb', '700', 1)
      expect([value('h.total'), ...column('g.price')]).toEqual([120, 20, 100])
    },
  ))

describe('a rule of the page', () => {
  it('is followed where it answers to a formula', () =>
    inEachOrder(
      {
        goods: decimals('boxes', 'qty', 'stdnum', 'weight', 'amount'),
        head: decimals('weight'),
        rows: [{}],
        formulas: {
          'h.weight': 'sum(g.weight)',
          'g.weight': 'g.stdnum * 2',
          'g.qty': 'g.boxes * 12',
        },
      },
      ({ products, type, value }) => {
        const [row] = products.table.rows.values()
        // `stdnum` has no formula, so its value comes from this handler while the calculation is
        // under way. That change has to be picked up too: 5 * 12 = 60, then 60 * 2 = 120 in the
        // row and in the head.
        row?.onFieldChange(({ field }) => {
          if (field.field_name !== 'qty') return
          row.findFormField('stdnum')?.setFormFieldValue(field.value)
        })
        type('g.boxes', '5')
        expect([value('g.stdnum'), value('h.weight')]).toEqual([60, 120])
      },
    ))

  it('that never comes to rest does not keep the page busy', async () => {
    const { products, type, value } = await openBill({
      goods: decimals('a', 'b', 'c'),
      rows: [{}],
      formulas: { 'g.b': 'g.a + 1', 'g.c': 'g.a * 2' },
    })
    const [row] = products.table.rows.values()
    // Each new `b` is written back to `a`, which makes `b` one larger again, so the two would go
    // on forever.
    row?.onFieldChange(({ field }) => {
      if (field.field_name === 'b') row.findFormField('a')?.setFormFieldValue(field.value)
    })
    type('g.a', '1')
    // The typed 1 alone would give 2, so a larger result shows that the rule was followed at least
    // once. The exact number depends on where the calculation stops, and getting here at all shows
    // that it does.
    expect(Number(value('g.c'))).toBeGreaterThan(2)
  })
})
