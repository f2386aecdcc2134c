/*
 * Follows the preset block of a customer through opening, changes of type, saving and opening
 * again, on the sample server. All tests share one server and one session, and the second one
 * really saves customer 1, so what it reads afterwards is the server's answer and not the state of
 * the first bill.
 */
import { expect, it } from 'vitest'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { EditedBill } from '@/bills/edit/edited-bill'
import { buildSaveBody } from '@/bills/edit/save/save-body'
import { Bill } from '@/bills/model/bill'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import customer from './index'

const server = await connectSampleServer()
/**
 * The second preset of all forms gets the default that the last test finds in shops, as the number
 * 2.
 */
const [, ofShops] = server.store.forms.flatMap(({ presets = [] }) => presets)
Object.assign(ofShops?.fields[0]?.definition ?? {}, { default_value: '2' })
await startSignedInSession(await login('demo123', 'demo'))

async function open(id: number) {
  const bill = new Bill(await getOrCreateModuleModel(customer), id)
  await bill.loadForEditing()
  const block = bill.blocks.at(-1)
  const properties = block?.openCard()
  if (!bill.head || !properties) throw new Error('nothing to edit')
  // A function, since a change of type rebuilds the fields within the same row.
  const namesOf = () => properties.fields.map(({ field_name }) => field_name)
  return { bill, head: bill.head, block, properties, namesOf }
}

it('opens a customer also if the server refuses to tell of the types', async () => {
  server.disturb('dictionary/get-full', { body: '{"err_code":7,"err_msg":"not for you"}' })
  const { head } = await open(1)
  expect([head.recordId, overlay.content?.text]).toEqual([1, 'not for you'])
  // The later tests need the types again: without them each customer would count as of kind '0'.
  server.disturb('dictionary/get-full')
})

it('keeps the properties that belong to the type of a customer', async () => {
  const { bill, head, block, properties, namesOf } = await open(1)
  expect(block).toMatchObject({ name: 'preset', isShownInView: false, isShownInEdit: true })
  head.findFormField('grouptype')?.setFormFieldValue('3')
  expect(namesOf()).toEqual(['shops'])
  // A change of type alone leaves the properties out of what is sent.
  expect(bill.isModified && buildSaveBody(bill).data).not.toHaveProperty('preset')

  head.findFormField('grouptype')?.setFormFieldValue('2')
  expect(namesOf()).toEqual(['importLicence', 'warehouses'])
  properties.findFormField('warehouses')?.enterText('4')
  const data = buildSaveBody(bill)
  // The kind sent is the customer's type, and the type's empty field goes along with the filled
  // one.
  expect(data.data).toMatchObject({
    preset: {
      kind: 2,
      fields: [
        { name: 'importLicence', value: '' },
        { name: 'warehouses', value: '4' },
      ],
    },
  })
  await currentSession().writeData('customer/save', { data })

  const again = await open(1)
  expect(again.properties.findFormField('warehouses')?.value).toBe(4)
  expect(again.bill.isModified).toBe(false)
  // Type 4 has no warehouses, yet the 4 stays in the row's data and shows again under type 1.
  again.head.findFormField('grouptype')?.setFormFieldValue('4')
  expect(again.namesOf()).toEqual(['shops'])
  again.head.findFormField('grouptype')?.setFormFieldValue('1')
  expect(again.properties.findFormField('warehouses')?.value).toBe(4)
})

it('begins with the type that the form gives a new customer, and has the defaults of any other', async () => {
  // Nobody has entered a type here, so these fields come from the default of the form's type
  // field.
  const { bill, head, block, properties, namesOf } = await open(-1)
  expect(namesOf()).toEqual(['importLicence', 'warehouses'])
  const edited = new EditedBill(bill, false)
  await edited.open()
  if (block) await edited.prepareRow(block, properties)
  head.findFormField('grouptype')?.setFormFieldValue('3')
  // The defaults are applied by a promise handed to the head; shops would be read too early
  // without waiting for it.
  await head.settle()
  expect(properties.findFormField('shops')?.value).toBe(2)
})
