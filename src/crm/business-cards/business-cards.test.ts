/*
 * Feeds `readCardValues` a card in English and Chinese and checks which customer and contact come
 * out; the translations have to be loaded before that, since the names of the fields are
 * recognised by them.
 */
import { readFileSync } from 'node:fs'
import { expect, it, vi } from 'vitest'
import { loadLocalization } from '@/core/translations'
import { readCardValues } from './business-cards'

vi.stubGlobal('document', { documentElement: {} })
vi.stubGlobal('fetch', async (path: string) => new Response(readFileSync(`public/${path}`)))
await loadLocalization({ languageCode: 'en', countryCode: 'US' })

const item = (name: string, value: string) => ({ name, value })

it('fills a customer and his first contact with what the card says', () => {
  const { customer, contacts } = readCardValues([
    item('name', 'Li Wei'),
    item('英文姓名', 'William Li'),
    item('公司', '宁波家居'),
    item('English address', '7 Harbour Road'),
    item('Address', '港口路7号'),
    item('Phone', '0574-1'),
    item('电话', '0574-2'),
    item('Slogan', 'At home'),
  ])
  // The company wins over both names as the customer's name, and 'Slogan' belongs to no field and
  // is dropped.
  expect(customer).toEqual({
    custname: '宁波家居',
    address: '7 Harbour Road\n港口路7号',
    zipcode: '',
    accountno: '',
  })
  expect(contacts).toMatchObject([{ linkname: 'Li Wei;William Li', linktel: '0574-1;0574-2' }])
  expect(readCardValues([item('Company', 'A')]).contacts).toEqual([])
})
