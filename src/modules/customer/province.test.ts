/*
 * Checks that the key of a province reaches the server although the dictionary that holds it was
 * out of reach when the customer was opened, and that a renamed customer is at once on offer in a
 * picker. Each test starts with a fresh session and the customer model, edits a customer against
 * the sample server and then reads either the last request to customer/save or the items of the
 * picker. An answer set with disturb stays in force until disturb is called for the same path
 * without one, so the order of these calls decides what a page can know.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { deleteLocalDatabaseFile } from '@/core/database'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { DictionaryPicker } from '@/dict/picker/dictionary-picker'
import { editBill, fieldOf, type } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'

const server = await connectSampleServer()
beforeEach(async () => {
  await startSignedInSession(await login('demo123', 'boss'))
  await getOrCreateModuleModel(customer)
})
// Otherwise the device would know the dictionary.
afterEach(() => deleteLocalDatabaseFile(currentSession().databaseName))

it.each([
  ['with the save', []],
  ['when the user looks at the provinces', ['DictProvince']],
])(
  'keeps its key in a customer who is saved, also if the dictionary of provinces comes only %s',
  async (_, lookedAt) => {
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

    // With an empty list nothing is loaded here, so the key for 浙江 has to be found during the save
    // itself; with DictProvince the dictionary is there before it. Both ways have to send '1' and
    // not the caption.
    await dictionaryCache().loadDictionaries(lookedAt)
    type(page.head, { telno: '123' })
    await page.save()
    server.disturb('customer/get')
    const sent = server.requests.findLast(({ path }) => path === 'customer/save')
    expect(sent?.body).toMatchObject({ data: { fields: { telno: '123', province: '1' } } })
  },
)

it('keeps its key in a customer whose data were imported before that dictionary has come', async () => {
  server.disturb('dictionary/list', { status: 502 })
  const page = await editBill(customer, 1)
  server.disturb('dictionary/list')
  const filled = ['country', 'province'].map((name) => fieldOf(page.head, name))
  for (const [index, value] of ['CHINA', '浙江'].entries()) filled[index]?.setFormFieldValue(value)
  // The fields hold captions at this point, and the dictionary can be had again, so the save is
  // able to send '1' for 浙江.
  page.head.findKeysOfImported(filled)
  await page.save()
  const sent = server.requests.findLast(({ path }) => path === 'customer/save')
  expect(sent?.body).toMatchObject({ data: { fields: { province: '1' } } })
})

it('is at once among those to choose from, also where the app holds them itself', async () => {
  const customers = server.store.dictionaries.find(({ name }) => name === 'DictCustFast')
  if (!customers) throw new Error('no dictionary of customers')
  customers.searched = []
  const dictionary = await dictionaryCache().loadDictionary('DictCustFast')
  if (!dictionary) throw new Error('no customers')
  const picker = new DictionaryPicker({ dictionary })
  await picker.start()

  const page = await editBill(customer, 7)
  type(page.head, { custname: 'Renamed Ltd' })
  await page.save()
  // The first start took place before the rename, so the picker has to read its choices anew.
  await picker.start()
  expect(picker.items.map(({ value }) => value)).toContain('Renamed Ltd')
})
