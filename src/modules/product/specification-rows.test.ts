/*
 * Tests the rules for the default specification of a product against the sample server, from an
 * opened edit page to what the server has stored. The helper edit opens a page and applies one
 * change to its "spec" block, the test saves and closes it, and storedDefaults reads the flags
 * back as the texts '0' and '1'. The tests share one server and one session, so several of them
 * work on product ids of their own.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import product from './index'
import { checkSpecifications, isDefault } from './specification-rows'

// Whoever is asked whose work counts says: mine.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: async () => 'yes' } }))

// The session has to exist before a test runs: storedDefaults asks currentSession for its rows.
await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

// Id 1 is a stored product whose block hasn't been loaded, so its missing rows prove nothing and
// the check passes. Id -1 is a new one: its empty block counts as known, and the check returns an
// object with a message, not true.
test('a stored product can be saved where its specifications are hidden, and so nobody has got them', async () => {
  const model = await getOrCreateModuleModel(product)
  expect([1, -1].map((id) => checkSpecifications(new Bill(model, id)) === true)).toEqual([
    true,
    false,
  ])
})

async function edit(change: (specifications: BillBlock) => void, id = 1) {
  const page = new BillEditPage(product, new BillEditRouteArgs(id), vi.fn())
  await page.start()
  change(partOf(page.bill, 'spec'))
  return page
}

/**
 * Places count from 0. A place without a row changes nothing.
 */
const choose = (place: number) => (specifications: BillBlock) => {
  const row = [...specifications.table.rows.values()][place]
  row?.findFormField('isdefault')?.setFormFieldValue('1')
}

function removeDefault({ table }: BillBlock) {
  const row = [...table.rows.values()].find(isDefault)
  if (row) table.removeListRow(row.recordId)
}

const removeSecond = ({ table }: BillBlock) => table.removeListRow([...table.rows.keys()][1] ?? 0)

test.each([
  ['chooses another one', choose(1), ['0', '1', '0']],
  ['takes out the former one', removeDefault, ['0', '1']],
])('one specification is the default, also if somebody else %s', async (_, change, expected) => {
  // Both pages open before either is saved, so the second save carries changes made to an older
  // version. With choose(1) the second page wins, and the third row loses the flag again.
  const pages = await Promise.all([edit(choose(2)), edit(change)])
  for (const page of pages) {
    await page.save()
    page.close()
  }
  expect(await storedDefaults(1)).toEqual(expected)
})

test('a specification that only took the place of the default is not missed when somebody else deletes it', async () => {
  const pages = [await edit(removeDefault, 2), await edit(removeSecond, 2)]
  // Vue runs a watcher after the current changes, not during them. Without this wait the row that
  // takes the place of the removed default wouldn't have its flag yet.
  await nextTick()
  // The page that removed the second row saves first, so the one that removed the default meets a
  // product that has changed since.
  for (const page of pages.toReversed()) {
    await page.save()
    page.close()
  }
  expect(await storedDefaults(2)).toEqual(['1'])
})

async function storedDefaults(id: number) {
  const data = { spec_id: id, product_id: id }
  const rows = await currentSession().loadDataList('product/spec', { data })
  return rows.map(({ isdefault }) => isdefault)
}

test('of the specifications that a new product gets at once the first is the default', async () => {
  const page = await edit((specifications) => {
    for (const specno of ['S', 'M']) specifications.addRecord({ specno })
  }, -1)
  const specifications = partOf(page.bill, 'spec')
  const rows = [...specifications.table.rows.values()]
  await Promise.all(rows.map((row) => page.edited.prepareRow(specifications, row)))
  expect(rows.map(isDefault)).toEqual([true, false])
  page.close()
})

test('a default that is switched off at once stays one, and the server hears of it', async () => {
  const tap = (place: number, flag: boolean) => (specifications: BillBlock) => {
    const row = [...specifications.table.rows.values()][place]
    row?.findFormField('isdefault')?.enterValue(flag)
  }
  const page = await edit(tap(0, false), 8)
  // Switching off the only default must leave nothing to save.
  expect(page.isModified).toBe(false)
  // Both taps fall in the same tick, so a watcher sees only their outcome. The second row takes
  // the flag over and keeps it.
  for (const flag of [true, false]) tap(1, flag)(partOf(page.bill, 'spec'))
  await page.save()
  page.close()
  expect((await storedDefaults(8)).slice(0, 2)).toEqual(['0', '1'])
})
