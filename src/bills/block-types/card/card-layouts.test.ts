/*
 * Checks against a sample server that `useCardLayouts` gives the cost card two tabs with different
 * fields: first those of the income form, then those of the part itself. The form and the option
 * are changed before sign-in and before the model is made, so that whatever is loaded after that
 * has them.
 */
import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import sale from '@/modules/sale'
import { connectSampleServer } from '../../../../tests/unit/sample-server.ts'
import { Bill } from '../../model/bill'
import { getOrCreateModuleModel } from '../../model/module-model'
import { useCardLayouts } from './card-layouts'

const server = await connectSampleServer()

test('the income is edited with the fields of its own form, whatever the budget has', async () => {
  const budgetForm = sale.module_id * 100 + 32
  for (const form of server.store.forms.filter(({ id }) => id === budgetForm)) {
    form.layout = { columns: ['productsum'], card: [['productsum']] }
  }
  const options = server.store.dictionaries.find(({ name }) => name === 'DictSysOption')
  if (options) options.rows = () => [{ code: 41, name: '1' }]
  await startSignedInSession(await login('demo123', 'demo'))
  const { blocks } = new Bill(await getOrCreateModuleModel(sale), -1)
  const costs = blocks.find(({ name }) => name === 'cost')
  if (!costs) throw new Error('no costs')
  const { chosen, layout, load, tabs } = useCardLayouts(costs, 'edit')
  await load()
  const names = () => layout.value?.fields.map(({ field_name }) => field_name)
  const row = costs.openCard()
  const isThere = (name: string) => row?.findFormField(name)?.is_visible
  expect(tabs.value).toHaveLength(2)
  expect(names()).toContain('commrate')
  // The first tab is still chosen, yet the record must already show fields of both layouts.
  expect([isThere('commrate'), isThere('productsum')]).toEqual([true, true])
  // Tab 1 takes the part's own layout, cut down to `productsum` above.
  chosen.value = 1
  expect(names()).toEqual(['productsum'])
})
