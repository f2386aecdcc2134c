import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import sale from '@/modules/sale'
import { editBill, fieldOf, fillContract } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'

const server = await connectSampleServer()

test.each([null, 0, '0.00'])(
  'a currency whose rate nobody has set (%j) leaves the rate of a contract empty, and says so',
  async (exchangerate) => {
    const result = [{ currencyid: 2, changecurrencyid: 1, exchangerate }]
    server.disturb('common/change-rate', { body: JSON.stringify({ err_code: 0, result }) })
    await startSignedInSession(await login('demo123', 'demo'))
    const page = await editBill(sale)
    await fillContract(page)
    const { head } = page
    await head.settle()
    expect(head.findInvalidField()?.field_name).toBe('exchangerate')
    expect(fieldOf(head, 'exchangerate').value).toBeUndefined()
  },
)
