import { expect, test } from 'vitest'
import { Bill } from '@/bills/model/bill'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { login, startSignedInSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import product from './index'
import { hasSpecification } from './specification-rows'

await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

test('a stored product can be saved where its specifications are hidden, and so nobody has got them', async () => {
  const model = await getOrCreateModuleModel(product)
  expect([1, -1].map((id) => hasSpecification(new Bill(model, id)))).toEqual([true, false])
})
