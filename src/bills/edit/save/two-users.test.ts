import { afterEach, expect, test } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import sale from '@/modules/sale'
import { overlay } from '@/ui/overlay'
import {
  choose,
  editBill,
  fieldOf,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../../tests/unit/sample-server.ts'

await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))
afterEach(() => overlay.hide())

/** Two users have the same contract before them. */
const openTwice = async (id: number) =>
  [await editBill(sale, id), await editBill(sale, id)] as const

test.each(['7.1.2', '7,1', '-', '7.12345678'])(
  'a rate typed as %s is not saved as something else because a colleague has saved',
  async (text) => {
    const id = 2999
    const [mine, theirs] = await openTwice(id)
    const { exchangerate } = mine.head.data
    const field = fieldOf(mine.head, 'exchangerate')
    field.enterText(text)
    field.finishInput()
    expect(field.message).toBeTruthy()
    type(theirs.head, { remark: `theirs ${text}` })
    await theirs.save()
    overlay.hide()
    await mine.save()
    expect(overlay.content?.look).not.toBe('success')
    const stored = await currentSession().loadData('sale/get', { data: { bill_id: id } })
    expect(stored).toMatchObject({ exchangerate })
  },
)

test.each([
  ['nobody else has saved', 2993, {}],
  ['a colleague has saved a remark', 2997, { remark: 'theirs' }],
])(
  'a price proposed anew for another currency is stored as it was seen: %s',
  async (_, id, changes) => {
    const [mine, theirs] = await openTwice(id)
    const row = firstOf(mine)
    await mine.edited.prepareRow(goodsOf(mine), row)
    type(row, { price: '0' })
    await choose(mine.head, 'moneykindid', 'JPY')
    await mine.head.settle()
    await mine.edited.engine?.finishCalculation()
    const { price } = row.data
    expect(price).toBeGreaterThan(100)
    type(theirs.head, changes)
    if (theirs.isModified) await theirs.save()
    await mine.save()
    expect((await storedGoods(id))[0]?.price).toBe(price)
  },
)

test('a weight that was worked out stays when the size of a carton is emptied and a colleague has saved', async () => {
  const id = 2992
  const [mine, theirs] = await openTwice(id)
  const row = firstOf(mine)
  await mine.edited.prepareRow(goodsOf(mine), row)
  type(row, { goodsnum: '24' })
  await mine.edited.engine?.finishCalculation()
  type(row, { packagenum: '' })
  await mine.edited.engine?.finishCalculation()
  const { netweight } = row.data
  type(theirs.head, { remark: 'theirs' })
  await theirs.save()
  await mine.save()
  expect((await storedGoods(id))[0]?.netweight).toBeCloseTo(Number(netweight), 2)
})
