import { expect, test } from 'vitest'
import { purchaseInbound } from '../data/modules/inbound.ts'
import { saleOutbound } from '../data/modules/outbound.ts'
import { Store } from '../store.ts'

const store = new Store()

const balanceOf = (specNo: unknown) =>
  store.stock.entries
    .filter(({ row }) => row.specno === specNo)
    .reduce((sum, { quantity }) => sum + quantity, 0)

test('an approved bill changes the balance of its places, and none takes more than is there', () => {
  const inbound = store.recordsOf(purchaseInbound)
  const waiting = inbound.all.find(({ approvestatus }) => approvestatus === '1')
  if (!waiting) throw new Error('no bill waits')
  const [row] = inbound.rowsOf('product', waiting)
  const before = balanceOf(row?.specno)
  inbound.put({ ...waiting, approvestatus: '2', execstatus: '1' })
  expect(balanceOf(row?.specno)).toBe(before + Number(row?.num))

  const outbound = store.recordsOf(saleOutbound)
  const taken = { ...row, goodsnum: balanceOf(row?.specno) + 1 }
  const rowsOf = (table: string) => (table === 'product' ? [taken] : [])
  expect(() => store.stock.check(outbound, { rowsOf })).toThrow(`Row 1, ${row?.goodscode}`)
})
