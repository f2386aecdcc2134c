import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { textOf } from '@/core/json'
import { serverList } from '@/core/servers'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import type { DetailRows } from '@/bills/edit/row-sections/detail-rows'
import type { BillBlock } from '@/bills/model/bill'
import type { BillModule } from '@/bills/model/module'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { startSampleServer, type SampleServer } from '../../sample-server/server.ts'
import customer from './customer'
import { ContactRows, contactTags } from './customer/contact-rows'
import product from './product'
import { SpecificationRows } from './product/specification-rows'
import quotation from './quotation'

vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'no') }))
vi.spyOn(pages, 'push').mockResolvedValue(undefined)

let server: SampleServer
beforeAll(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  server = await startSampleServer()
  serverList.addServerConnection('sample', '127.0.0.1', server.port, true)
  await startSignedInSession(await login('demo123', 'demo'))
})
afterAll(() => server.close())

async function open(module: BillModule, id = -1) {
  const leave = vi.fn()
  const page = new BillEditPage(module, new BillEditRouteArgs(id), leave)
  await page.start()
  expect(page.loadError).toBe('')
  return { page, leave }
}

const fieldOf = (row: RecordRowModel, name: string) => {
  const field = row.findFormField(name)
  if (!field) throw new Error(`no field ${name}`)
  return field
}

async function choose(row: RecordRowModel, name: string, key: string) {
  const field = fieldOf(row, name)
  const dictionary = await dictionaryCache().loadDictionary(field.dict_name)
  const items = dictionary?.usesSystemNumbers
    ? await dictionaryCache().fetchDictionaryPage(dictionary)
    : dictionary?.items
  const item = items?.find((entry) => !key || entry.key === key)
  if (!item) throw new Error(`${name} has no ${key}`)
  field.applyDictionarySelection([item])
}

/** What the list of a part does with one of its rows. */
function editRows(page: BillEditPage, block: BillBlock, Rows: typeof DetailRows) {
  const rows = effectScope().run(() => new Rows(page, block))
  if (!rows) throw new Error('no rows')
  const { list } = rows
  const run = async ({ data }: RecordRowModel, title: string) => {
    await list.restart()
    await list.options
      .rowActions?.(data)
      .find((action) => action.title === title)
      ?.action?.(async () => {})
  }
  return { list, run, remove: (row: RecordRowModel) => run(row, 'common.delete') }
}

test('a customer is compared with those that the company knows, and saved if the user insists', async () => {
  const { page, leave } = await open(customer)
  const { head } = page
  expect(fieldOf(head, 'opcode').value).toBe('demo')
  await choose(head, 'country', 'CN')
  const known = await currentSession().getPostData('customer/get', { data: { bill_id: 5 } })
  fieldOf(head, 'custname').enterText(textOf(known?.custname))

  await page.save()
  expect(showConfirmDialog).toHaveBeenLastCalledWith(expect.stringContaining('C00005'))
  expect(leave).not.toHaveBeenCalled()

  vi.mocked(showConfirmDialog).mockResolvedValue('yes')
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  expect(leave).toHaveBeenCalledOnce()
})

test('a quotation takes up its customer and the rate of its currency', async () => {
  const { page, leave } = await open(quotation)
  const { head } = page
  expect(fieldOf(head, 'quoteddate').value).toMatch(/^\d{4}-\d\d-\d\d/)
  await choose(head, 'custname', '')
  await vi.waitFor(() => expect(fieldOf(head, 'telno').value).toBeTruthy())
  await choose(head, 'moneykindid', '2')
  await vi.waitFor(() => expect(Number(fieldOf(head, 'exchangerate').value)).toBeGreaterThan(1))
  await page.save()
  expect(overlay.snackBar).toBe('')
  expect(leave).toHaveBeenCalledOnce()
})

test('one specification of a product stays its default', async () => {
  const { page } = await open(product)
  const spec = page.blocks.find(({ name }) => name === 'spec')
  if (!spec) throw new Error('no specifications')
  const addSpecification = async () => {
    const row = spec.table.putRowFromMap({}, { isNew: true })
    if (!row) throw new Error('no row')
    await page.prepareRow(spec, row)
    return fieldOf(row, 'isdefault')
  }
  const [first, second] = [await addSpecification(), await addSpecification()]
  expect([first.value, second.value]).toEqual([true, false])

  const { list, remove } = editRows(page, spec, SpecificationRows)
  await remove(first.row)
  await vi.waitFor(() => expect(second.value).toBe(true))
  await remove(second.row)
  expect(overlay.content?.text).toBe('product.cannot_be_deleted!')
  expect(list.rows).toEqual([second.row.data])
})

test('a contact who has left is taken out of use, and back', async () => {
  const { page } = await open(customer, 5)
  const contacts = page.blocks.find(({ name }) => name === 'contact')
  const [contact] = contacts?.table.rows.values() ?? []
  if (!contacts || !contact) throw new Error('no contact')
  const { run } = editRows(page, contacts, ContactRows)
  await run(contact, 'customer.disable')
  expect(contactTags(contact.data)).toHaveLength(1)
  expect(page.isModified).toBe(true)
  await run(contact, 'customer.cancel_deactivation')
  expect(contactTags(contact.data)).toEqual([])
})
