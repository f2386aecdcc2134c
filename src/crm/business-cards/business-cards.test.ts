import { expect, it, vi } from 'vitest'
import { readCardValues } from './business-cards'

vi.mock('@/core/translations', async (load) => ({
  ...(await load<object>()),
  translateKey: (key: string) => key.replace('customer.', ''),
}))

const item = (name: string, value: string) => ({ name, value })

it('fills a customer and his first contact with what the card says', () => {
  const { customer, contacts } = readCardValues([
    item('Name', 'Li Wei'),
    item('english_name', 'William Li'),
    item('company', '宁波家居'),
    item('english_address', '7 Harbour Road'),
    item('address', '港口路7号'),
    item('telephone', '0574-1'),
    item('telephone', '0574-2'),
    item('slogan', 'At home'),
  ])
  expect(customer).toEqual({
    custname: '宁波家居',
    address: '7 Harbour Road\n港口路7号',
    zipcode: '',
    accountno: '',
  })
  expect(contacts).toMatchObject([{ linkname: 'Li Wei;William Li', linktel: '0574-1;0574-2' }])
  expect(readCardValues([item('company', 'A')]).contacts).toEqual([])
})
