import { expect, it } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { editBill, type } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

it('keeps its key in a customer who is saved, also if the dictionary of provinces comes late', async () => {
  await getOrCreateModuleModel(customer)
  const record = await currentSession().loadData('customer/get', { data: { bill_id: 7 } })
  // The server tells the caption where a choice depends on another field.
  const result = {
    ...record,
    country: 'CHINA',
    province: '浙江',
    approvestatus: '0',
    opcode: 'boss',
  }
  server.disturb('customer/get', { body: JSON.stringify({ err_code: 0, result }) })
  server.disturb('dictionary/list', { status: 502 })
  const page = await editBill(customer, 7)
  expect([page.isReadOnly, page.head.data.province]).toEqual([false, '浙江'])
  server.disturb('dictionary/list')

  type(page.head, { telno: '123' })
  await page.save()
  const sent = server.requests.findLast(({ path }) => path === 'customer/save')
  expect(sent?.body).toMatchObject({ data: { fields: { telno: '123', province: '1' } } })
})
