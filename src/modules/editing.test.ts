/*
 * Tries out editing in the modules for customers, products, quotations, contracts, purchases,
 * production, inspections and tasks, with real edit pages on the sample server. A test opens a
 * page, enters or chooses values as a user would, and compares the fields that follow from them,
 * the body of the last save or what the server tells afterwards. Dialogs are replaced by mocks and
 * navigation is stopped, so a test gives the user's answers itself. Session, dictionaries, module
 * models and mocks are shared by the tests, which is why several put back what they have changed.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { isJsonMap, listMaps, textOf } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { CommentRows } from '@/bills/block-types/comments/comment-rows'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import { Bill } from '@/bills/model/bill'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BillModule } from '@/bills/model/module'
import { getOrCreateModuleModel } from '@/bills/model/module-model'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { makeRoot } from '@/dict/product-types/product-type'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { preferences } from '@/platform/preferences'
import { showBottomSheetPanel, showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { task as sampleTask } from '../../sample-server/data/modules/task.ts'
import { partOf } from '../../tests/unit/bill-parts.ts'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import customer from './customer'
import { contactTags } from './customer/contact-rows'
import inspection from './inspection'
import product from './product'
import { fileNewProduct } from './product/product-head'
import { ProductListPage } from './product/product-list-page'
import production from './production'
import purchase from './purchase'
import quotation from './quotation'
import sale from './sale'
import task from './task'

// Unless a test says otherwise, the user answers a question with 'no', and the sheets for text and
// for choices give nothing.
vi.mock('@/ui/dialogs', () => ({
  showConfirmDialog: vi.fn(async () => 'no'),
  showTextInputSheet: vi.fn(),
  showBottomSheetPanel: vi.fn(),
}))
/**
 * The spy keeps the route and its arguments, so that a test can open the page that would have been
 * shown.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)

const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'demo'))

/**
 * The id -1 opens a new record. A failure to load is checked here, so that it does not show up
 * later as a missing field or part. The returned leave tells whether the page wanted to close,
 * which the tests take as the sign of a finished save.
 */
async function open(module: BillModule, id = -1, options?: BillEditRouteArgs['options']) {
  const leave = vi.fn()
  const page = new BillEditPage(module, new BillEditRouteArgs(id, undefined, options), leave)
  await page.start()
  expect(page.loadError).toBe('')
  return { page, leave }
}

const fieldOf = (row: RecordRowModel, name: string) => {
  const field = row.findFormField(name)
  if (!field) throw new Error(`no field ${name}`)
  return field
}

/**
 * An empty key takes the first item, for tests where any choice will do. A dictionary with
 * usesSystemNumbers is asked for a page of its items, others have them in items once they are
 * loaded. A key that is not found throws, as otherwise the field would quietly keep its old value.
 */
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

const lastSave = (module: string) => {
  // findLast skips earlier saves of the same module; without a request, or with a body that is no
  // map, the result is undefined and a comparison with it fails.
  const body = server.requests.findLast(({ path }) => path === `${module}/save`)?.body
  return isJsonMap(body) ? body.data : undefined
}

/** What the list of a part does with one of its rows. */
function editRows(page: BillEditPage, block: BillBlock) {
  // The effects of DetailRows need a scope, as no component surrounds them here. run returns
  // undefined for a scope that is no longer active, hence the check.
  const rows = effectScope().run(() => new DetailRows(page.edited, block))
  if (!rows) throw new Error('no rows')
  const { list } = rows
  const run = async ({ data }: RecordRowModel, title: string) => {
    // The list is restarted before each action, so that it knows rows added or removed since. An
    // action whose title is not offered is passed over without an error; what shows it is the
    // test's own comparison afterwards.
    await list.restart()
    await list.options
      .rowActions?.(data)
      .find((action) => action.title === title)
      ?.action?.()
  }
  return { list, run, remove: (row: RecordRowModel) => run(row, 'common.delete') }
}

test('a customer is compared with those that the company knows, and saved if the user insists', async () => {
  const { page, leave } = await open(customer)
  const { head } = page
  expect(fieldOf(head, 'opcode').value).toBe('demo')
  await choose(head, 'country', 'CHINA')
  const known = await currentSession().loadData('customer/get', { data: { bill_id: 5 } })
  // The new customer gets the very name of stored customer 5, so the save has to ask, and the
  // question has to name C00005. With 'no' the page stays open; with 'yes' the same save goes
  // through.
  fieldOf(head, 'custname').enterText(textOf(known?.custname))

  await page.save()
  expect(showConfirmDialog).toHaveBeenLastCalledWith(expect.stringContaining('C00005'))
  expect(leave).not.toHaveBeenCalled()

  // This stays the answer for later saves as well, until the mock is given another one.
  vi.mocked(showConfirmDialog).mockResolvedValue('yes')
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  expect(leave).toHaveBeenCalledOnce()
})

test('a copied contact is somebody else, whom the server compares with the first one', async () => {
  const { page } = await open(customer, 5)
  const contacts = partOf(page, 'contact')
  const [contact] = contacts.table.rows.values()
  if (contact) await page.edited.copyRow(contacts, contact)
  const ids = contacts.recordsOf().map(({ linkid }) => linkid)
  // The first contact keeps the number the server gave it, whereas the copy has none. With the
  // same linkid both would pass for one person.
  expect([ids[0], ids.at(-1)]).toEqual([expect.any(Number), undefined])
})

test.each([
  [product, 7, 'spec', 'supply', 'supplyername', 'supplyerid'],
  [production, -1, '', '', 'factoryname', 'factoryid'],
])('%# a supplier is chosen by his name', async (module, id, above, below, name, key) => {
  const { page } = await open(module, id, { kind: 'other' })
  const owners = above ? partOf(page, above) : undefined
  const [owner] = owners?.table.rows.values() ?? []
  const part = owners?.childBlocks.find((block) => block.name === below)
  // For a product the supplier belongs to a row of supply below the first specification. The
  // production order gives no part above, so the row falls back to the head, and there is nothing
  // to prepare.
  const row = part?.addRecord({}, owner) ?? page.head
  if (part) await page.edited.prepareRow(part, row)
  expect(fieldOf(row, name).parentFilter.required).toBe(false)
  await choose(row, name, '')
  expect(Number(fieldOf(row, key).value)).toBeGreaterThan(0)
  // The text must hold something other than digits, because a bare key in the place of the name
  // would consist of them.
  expect(fieldOf(row, name).text).toMatch(/[^\d]/)
})

test('what a page chooses from is there from the beginning', async () => {
  // So far nobody has asked for it.
  await startSignedInSession(await login('demo123', 'demo'))
  const { page } = await open(production, -1, { kind: 'other' })
  // The dictionary is read right after opening, without waiting, so it must have been loaded as
  // part of the start of the page.
  expect(fieldOf(page.head, 'factoryname').dictionary?.dict_name).toBe('DictCustFast')
})

test('a customer at home has a province, any other a port', async () => {
  const { head } = (await open(customer)).page
  for (const [country, dictionary] of [
    ['China', 'DictProvince'],
    ['DE', 'DictHaven'],
  ]) {
    // 'China' has to count as home just like 'CHINA', in spite of the different case.
    fieldOf(head, 'country').setFormFieldValue(country)
    expect(fieldOf(head, 'province').dictionary?.dict_name).toBe(dictionary)
  }
  // Most companies let new customers begin at home.
  const { definition } = fieldOf(head, 'country')
  // The definition outlasts this page, so the next one opened begins with the new default. It is
  // emptied again before the last comparison, so that a failure there does not hand the default on
  // to other tests.
  definition.default_value = 'CHINA'
  const other = (await open(customer)).page.head
  definition.default_value = ''
  expect(fieldOf(other, 'province').dictionary?.dict_name).toBe('DictProvince')
})

test('a quotation takes up its customer and the rate of its currency', async () => {
  const { page, leave } = await open(quotation)
  const { head } = page
  expect(fieldOf(head, 'quoteddate').value).toMatch(/^\d{4}-\d\d-\d\d/)
  await choose(head, 'custname', '')
  // Telephone number and rate arrive some time after the choice, so the test waits until they are
  // there. Saving earlier could send the quotation without them.
  await vi.waitFor(() => expect(fieldOf(head, 'telno').value).toBeTruthy())
  await choose(head, 'moneykindid', '2')
  await vi.waitFor(() => expect(Number(fieldOf(head, 'exchangerate').value)).toBeGreaterThan(1))
  await page.save()
  expect(overlay.snackBar).toBe('')
  expect(leave).toHaveBeenCalledOnce()
})

test('the number of a purchase can name the contract that it is for', async () => {
  const { page } = await open(purchase)
  partOf(page, 'product').addRecord({ contractno: 'SC7' })
  const { autoNumber } = fieldOf(page.head, 'stockno')
  expect(autoNumber?.variables()).toEqual({ OrderNo: 'SC7', TaskNo: '' })
})

test('one specification of a product stays its default', async () => {
  const { page } = await open(product)
  const spec = partOf(page, 'spec')
  fieldOf(page.head, 'goodscode').enterText('N1')
  fieldOf(page.head, 'goodscname').enterText('铸铁锅')
  await choose(page.head, 'goodsunit', '')
  // A product without a specification is refused, and the page turns to the part that lacks one.
  // Block n is shown by tab n + 1, hence the subtraction below.
  await page.save()
  expect(overlay.snackBar).toBe('product.cannot_be_empty!')
  expect(page.blocks[page.tab - 1]).toBe(spec)
  const addSpecification = async () => {
    const row = spec.table.putRowFromMap({}, { isNew: true })
    if (!row) throw new Error('no row')
    await page.edited.prepareRow(spec, row)
    return row
  }
  // The user thinks better of the very first.
  spec.removeRecords((await addSpecification()).recordId)
  const [first, second] = [await addSpecification(), await addSpecification()]
  expect([first.data.isdefault, second.data.isdefault]).toEqual(['1', '0'])

  const { list, remove, run } = editRows(page, spec)
  // The row copied is the default, but its copy must be '0', or the product would have two.
  await run(first, 'common.copy')
  const copy = [...spec.table.rows.values()].at(-1)
  expect(copy?.data.isdefault).toBe('0')
  if (copy) await remove(copy)
  // With the default gone, the remaining specification has to take its place, which may take a
  // moment. It is then the last one, so the attempt to delete it has to end in a message and leave
  // the row in the list.
  await remove(first)
  await vi.waitFor(() => expect(second.data.isdefault).toBe('1'))
  await remove(second)
  expect(overlay.content?.text).toBe('product.cannot_be_deleted!')
  expect(list.rows).toEqual([second.data])
})

test('another default specification is saved in the place of the former one', async () => {
  const { page } = await open(product, 8)
  const spec = partOf(page, 'spec')
  const rows = [...spec.table.rows.values()]
  // As servers tell it that keep it as a text.
  for (const row of rows) fieldOf(row, 'isdefault').redefine({ fieldType: 'ftString' })
  // Exactly one row is the default at the outset, whatever the sample data say.
  for (const row of rows) fieldOf(row, 'isdefault').setFieldValue(row === rows[0] ? '1' : '0')
  const last = rows.at(-1)
  if (!last || last === rows[0]) throw new Error('only one specification')
  await page.edited.prepareRow(spec, last)
  fieldOf(last, 'isdefault').enterValue(true)
  await page.save()
  // toMatchObject compares the length of arrays too, so exactly two rows may be sent: the former
  // default with '0' and the new one with '1'. Without the first, the stored product would keep
  // two defaults.
  expect(lastSave('product')).toMatchObject({
    spec: { data: [{ fields: { isdefault: '0' } }, { fields: { isdefault: '1' } }] },
  })
})

test('a new product begins in the folder in front, with the fields of that one', async () => {
  const folder = { ...makeRoot('tkCompany', ''), productTypeId: 2, schemeId: 2 }
  const fill = ({ head }: Bill) => head && fileNewProduct(head, folder)
  const { page } = await open(product, -1, { fill })
  const { head } = page
  const added = head.fields.filter(({ definition }) => definition.is_custom)
  expect(head.data.typeid).toBe('2')
  expect(added.map(({ field_name, is_visible }) => [field_name, is_visible])).toEqual([
    ['certificate', true],
    ['fabric', true],
  ])
  // What the folder fills in is no work of the user, so leaving the page at once must not count as
  // giving up changes.
  expect(page.isModified).toBe(false)
})

test.each([
  ['of the company', { typeKind: 1, level: 1, productTypeId: 2 }, '2'],
  ['of the user', { typeKind: 2, level: 1, productTypeId: 31 }, '31'],
  ['that a colleague shares', { typeKind: 3, level: 1, productTypeId: 41 }, '41'],
  ['that the user chooses, beside the recent ones', { typeKind: 0, level: 0 }, '32'],
  ['for shopping, which takes none', { typeKind: 5, level: 0 }, undefined],
])('a list of products adds new ones to a folder %s', async (_whose, folder, typeid) => {
  const key = currentSession().preferenceKey(product.module_id, 'box_select')
  await preferences.set(key, JSON.stringify(folder))
  const list = new ProductListPage(product)
  await list.start()
  expect(list.canAdd).toBe(!!typeid)
  if (!typeid) return
  // The panel would answer with folder 32, which is what the fourth case expects; 2, 31 and 41
  // must come from the list itself. An answer given once may remain unused in those cases, so the
  // mock is reset after the page is asked for, or it would reach the next case.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce({
    ...makeRoot('tkOwner', ''),
    productTypeId: 32,
  })
  // Calls of earlier cases are forgotten first; otherwise the wait below would end at once and the
  // arguments could be those of another folder.
  openPage.mockClear()
  list.buildListAddMenu()[0]?.action?.()
  await vi.waitFor(() => expect(openPage).toHaveBeenCalled())
  vi.mocked(showBottomSheetPanel).mockReset()
  const [route, args] = openPage.mock.lastCall ?? []
  if (!(args instanceof BillEditRouteArgs)) throw new Error(`${route} adds nothing`)
  const { head } = (await open(product, args.billId, args.options)).page
  expect(textOf(head.data.typeid)).toBe(typeid)
})

test('what is known of a new record from elsewhere has its consequences', async () => {
  const { page } = await open(product, -1, {
    fill({ head, blocks }) {
      const measures = { outerlength: 60, outerwidth: 40, outerheight: 35 }
      for (const [name, value] of Object.entries(measures)) {
        head?.findFormField(name)?.setFormFieldValue(value)
      }
      blocks.find(({ name }) => name === 'spec')?.addRecord()
    },
  })
  // The three measures are set one after another, and 60*40*35 is what follows from them. In the
  // same way the specification, added without any values, becomes the default because it is the
  // first.
  expect(page.head.data.outersize).toBe('60*40*35')
  expect(partOf(page, 'spec').recordsOf()).toMatchObject([{ isdefault: '1' }])
})

test.each([
  [{ opcode: 'xuhan', opname: null }, ['xuhan', undefined]],
  [{ opcode: null, opname: null }, [undefined, undefined]],
])(
  'whoever changes a record does not pass for the one who looks after it: %j',
  async (own, told) => {
    const record = await currentSession().loadData('sale/get', { data: { bill_id: 2980 } })
    // The contract is told with the given opcode and opname in place of its own. The signed-in
    // user is demo, and neither his code nor his name may fill the gaps: 'xuhan' stays without a
    // name, and an empty pair stays empty.
    server.disturb('sale/get', {
      body: JSON.stringify({ err_code: 0, result: { ...record, ...own } }),
    })
    const { page } = await open(sale, 2980)
    server.disturb('sale/get')
    expect(['opcode', 'opname'].map((name) => page.head.data[name])).toEqual(told)
  },
)

test('a stored task keeps its empty status: it need not be a draft', async () => {
  const own = server.store.recordsOf(sampleTask).all.findLast(({ opcode }) => opcode === 'demo')
  // The task has an approvestatus of '2' but no execstatus. A default for new bills filled in here
  // would contradict what is stored, so the field has to stay undefined.
  const result = { ...own, approvestatus: '2', execstatus: null }
  server.disturb('task/get', { body: JSON.stringify({ err_code: 0, result }) })
  const { page } = await open(task, Number(own?.id))
  server.disturb('task/get')
  expect(page.head.data).toMatchObject({ approvestatus: '2', execstatus: undefined })
})

test('a stored task that does not say what its goods are is for products', async () => {
  const own = server.store.recordsOf(sampleTask).all.findLast(({ opcode }) => opcode === 'demo')
  const result = { ...own, producttype: null }
  server.disturb('task/get', { body: JSON.stringify({ err_code: 0, result }) })
  const { page } = await open(task, Number(own?.id))
  server.disturb('task/get')
  // The missing type reads as 0, yet filling it in must not make the page count as modified.
  expect([page.head.data.producttype, page.isModified]).toEqual([0, false])
})

test("the customer's number of a contract goes to the goods that have none of their own", async () => {
  const { page } = await open(sale, 2980)
  const goods = [...partOf(page, 'product').table.rows.values()].slice(0, 2)
  const numbers = goods.map((row) => fieldOf(row, 'procustcontractno'))
  for (const [index, number] of numbers.entries()) number.setFieldValue(index ? 'P' : '')
  const contract = fieldOf(page.head, 'custcontractno')
  // The three texts imitate typing letter by letter. The first goods follow each step from nothing
  // to 'PO-7'. The second have a 'P' of their own, which for a moment equals the number of the
  // contract; they must not be taken for followers and stay 'P'.
  for (const text of ['P', 'PO', 'PO-7']) contract.enterText(text)
  expect(numbers.map(({ value }) => value)).toEqual(['PO-7', 'P'])
  // A number typed into the goods ends the following: the later 'PO-8' must not replace 'mine'.
  numbers[0]?.enterText('mine')
  contract.enterText('PO-8')
  expect(numbers.map(({ value }) => value)).toEqual(['mine', 'P'])
})

test('a contract that is copied for another customer leaves the number of the former one', async () => {
  const { page } = await open(sale, 2980, { copy: true })
  const [customerId, number] = ['custid', 'custcontractno'].map((name) => fieldOf(page.head, name))
  const former = textOf(customerId?.value)
  const before = number?.value
  // An empty customer does not cost the number, and coming back to the former one restores it;
  // only customer '5' leaves it undefined. The way there and back is gone twice, so the number
  // must still be known the second time.
  const choices = [former, '', former, '5', former, '5']
  const shown = choices.map((id) => {
    customerId?.setFormFieldValue(id)
    return number?.value
  })
  expect(textOf(before)).not.toBe('')
  expect(shown).toEqual([before, before, before, undefined, before, undefined])
  const goods = partOf(page, 'product').recordsOf()
  expect(new Set(goods.map((row) => textOf(row.procustcontractno)))).toEqual(new Set(['']))
  // A number typed by hand belongs to the copy, so a further change of customer, here to '6', has
  // to leave it alone.
  number?.enterText('PO-9')
  customerId?.setFormFieldValue('6')
  expect(number?.value).toBe('PO-9')
})

test("goods follow the customer's number of their contract when it is corrected", async () => {
  const { page: stored } = await open(sale, 2980)
  const { page: fresh } = await open(sale)
  fieldOf(fresh.head, 'custcontractno').enterText('PO-1')
  const part = partOf(fresh, 'product')
  const goods = part.addRecord()
  if (goods) await fresh.edited.prepareRow(part, goods)
  for (const page of [stored, fresh]) {
    const contract = fieldOf(page.head, 'custcontractno')
    const numbersOfGoods = () =>
      partOf(page, 'product')
        .recordsOf()
        .map(({ procustcontractno }) => procustcontractno)
    // A set with a single member shows that the goods agree with each other and with the head. For
    // the new contract this tests that goods take the number when they are added, before the
    // correction tests that they follow it.
    expect(new Set(numbersOfGoods())).toEqual(new Set([contract.value]))
    contract.enterText('PO-2')
    expect(new Set(numbersOfGoods())).toEqual(new Set(['PO-2']))
  }
})

test.each(['1', '0'])('goods follow their task, shown or not: %s', async (edit_visible) => {
  const { structure } = await getOrCreateModuleModel(task)
  const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  // The form is changed in the structure of the model before the page opens, since the bill is
  // built from it. With '0' the goods are hidden, and therefore they are looked up in the bill and
  // not on the page.
  Object.assign(forms.find(({ name }) => name === 'product') ?? {}, { edit_visible })
  server.disturb('formula/get', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const own = server.store.recordsOf(sampleTask).all.findLast(({ opcode }) => opcode === 'demo')
  const { page } = await open(task, Number(own?.id))
  server.disturb('formula/get')
  const stored = textOf(fieldOf(page.head, 'tasktype').value)
  const [goods] = partOf(page.bill, 'product').table.rows.values()
  if (!goods) throw new Error('no goods')
  const told = () => ['oldtasktype', 'tasktype'].map((name) => textOf(goods.data[name]))
  expect([told(), page.isModified]).toEqual([[stored, stored], false])
  // The two types in turn make sure that at least one of them differs from the stored one.
  // oldtasktype stays at what was stored, while tasktype goes along each time.
  for (const type of ['1', '2']) {
    fieldOf(page.head, 'tasktype').setFormFieldValue(type)
    expect([told(), page.isModified]).toEqual([[stored, type], true])
  }
})

test('goods of a task keep the type that was chosen for them', async () => {
  const own = server.store.recordsOf(sampleTask).all.findLast(({ opcode }) => opcode === 'demo')
  const openGoods = async () => {
    const { page } = await open(task, Number(own?.id))
    const [goods] = partOf(page.bill, 'product').table.rows.values()
    if (!goods) throw new Error('no goods')
    const told = () => ['oldtasktype', 'tasktype'].map((name) => textOf(goods.data[name]))
    return { page, goods, told }
  }
  const { page, goods, told } = await openGoods()
  const [former] = told()
  // The chosen type has to differ from the former one, or the test could not tell a kept choice
  // from an untouched field.
  const chosen = former === '2' ? '3' : '2'
  fieldOf(goods, 'tasktype').enterValue(chosen)
  expect(told()).toEqual([former, chosen])
  await page.save()
  const again = await openGoods()
  // After the save the chosen type is the stored one, so old and new agree when the task is opened
  // again.
  expect(again.told()).toEqual([chosen, chosen])

  // Without one they have that of their task.
  const tasks = server.store.recordsOf(sampleTask)
  const stored = tasks.find(Number(own?.id)) ?? {}
  // A type of 0 counts as none, so both fields then show that of the task.
  const rows = tasks.rowsOf('product', stored).map((row) => ({ ...row, tasktype: 0 }))
  tasks.putRows('product', stored, rows)
  expect((await openGoods()).told()).toEqual([textOf(stored.tasktype), textOf(stored.tasktype)])
})

test.each(['field', 'value'])('goods of a task without a %s keep theirs', async (lack) => {
  const own = server.store.recordsOf(sampleTask).all.findLast(({ opcode }) => opcode === 'demo')
  const { page } = await open(task, Number(own?.id))
  const { head, bill } = page
  const definitions = head.fields.map(({ definition }) => definition)
  // With 'field' the head loses the definition of tasktype; with 'value' it keeps the definition,
  // but the data hold null. In both cases there is nothing to follow, so the '2' of the goods must
  // survive the call of follow below.
  head.rebuildFormFields({
    definitions: definitions.filter(({ dataKey }) => lack === 'value' || dataKey !== 'tasktype'),
    data: { ...head.data, tasktype: null },
  })
  const part = partOf(bill, 'product')
  const [goods] = part.table.rows.values()
  goods?.findFormField('tasktype')?.setFieldValue('2')
  if (goods) part.kind.rows?.follow?.(goods, { bill, block: part })
  expect(textOf(goods?.data.tasktype)).toBe('2')
})

test.each([
  ['a customer', customer, 'opcode', 'opname', '徐涵'],
  ['an inspection', inspection, 'opcode', 'opname', '徐涵'],
  ['a purchase', purchase, 'trackopname', 'trackopcode', 'xuhan'],
  ['a production order', production, 'trackopname', 'trackopcode', 'xuhan'],
])('who is chosen for %s stands there with his name and his code', async (_, ...given) => {
  const [module, chosen, other, value] = given
  const { page } = await open(module)
  // The choice is made by key, and the other field has to be filled along with it: for customer
  // and inspection the code is chosen and the name follows, for the two orders it is the other way
  // round.
  await choose(page.head, chosen, 'xuhan')
  expect(page.head.data[other]).toBe(value)
})

test('a new inspection leaves its number to the server, also once the rules for numbers are known', async () => {
  // The second round opens the page when the first has already asked for the rules, so the number
  // has to be read-only whether they are loaded just then or known before.
  for (let time = 0; time < 2; time++) {
    const { page } = await open(inspection)
    expect(fieldOf(page.head, 'inspectno').is_readonly).toBe(true)
  }
})

test('the code of a person whom only the server knows comes with the choice', async () => {
  const { page } = await open(production, -1, { kind: 'other' })
  // This dictionary is not held by the app but asked of the server, so the code can come from
  // nothing but the chosen item. It has to consist of digits.
  fieldOf(page.head, 'custopname').redefine({ dict_name: 'DictCustLinkerFast' })
  await choose(page.head, 'custopname', '')
  expect(page.head.data.custopcode).toMatch(/^\d+$/)
})

test('who is chosen keeps his code, also if a colleague is called by it', async () => {
  const { page } = await open(purchase)
  const users = await dictionaryCache().loadDictionary('DictUser')
  // The added colleague has 'xuhan' as his name, while the chosen one has it as his key. A search
  // by name after the choice would find 'namesake', so the key of the chosen item has to be used.
  users?.addItem({ key: 'namesake', value: 'xuhan', filter: '' })
  await choose(page.head, 'trackopname', 'xuhan')
  expect(page.head.data.trackopcode).toBe('xuhan')
})

test('who comes by name alone gets his code', async () => {
  const { page } = await open(purchase)
  // setFormFieldValue gives the name without an item of the dictionary, so the code has to be
  // looked up by that name.
  fieldOf(page.head, 'trackopname').setFormFieldValue('徐涵')
  expect(page.head.data.trackopcode).toBe('xuhan')
})

test('a new customer is looked after by whoever makes him, by code and by name', async () => {
  const { userName: opcode, personal_name: opname } = currentSession()
  expect((await open(customer)).page.head.data).toMatchObject({ opcode, opname })
})

test('the colleagues of a contact show by their names', async () => {
  // The names have to be loaded beforehand, because rewrite answers at once. It treats each code
  // between the semicolons by itself, and 'Ann', which is no known code, stays as it is.
  await dictionaryCache().loadDictionary('DictUser')
  const contacts = partOf((await open(customer, 5)).page.bill, 'contact')
  expect(contacts.rewrite('xuhan;Ann', 'opnames', {})).toBe('徐涵;Ann')
})

test('a contact who has left is taken out of use, and back', async () => {
  const { page } = await open(customer, 5)
  const contacts = partOf(page, 'contact')
  const [contact] = contacts.table.rows.values()
  if (!contact) throw new Error('no contact')
  const { run } = editRows(page, contacts)
  await run(contact, 'customer.disable')
  expect(contactTags(contact.data)).toHaveLength(1)
  expect(page.isModified).toBe(true)
  await run(contact, 'customer.cancel_deactivation')
  expect(contactTags(contact.data)).toEqual([])
  fieldOf(contact, 'linkemail').enterText('a@x.de;b@x.de')
  await page.save()
  // Of the contact, isbreak is sent as '0' although it ends where a user would expect it to begin,
  // and the log has to tell of the changed address. The mode 2 goes with the id of a stored row,
  // and the untouched contact records are sent as an empty list.
  expect(lastSave('customer')).toMatchObject({
    contact: {
      data: [
        {
          edit_mode: 2,
          id: contact.recordId,
          fields: { isbreak: '0', linkemail: 'a@x.de;b@x.de', contacttime: expect.any(String) },
          log_info: expect.stringMatching(/^APP编辑\S* .*linkemail:.*>a@x.de;b@x.de /),
        },
      ],
    },
    contact_info: { data: [] },
  })
})

test('contacts are sent without comments, also where the company has a table below them', async () => {
  const { structure } = await getOrCreateModuleModel(customer)
  const forms = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  const entry = forms.find(({ name }) => name === 'contact') ?? {}
  const { sub } = entry
  // The table is put into the shared structure just while the bill is built and taken out right
  // after it, so other tests see the form as before.
  entry.sub = { customize_table: [{ id: 77, customize_table: 'Hobbies' }] }
  const bill = new Bill(await getOrCreateModuleModel(customer), 5)
  entry.sub = sub
  const contacts = partOf(bill, 'contact')
  contacts.addRecord({ linkname: 'Ann' })
  expect(contacts.childBlocks).toHaveLength(1)
  const sent = contacts.kind.buildPayload?.(contacts)
  const [contact] = isJsonMap(sent?.contact) ? listMaps(sent.contact.data) : []
  expect(contact).toMatchObject({ edit_mode: 1 })
  // The table gives the contacts a child block, as comments give one to contact records. The
  // payload must not take it for comments.
  expect(contact).not.toHaveProperty('comment')
})

test('what customers call a specification is saved with its row', async () => {
  const { page } = await open(product, 7)
  const [specification] = partOf(page, 'spec').table.rows.values()
  const names = partOf(page, 'spec').childBlocks.find(({ name }) => name === 'cust_spec')
  // These names are not loaded with the product; they are asked for by the specification that they
  // belong to.
  await names?.load(specification?.data)
  const [row] = names?.table.rows.values() ?? []
  if (!names || !row) throw new Error('no name')
  await page.edited.prepareRow(names, row)
  await choose(row, 'custname', '5')
  const { custno, custname, shortname } =
    (await currentSession().loadData('customer/get', { data: { bill_id: 5 } })) ?? {}
  expect(row.data).toMatchObject({ custid: 5, custno, custname, shortname })
  fieldOf(row, 'custgoodsno').enterText('IG-1')
  await page.save()
  // The specification itself has not changed and goes along with mode -1, since the changed name
  // can only be sent inside it. The list read afterwards shows that the server has stored it.
  expect(lastSave('product')).toMatchObject({
    spec: { data: [{ edit_mode: -1, cust_spec: { data: [{ fields: { custgoodsno: 'IG-1' } }] } }] },
  })
  const data = { product_id: 7 }
  const [stored] = await currentSession().loadDataList('product/spec-cust', { data })
  expect(stored).toMatchObject({ custgoodsno: 'IG-1' })
})

test('a new contact record begins with who talks to whom, and when', async () => {
  const { page } = await open(customer, 5)
  const records = partOf(page, 'contact_info')
  const row = records.addRecord()
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(records, row)
  const [contact] = partOf(page, 'contact').recordsOf()
  // The first contact is proposed as the partner, the user as the one who talked, and the time has
  // to be filled in with date and hour.
  expect(row.data).toMatchObject({
    linker: contact?.linkname,
    opname: currentSession().personal_name,
    contacttime: expect.stringMatching(/^\d{4}-\d\d-\d\d /),
  })
})

test('a copied contact record is one of the user, and not done yet', async () => {
  const { page, leave } = await open(customer, 6)
  const records = partOf(page, 'contact_info')
  const [source] = records.table.rows.values()
  if (!source) throw new Error('no contact record')
  // The source gets a strange name, an old time and a finished mark, so that each value wrongly
  // copied would show. Just the content may come over.
  const original = { opname: 'Ann', contacttime: '2020-01-02 03:04:05', isfinished: '1' }
  Object.assign(source.data, original)
  await page.edited.copyRow(records, source)
  const copy = records.recordsOf().at(-1)
  expect(copy?.content).toBe(source.data.content)
  expect(copy?.opname).toBe(currentSession().personal_name)
  expect(copy?.contacttime).not.toBe(original.contacttime)
  expect(copy?.isfinished).toBeUndefined()
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
})

test('colleagues comment on a contact record, also where nothing else of it changes', async () => {
  const { page } = await open(customer, 6)
  const records = partOf(page, 'contact_info')
  const [record] = records.table.rows.values()
  const [comments] = records.childBlocks
  if (!record || !comments) throw new Error('no contact record')
  const scope = effectScope()
  const rows = scope.run(() => new CommentRows(page.edited, comments, record))
  if (!rows) throw new Error('no rows')
  await rows.list.restart()
  const before = rows.list.rows.length
  vi.mocked(showTextInputSheet).mockResolvedValueOnce('Call again in May')
  // The last of the additions asks for the text, which the mocked sheet has ready. The new row
  // appears later, so the test waits until the list is one longer than before.
  rows.additions.at(-1)?.action?.()
  await vi.waitFor(() => expect(rows.list.rows).toHaveLength(before + 1))
  await page.save()
  expect(overlay.content?.text).toBe('common.save_success')
  // Nobody disposes of the effects of the list by itself, so the test ends them.
  scope.stop()

  const data = { bill_id: record.recordId, module_id: 100 }
  const stored = await currentSession().loadDataList('customer/get-contact-info-comment', { data })
  expect(stored).toContainEqual(
    expect.objectContaining({ comments: 'Call again in May', custcontactid: record.recordId }),
  )
})

test('two who change a customer at once keep what each has changed', async () => {
  // Both pages are loaded before either saves, so mine knows nothing of the address and the
  // summary that theirs stores. Both change the same contact, but different fields of it: if mine
  // sent its whole record, it would put back the old values.
  const [{ page: mine }, { page: theirs }] = [await open(customer, 9), await open(customer, 9)]
  const contactOf = (page: BillEditPage) => {
    const [contact] = partOf(page, 'contact').table.rows.values()
    if (!contact) throw new Error('no contact')
    return contact
  }
  fieldOf(contactOf(theirs), 'linkemail').enterText('new@x.de')
  fieldOf(theirs.head, 'summary').enterText('theirs')
  await theirs.save()

  fieldOf(contactOf(mine), 'linkname').enterText('Ann')
  fieldOf(mine.head, 'grouptype').setFormFieldValue('2')
  const properties = partOf(mine, 'preset').openCard()
  if (!properties) throw new Error('no properties')
  fieldOf(properties, 'warehouses').enterText('4')
  await mine.save()
  const { page } = await open(customer, 9)
  expect(contactOf(page).data).toMatchObject({ linkname: 'Ann', linkemail: 'new@x.de' })
  expect(page.head.data).toMatchObject({ summary: 'theirs', grouptype: '2' })
  expect(partOf(page, 'preset').openCard()?.data).toMatchObject({ warehouses: 4 })
})

test('a new customer is stored once with his contact record, also when the answer got lost', async () => {
  // Not every company's form for them tells one from another.
  for (const form of server.store.forms) {
    const { fields } = form
    const isForRecords = fields.some(({ name }) => name === 'remindtime')
    if (isForRecords) form.fields = fields.filter(({ name }) => name !== 'recguid')
  }
  // The new session starts after the forms have changed, so that the page is built from forms
  // without recguid.
  await startSignedInSession(await login('demo123', 'demo'))
  const { page, leave } = await open(customer)
  fieldOf(page.head, 'custname').enterText('Lost & Found Ltd')
  await choose(page.head, 'country', 'CHINA')
  const row = partOf(page, 'contact_info').addRecord()
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(partOf(page, 'contact_info'), row)
  fieldOf(row, 'content').enterText('Prices for spring')
  fieldOf(row, 'remindtime').enterText('2099-01-01 10:00:00')
  const [comments] = partOf(page, 'contact_info').childBlocks
  comments?.addRecord({ comments: 'By sea' }, row)
  const corrected = comments?.addRecord({ comments: 'By rial' }, row)
  const withdrawn = comments?.addRecord({ comments: 'By lorry' }, row)
  // The first save reaches the server, but the page learns nothing of it and stays as it was. One
  // comment is then added, one corrected and one withdrawn, so the second save cannot simply
  // repeat the first: it has to bring the stored customer up to date.
  server.disturb('customer/save', { loseAnswer: true })
  await page.save()
  server.disturb('customer/save')
  comments?.addRecord({ comments: 'Or by air' }, row)
  corrected?.findFormField('comments')?.setFormFieldValue('By rail')
  if (withdrawn) comments?.removeRecords(withdrawn.recordId)
  // Questions counted during earlier saves are forgotten, since the check below is about the
  // second save.
  vi.mocked(showConfirmDialog).mockClear()
  await page.save()
  // He is no duplicate of himself.
  expect(showConfirmDialog).not.toHaveBeenCalled()
  expect(leave).toHaveBeenCalledOnce()
  const stored = await open(customer, page.bill.id)
  const contacts = partOf(stored.page, 'contact_info')
  expect(contacts.table.rows.size).toBe(1)
  // The comments of a record are loaded for the record they belong to. Three have to be there: the
  // untouched one once, the corrected one in its new wording and the late one, while 'By lorry' is
  // gone.
  await contacts.childBlocks[0]?.load(contacts.recordsOf()[0])
  const said = contacts.childBlocks[0]?.recordsOf().map((one) => one.comments)
  expect(said).toEqual(['By sea', 'By rail', 'Or by air'])
})
