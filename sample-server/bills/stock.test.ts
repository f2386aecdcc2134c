/*
 * Checks how approved bills add up to a balance and which bills the stock refuses. The tests share
 * one store, so what one puts there stays for the next, and they use different articles to keep
 * apart. A bill is made with its rows first, may then be checked, and counts only once its head is
 * put. Within a test the order matters, since later figures build on bills put before.
 */
import { expect, test } from 'vitest'
import { counting } from '../data/modules/counting.ts'
import { purchaseInbound } from '../data/modules/inbound.ts'
import { movement } from '../data/modules/movement.ts'
import { saleOutbound } from '../data/modules/outbound.ts'
import type { Row } from '../data/modules/module.ts'
import { Store } from '../store.ts'
import { isUnderWay } from './follow-ups.ts'

const store = new Store()
const inbound = store.recordsOf(purchaseInbound)
const outbound = store.recordsOf(saleOutbound)
const approved = { approvestatus: '2', execstatus: '1', status: '0' }

/**
 * Sums over warehouses, places and batches alike.
 */
const balanceOf = (article: string) =>
  store.stock.entries
    .filter(({ row }) => row.goodscode === article)
    .reduce((sum, { quantity }) => sum + quantity, 0)

/** A bill with one row of an article that nobody else has. */
function makeBill(records: typeof inbound, article: string, goods: Row, head: Row = {}) {
  // The head is returned but not put, so the caller decides whether the bill counts. What is
  // passed as head comes last and can override the approval.
  const bill = { id: records.nextId, ...approved, ...head }
  const recguid = `${article} ${records.module.module} ${bill.id}`
  const place = { recguid, locationid: 101, stocknum: goods.num ?? goods.goodsnum }
  // The shared recguid ties the place to its row. Both warehouses are 1, so the same row serves
  // for goods coming in and going out.
  const row = { recguid, goodscode: article, instorageid: 1, outstorageid: 1, ...goods }
  records.putRows('product', bill, [row])
  records.putRows('location', bill, [place])
  return bill
}

const checkApproval = (records: typeof inbound, bill: Row, places?: Row[]) =>
  store.stock.check(records, {
    before: undefined,
    after: {
      head: bill,
      // An empty list is truthy, so passing [] means a bill without places, while leaving it out
      // falls back to the saved ones.
      rowsOf: (table) => (table === 'location' && places) || records.rowsOf(table, bill),
    },
  })

// The title of a case is also its article, which keeps the balances apart. Ten cartons of 12 make
// 120, and a reversal takes off 10 whether it is written as 10 or -10.
test.each([
  ['comes in', { num: 10 }, {}, 10],
  ['comes in by cartons of 12', { num: 10, unitrate: 12 }, {}, 120],
  ['is taken back by a reversal', { num: 10 }, { billtype: 1 }, -10],
  ['is taken back by one that counts below 0', { num: -10 }, { billtype: 1 }, -10],
])('what %s changes the balance once it is approved', (article, goods, head, change) => {
  const bill = makeBill(inbound, article, goods, head)
  inbound.put({ ...bill, approvestatus: '1', execstatus: '0' })
  expect(balanceOf(article)).toBe(0)
  inbound.put(bill)
  expect(balanceOf(article)).toBe(change)
})

test('no bill takes more than is there, and none is taken back whose goods have left', () => {
  const received = makeBill(inbound, 'A1', { num: 10 })
  inbound.put(received)
  const tooMuch = makeBill(outbound, 'A1', { goodsnum: 11 })
  expect(() => checkApproval(outbound, tooMuch)).toThrow('Row 1, A1: only 10 in stock in A-01')
  // The 10 pieces lie in place 101, so a row without a place is told to name one before any
  // shortage is reported.
  expect(() => checkApproval(outbound, tooMuch, [])).toThrow('Row 1, A1: the location is missing')

  const lot = makeBill(inbound, 'A2', { num: 10, lotno: 'L7' })
  inbound.put(lot)
  const withoutLot = makeBill(outbound, 'A2', { goodsnum: 1 })
  expect(() => checkApproval(outbound, withoutLot)).toThrow('the batch is missing, such as L7')

  // This leaves 10 - 8 = 2, on which both refusals below rest. Taking back the receipt and
  // reversing it would each need 10.
  outbound.put(makeBill(outbound, 'A1', { goodsnum: 8 }))
  expect(() => store.stock.check(inbound, { before: received })).toThrow('only 2 in stock')
  const reversal = makeBill(inbound, 'A1', { num: 10 }, { billtype: 1 })
  expect(() => checkApproval(inbound, reversal)).toThrow('only 2 in stock')
})

test('fractions add up, and what has no place yet lies in the warehouse all the same', () => {
  // In binary, 0.1 + 0.7 comes to slightly less than 0.8, so without rounding the sum this bill
  // would be refused.
  for (const num of [0.1, 0.7]) inbound.put(makeBill(inbound, 'KG', { num }))
  expect(() => checkApproval(outbound, makeBill(outbound, 'KG', { goodsnum: 0.8 }))).not.toThrow()

  const bill = makeBill(inbound, 'HALF', { num: 10 })
  const [place] = inbound.rowsOf('location', bill)
  // Only 4 of the 10 get a place; the other 6 must still count in the balance.
  inbound.putRows('location', bill, [{ ...place, stocknum: 4 }])
  inbound.put(bill)
  expect(balanceOf('HALF')).toBe(10)

  const movements = store.recordsOf(movement)
  const head = { id: movements.nextId, ...approved }
  // The rest is put away where it is.
  const moved = { 1: 2, 2: 4 }
  // Each key of the map is the row's recguid, the target warehouse and the sourceguid of its
  // detail.
  const rows = Object.keys(moved).map((newstorageid) => ({
    recguid: newstorageid,
    goodscode: 'HALF',
    instorageid: 1,
    newstorageid,
  }))
  movements.putRows('product', head, rows)
  const details = Object.entries(moved).map(([sourceguid, stocknum]) => ({ sourceguid, stocknum }))
  movements.putRows('detail', head, details)
  movements.put(head)
  // The 6 without a place are used up by 2 + 4, and their entry, now at 0, is filtered out. Place
  // 101 goes from 4 to 6, and 201 gets 4.
  const left = store.stock.entries.filter(
    ({ row, quantity }) => row.goodscode === 'HALF' && quantity,
  )
  expect(left.map(({ placeId, quantity }) => [placeId, quantity])).toEqual([
    [101, 6],
    [201, 4],
  ])
})

test.each([
  ['where they lie', 1, {}, 101, 'Row 1, M1: already in that warehouse'],
  ['to another warehouse', 2, {}, 101, ''],
  ['to another contract', 1, { newcontractno: 'SC2' }, 101, ''],
  ['into a place, having none', 1, {}, 0, ''],
])('goods are moved %s', (_, newstorageid, contract, inlocationid, refusal) => {
  const bill = makeBill(inbound, 'M1', { num: 10 })
  // Clearing the places leaves the goods in the warehouse without one, so giving them none again
  // is still a valid move.
  if (!inlocationid) inbound.putRows('location', bill, [])
  inbound.put(bill)
  const row = { recguid: 'moved', goodscode: 'M1', instorageid: 1, newstorageid, ...contract }
  const place = { sourceguid: 'moved', inlocationid, stocknum: 10 }
  const rowsOf = (table: string) => (table === 'product' ? [row] : [place])
  const check = () =>
    store.stock.check(store.recordsOf(movement), { before: undefined, after: { head: {}, rowsOf } })
  if (refusal) expect(check).toThrow(refusal)
  else expect(check).not.toThrow()
})

test('a reversal takes back no more than has come in, also in two steps', () => {
  const received = makeBill(inbound, 'R1', { num: 10 })
  inbound.put(received)
  // With 90 more in stock the balance alone would allow taking back 11, so the refusal can only
  // come from the limit of the source row.
  inbound.put(makeBill(inbound, 'R1', { num: 90 }))
  const [source] = inbound.rowsOf('product', received)
  const reverse = (num: number) =>
    makeBill(inbound, 'R1', { num, sourceguid: source?.recguid }, { billtype: 1 })
  expect(() => checkApproval(inbound, reverse(11))).toThrow('Row 1, R1: only 10 have come in')
  const first = reverse(4)
  checkApproval(inbound, first)
  inbound.put(first)
  expect([received, first].map((bill) => isUnderWay(purchaseInbound, bill))).toEqual([true, false])
  // The 4 already reversed and these 7 make 11, more than the 10 of the source.
  expect(() => checkApproval(inbound, reverse(7))).toThrow('only 10 have come in')
  expect(() => checkApproval(inbound, reverse(-6))).not.toThrow()
})

test('nobody books a difference to stock that has changed since it was copied', () => {
  inbound.put(makeBill(inbound, 'C1', { num: 100 }))
  const counts = store.recordsOf(counting)
  // Makes a stocktake whose books were copied at 100, with the given amount found.
  const find = (actamount: number) => {
    const head = { id: counts.nextId, ...approved }
    const place = { instorageid: 1, locationid: 101 }
    const row = { recguid: `count ${head.id}`, goodscode: 'C1', ...place }
    counts.putRows('product', head, [{ ...row, amount: 100, actamount }])
    return head
  }
  const check = (head: Row, before?: Row) =>
    store.stock.check(counts, {
      before,
      after: { head, rowsOf: (table) => counts.rowsOf(table, head) },
    })
  const first = find(110)
  check(first)
  counts.put(first)
  // A bill that already counts is not compared with its copy again; otherwise its own 10 would
  // make the books differ. Old and new changes cancel out.
  expect(() => check(first, first)).not.toThrow()
  // Another stocktake of the same copy.
  expect(() => check(find(110))).toThrow('C1: 100 when the stock was copied, 110 now')
  // Finding 100 where 100 was copied books no difference, so it passes although the stock is now
  // 110.
  expect(() => check(find(100))).not.toThrow()
})
