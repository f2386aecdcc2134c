import { expect, test } from 'vitest'
import { billModules } from './modules/index.ts'
import { moduleOf, type Row } from './modules/module.ts'
import { storyContractId } from './modules/sale.ts'

const sum = (rows: Row[], column: string) =>
  rows.reduce((total, row) => total + Number(row[column]), 0)

/** The bills of a module that belong to the contract, and their goods. */
function billsOf(moduleId: number, contractno: unknown) {
  const module = moduleOf(moduleId)
  const bills = module?.makeRecords().filter((row) => row.contractno === contractno) ?? []
  return { bills, goods: bills.flatMap((bill) => module?.tables.product?.(bill) ?? []) }
}

test('a contract is bought and sent out as it was sold, and its bills are all at work', () => {
  const contract = moduleOf(1700)
    ?.makeRecords()
    .find(({ id }) => id === storyContractId)
  const { goods: sold } = billsOf(1700, contract?.contractno)
  expect(sum(sold, 'amount')).toBeCloseTo(Number(contract?.contractmoney), 2)
  const { bills, goods: bought } = billsOf(2101, contract?.contractno)
  expect(sum(bought, 'goodsnum')).toBe(sum(sold, 'goodsnum'))
  expect(sum(bills, 'totalprice')).toBeCloseTo(sum(bought, 'amount'), 2)
  const { bills: outbound, goods: sent } = billsOf(6331, contract?.contractno)
  expect(sum(sent, 'goodsnum')).toBe(sum(sold, 'goodsnum'))
  const states = [...bills, ...outbound].map(({ approvestatus, execstatus }) => [
    approvestatus,
    execstatus,
  ])
  expect(new Set(states.map(String))).toEqual(new Set(['2,1']))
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
