import { expect, test } from 'vitest'
import { billModules } from './modules/index.ts'
import type { BillModule, Row } from './modules/module.ts'
import { sale, storyContractId } from './modules/sale.ts'

const sum = (rows: Row[], column: string) =>
  rows.reduce((total, row) => total + Number(row[column] ?? row.num), 0)

const contract = sale.makeRecords().find(({ id }) => id === storyContractId) ?? {}
const sold = sale.tables.product?.(contract) ?? []

/** By module: the goods that have come from those of the contract, in however many steps. */
function descendants() {
  const found = new Map<BillModule, Row[]>([[sale, sold]])
  const guids = new Set(sold.map(({ recguid }) => recguid))
  const later = billModules.filter((module) => module !== sale && module.tables.product)
  // A module may stand before the one that its bills follow from.
  for (const module of [...later, ...later, ...later]) {
    const rows = module
      .makeRecords()
      .flatMap((bill) => module.tables.product?.(bill) ?? [])
      .filter(({ sourceguid }) => guids.has(sourceguid))
    for (const { recguid } of rows) guids.add(recguid)
    found.set(module, rows)
  }
  return found
}

test('what a contract sells goes whole through every module that it reaches', () => {
  const total = Number(contract.contractmoney)
  expect(sum(sold, 'amount')).toBeCloseTo(total, 2)
  const reached = [...descendants()].filter(([, rows]) => rows.length)
  expect(reached.map(([{ module }]) => module)).toEqual(
    expect.arrayContaining(['purchase', 'purchaseInstore', 'saleOutstore']),
  )
  for (const [{ module }, rows] of reached) {
    expect([module, sum(rows, 'goodsnum')]).toEqual([module, sum(sold, 'goodsnum')])
  }
})

test('what a contract sells and buys is paid to the cent', () => {
  const billsOf = (name: string) => {
    const module = billModules.find((other) => other.module === name)
    const bills = module
      ?.makeRecords()
      .filter(({ contractno }) => contractno === contract.contractno)
    return { bills: bills ?? [], tables: module?.tables ?? {} }
  }
  const received = billsOf('payIn')
  const claims = received.bills.flatMap((bill) => received.tables.apportiondetail?.(bill) ?? [])
  expect(sum(received.bills, 'shouhuimoney')).toBeCloseTo(Number(contract.contractmoney), 2)
  expect(sum(claims, 'amount')).toBeCloseTo(Number(contract.contractmoney), 2)

  const bought = sum(billsOf('purchase').bills, 'totalprice')
  const { bills, tables } = billsOf('payment')
  const paid = bills.flatMap((bill) => tables.paid_detail?.(bill) ?? [])
  expect(bought).toBeGreaterThan(0)
  expect([sum(bills, 'reqmoney'), sum(paid, 'paymoney')]).toEqual([
    expect.closeTo(bought, 2),
    expect.closeTo(bought, 2),
  ])
})

test('every module shows its first bills, each with its own number', () => {
  for (const { module, makeRecords, numberField, main } of billModules) {
    const rows = makeRecords()
    expect([module, rows.length > 0]).toEqual([module, true])
    expect([module, new Set(rows.map((row) => row[numberField])).size]).toEqual([
      module,
      rows.length,
    ])
    const columns = main.forms[0]?.fields.map(({ name }) => name.toLowerCase())
    expect(columns).toEqual(expect.arrayContaining(main.forms[1]?.overview ?? []))
  }
})
