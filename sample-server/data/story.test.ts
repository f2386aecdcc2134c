/*
 * Checks that the sample bills of the different modules agree with each other. Most tests start
 * from one contract of the sale module and follow it, either row by row through `sourceguid` and
 * `recguid` or bill by bill through the contract number. Quantities, payments and the worth of
 * papers must then match what was sold or bought. The others look at single modules: profit, what
 * a factory may see, colours and bill numbers.
 */
import { expect, test } from 'vitest'
import { productionInbound } from './modules/inbound.ts'
import { billModules } from './modules/index.ts'
import type { BillModule, Row } from './modules/module.ts'
import { saleOutbound } from './modules/outbound.ts'
import { payCent } from './modules/pay-cent.ts'
import { production } from './modules/production.ts'
import { sale, storyContractId } from './modules/sale.ts'

/**
 * Rows without the column count with their `num`. A row that has neither turns the sum into NaN,
 * which fails the comparison instead of passing as 0.
 */
const sum = (rows: Row[], column: string) =>
  rows.reduce((total, row) => total + Number(row[column] ?? row.num), 0)

const contract = sale.makeRecords().find(({ id }) => id === storyContractId) ?? {}
const sold = sale.tables.product?.(contract) ?? []

/** By module: the goods that have come from those of the contract, in however many steps. */
function descendants() {
  const found = new Map<BillModule, Row[]>([[sale, sold]])
  // Starts with the rows of the contract and grows with every generation that is found.
  const guids = new Set(sold.map(({ recguid }) => recguid))
  // The sale module is the starting point, and modules without a product table have no rows to
  // follow. Each pass over the rest gets at least one step further: if a module stands before its
  // source, the first pass finds the source and the second its rows.
  const later = billModules.filter((module) => module !== sale && module.tables.product)
  // A module may stand before the one that its bills follow from.
  for (const module of [...later, ...later, ...later]) {
    const rows = module
      .makeRecords()
      .flatMap((bill) => module.tables.product?.(bill) ?? [])
      .filter(({ sourceguid }) => guids.has(sourceguid))
    // Makes these rows possible sources for the modules that come after, and for all of them in
    // the next pass.
    for (const { recguid } of rows) guids.add(recguid)
    // Replaces what an earlier pass found, so that no row is counted twice.
    found.set(module, rows)
  }
  return found
}

test('what a contract sells goes whole through every module that it reaches', () => {
  const total = Number(contract.contractmoney)
  expect(sum(sold, 'amount')).toBeCloseTo(total, 2)
  // Of samples a piece or two are enough.
  const reached = [...descendants()].filter(
    ([{ module }, rows]) => rows.length && module !== 'sampleNotify',
  )
  // Without this the loop below would also pass if nothing but the sale itself were reached. The
  // order does not matter, and further modules are welcome.
  expect(reached.map(([{ module }]) => module)).toEqual(
    expect.arrayContaining(['purchase', 'purchaseInstore', 'saleOutstore']),
  )
  for (const [{ module }, rows] of reached) {
    // The name stands on both sides so that a failure tells which module has lost or gained goods.
    expect([module, sum(rows, 'goodsnum')]).toEqual([module, sum(sold, 'goodsnum')])
  }
})

test('what a contract sells and buys is paid to the cent', () => {
  // Finds bills by the contract number that they share with the sale. A module that is not found
  // gives no bills, and so sums of 0.
  const billsOf = (name: string) => {
    const module = billModules.find((other) => other.module === name)
    const bills = module
      ?.makeRecords()
      .filter(({ contractno }) => contractno === contract.contractno)
    return { bills: bills ?? [], tables: module?.tables ?? {} }
  }
  /** What follows from the costs of bills. */
  const costsOf = ({ bills, tables }: ReturnType<typeof billsOf>, column: string) =>
    sum(
      bills.flatMap((bill) => tables.cost?.(bill) ?? []),
      column,
    )
  const netOf = (found: ReturnType<typeof billsOf>) => costsOf(found, 'contractamt')
  const sold = { bills: [contract], tables: sale.tables }
  const net = netOf(sold)
  // Customers get their commission when they have paid.
  const whole = net + costsOf(sold, 'commamt')
  expect(netOf(billsOf('settlement'))).toBeCloseTo(net, 2)
  const received = billsOf('payIn')
  const claims = received.bills.flatMap((bill) => received.tables.apportiondetail?.(bill) ?? [])
  expect(sum(received.bills, 'shouhuimoney')).toBeCloseTo(whole, 2)
  // The incoming money must add up twice: over the bills themselves and over the rows that divide
  // it.
  expect(sum(claims, 'amount')).toBeCloseTo(whole, 2)

  const bought = sum(billsOf('purchase').bills, 'totalprice')
  const { bills, tables } = billsOf('payment')
  const paid = bills.flatMap((bill) => tables.paid_detail?.(bill) ?? [])
  // Sums over no bills are all 0 and would agree with each other, so there must be a purchase.
  expect(bought).toBeGreaterThan(0)
  expect(netOf(billsOf('purchase'))).toBeCloseTo(bought, 2)
  expect([sum(bills, 'reqmoney'), sum(paid, 'paymoney')]).toEqual([
    expect.closeTo(bought, 2),
    expect.closeTo(bought, 2),
  ])
})

test('the papers of a shipment are worth what the contract is, and suppliers invoice what was bought', () => {
  // Some bills name the contract as their own number and others in `salecontractno`; either one
  // counts.
  const worthOf = (name: string, column: string) => {
    const bills = billModules.find(({ module }) => module === name)?.makeRecords() ?? []
    const { contractno } = contract
    return sum(
      bills.filter((bill) => [bill.contractno, bill.salecontractno].includes(contractno)),
      column,
    )
  }
  const total = Number(contract.contractmoney)
  expect([
    worthOf('shipment', 'fctotalmoney'),
    worthOf('declaration', 'invoicemoney'),
    worthOf('settlement', 'invoicemoney'),
  ]).toEqual([expect.closeTo(total, 2), expect.closeTo(total, 2), expect.closeTo(total, 2)])
  // Compared with the purchases, not with the sale: the two totals differ by what the company
  // earns.
  expect(worthOf('invoice', 'noticemoney')).toBeCloseTo(worthOf('purchase', 'totalprice'), 2)
})

test('an export earns what its lists tell, and no more than the customer has paid', () => {
  const { makeRecords, tables } = payCent
  for (const bill of makeRecords()) {
    // Rows may be in different currencies, so each amount is multiplied by its own rate before
    // adding. A table that is absent counts as 0.
    const worthOf = (table: string) =>
      (tables[table]?.(bill) ?? []).reduce(
        (total, { amount, exchangerate }) => total + Number(amount) * Number(exchangerate),
        0,
      )
    const [received = 0, refund = 0] = ['exchangeactual', 'tax'].map(worthOf)
    const costs = ['tradepayable', 'inventorycost', 'feepayable', 'other'].map(worthOf)
    const profit = costs.reduce((rest, cost) => rest - cost, received + refund)
    // One digit allows a difference below 0.05, where the amounts above must agree within 0.005.
    expect(bill.lramt).toBeCloseTo(profit, 1)
    // Holds exactly when the costs are higher than the tax refund.
    expect(profit).toBeLessThan(received)
  }
})

test('a factory learns neither what customers pay nor whom to call there', () => {
  const { makeRecords, tables } = production
  const [order = {}] = makeRecords()
  const [row] = tables.product?.(order) ?? []
  expect([order.linker, order.telno, row?.price]).toEqual(['', '', row?.costprice])
})

test('what is made has one colour, which goes along into the warehouse', () => {
  const [order = {}] = production.makeRecords()
  const [made = {}] = production.tables.product?.(order) ?? []
  const { makeRecords, tables } = productionInbound
  const received = makeRecords().flatMap((bill) => tables.product?.(bill) ?? [])
  expect(made).not.toHaveProperty('color')
  // Rules out that the comparison below succeeds because both colours are undefined.
  expect(made.goodscolor).toBeTruthy()
  expect(received.find(({ sourceguid }) => sourceguid === made.recguid)?.color).toBe(
    made.goodscolor,
  )
})

test('goods that leave for a contract say so', () => {
  const { makeRecords, tables } = saleOutbound
  const bill = makeRecords().find(({ contractno }) => contractno) ?? {}
  const { contractno } = bill
  expect(tables.product?.(bill)[0]).toMatchObject({ contractno, contracttype: '0' })
})

test('every module shows its first bills, each with its own number', () => {
  // What lies in the warehouses follows from the bills.
  const modules = billModules.filter(({ module }) => module !== 'storage')
  // Records are made once per module and used for both checks; a set as large as the list means
  // that no number occurs twice.
  for (const { module, makeRecords, numberField, main } of modules) {
    const rows = makeRecords()
    expect([module, rows.length > 0]).toEqual([module, true])
    expect([module, new Set(rows.map((row) => row[numberField])).size]).toEqual([
      module,
      rows.length,
    ])
    // Overviews name their columns in lower case, so the field names are lowered before every
    // overview column is looked up among them.
    const columns = main.forms[0]?.fields.map(({ name }) => name.toLowerCase())
    expect(columns).toEqual(expect.arrayContaining(main.forms[1]?.overview ?? []))
  }
})
