/*
 * Plays the user of an edit page: opens it, types into its fields, saves, and compares what the
 * sample server then stores with what was typed. `open` starts a page with mocked listeners, so
 * that calls of `leave` and `onRecordSaved` tell whether a save went through. Questions of the
 * page are answered from the shared queue `answers`, in their order. Faults are set for a path
 * with `server.disturb`, and lifted by calling it again without one. The server and its records
 * are set up once and outlive a single test, so counts are taken before and compared afterwards.
 */
import { effectScope, nextTick } from 'vue'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { formatDateText } from '@/core/dates'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import customer from '@/modules/customer'
import product from '@/modules/product'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { BillFile } from '../model/bill-file'
import { quotation } from '../../../sample-server/data/modules/quotation.ts'
import { longContractId, sale as contracts } from '../../../sample-server/data/modules/sale.ts'
import { partOf } from '../../../tests/unit/bill-parts.ts'
import {
  addGoods,
  choose,
  fieldOf,
  fillContract,
  firstOf,
  goodsOf,
  storedGoods,
  type,
} from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { uploadFiles } from '../attachments/uploads'
import { Bill } from '../model/bill'
import type { ModuleDefinition } from '../definition'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'
import { BillEditPage } from './bill-edit-page'
import { findMistake } from './checks'
import { RowEditRouteArgs } from './row-edit-args'
import { RowEditPage } from './row-edit-page'
import { numberField } from '../rules/prepare-record'
import { DetailRows } from '../block-types/rows/detail-rows'
import { DeclarationSummary } from '../block-types/summary/declaration-summary'
import { buildSaveBody } from './save/save-body'

/** What the user says to the questions that come up, one after the other. */
const answers: string[] = []
/**
 * `vi.mock` is moved above the imports, so its factory can only use what is hoisted as well.
 */
const questions = vi.hoisted(() => vi.fn())
// No dialog appears: whatever would be shown goes to `questions`, whose calls tell what was asked.
vi.mock('@/ui/dialogs/panels', () => ({ panels: { show: questions } }))

const server = await connectSampleServer()
/**
 * Pages are not really opened; the tests read from the calls which one would have come.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
const opened: BillEditPage[] = []

await startSignedInSession(await login('demo123', 'demo'))
// The reset also takes away the implementation, so it is set anew. An answer that no question
// takes stays in the queue for the next test, and an empty queue answers undefined, so push
// exactly as many as are asked for.
beforeEach(() => void questions.mockReset().mockImplementation(async () => answers.shift()))
// `splice(0)` empties the list while the loop runs over what it held. Lifting the fault here keeps
// a failed test from disturbing the saves of the next one, and hiding the overlay keeps its toast
// from being read there.
afterEach(() => {
  for (const page of opened.splice(0)) page.close()
  server.disturb('sale/save')
  overlay.hide()
})

/**
 * Opens a record and waits until it is there; without an id it is a new contract. A page that
 * could not load fails here and not at some later expectation.
 */
async function open(
  id = -1,
  options?: BillEditRouteArgs['options'],
  module: ModuleDefinition = sale,
) {
  const onRecordSaved = vi.fn<RecordListener['onRecordSaved']>()
  const leave = vi.fn()
  const args = new BillEditRouteArgs(id, { onRecordSaved, onRowsChanged: vi.fn() }, options)
  // A module with an edit page of its own is tested with that one, since it may override what the
  // general page does.
  const page = new (module.editPage ?? BillEditPage)(module, args, leave)
  opened.push(page)
  await page.start()
  expect(page.loadError).toBe('')
  return { page, onRecordSaved, leave }
}

/**
 * The newest request counts, whether or not the server accepted it; undefined if there was none.
 */
const lastSave = () => {
  const body = server.requests.findLast(({ path }) => path === 'sale/save')?.body
  return isJsonMap(body) && isJsonMap(body.data) ? { ...body, data: body.data } : undefined
}
/**
 * `count` is the length of the request log at an earlier moment. Refused saves are counted, too.
 */
const savesSince = (count: number) =>
  server.requests.slice(count).filter(({ path }) => path === 'sale/save').length
/**
 * A record that the server does not have reads as an empty object, so a test can also expect that
 * there is none.
 */
const stored = async (id: number) =>
  (await currentSession().loadData('sale/get', { data: { bill_id: id } })) ?? {}
/**
 * Type 1 asks for files and not for pictures, and `is_third` false for those of the record itself,
 * not of its rows.
 */
const storedFiles = (bill_id: number) =>
  currentSession().loadDataList('customize/attachment', {
    data: { module_id: 1700, catalog_id: 1700, bill_id, file_type: 1, is_third: false },
  })

describe('a new contract', () => {
  test('begins with its presets, and is left without a question', async () => {
    const { page } = await open()
    const { head } = page
    const presets = ['opcode', 'signdate', 'pricetermid', 'batchmode', 'contractmoney']
    expect(presets.map((name) => fieldOf(head, name).value)).toMatchObject([
      'demo',
      expect.stringMatching(/^20/),
      expect.any(String),
      expect.any(String),
      0,
    ])
    // Presets don't count as something that the user could lose, although they fill fields. So
    // nothing is asked, and the save below ends with a toast before any request.
    expect([page.isModified, await page.confirmLeaveEditPage()]).toEqual([false, true])
    await page.save()
    expect(overlay.content?.text).toBe('common.save_no_data')
  })

  // What `fill` writes makes the page modified, unlike the presets. `load` relies on that: only
  // then does it let the rest of the record follow.
  test('keeps what it was filled with from elsewhere, also if nothing follows from that', async () => {
    const fill = ({ head }: Bill) => head?.findFormField('remark')?.setFormFieldValue('from a card')
    const { page } = await open(-1, { fill })
    expect([page.head.data.remark, page.isModified]).toEqual(['from a card', true])
  })

  test('follows its customer and its goods, and is saved field by field', async () => {
    const { page, onRecordSaved, leave } = await open()
    await fillContract(page)
    // The contact, the rate and the sums are still on their way.
    await page.save()
    expect(overlay.content?.look).toBe('success')
    expect(leave).toHaveBeenCalledOnce()

    const body = lastSave()
    // Mode 1 marks what is new, and -1 stands for ids that only the server can give. The contract
    // number goes out with four asterisks at its end, which the server replaces. The amount is 3 ×
    // 2.5 = 7.5, and the total is the same, as there is one row. Tables without rows are sent as
    // well, with empty data.
    expect(body).toMatchObject({
      bill_id: -1,
      data: {
        edit_mode: 1,
        row_id: expect.stringMatching(/^\d{8}\w{32}$/),
        fields: {
          contractno: expect.stringMatching(/^SC\d{4}\*{4}$/),
          custid: expect.any(Number),
          linkemail: expect.stringContaining('@'),
          usdrate: 1,
          opcode: 'demo',
          contractmoney: 7.5,
          deliverydate: null,
          remark: '',
        },
        custom_fields: [{ name: 'inspector', value: '' }],
        attachment: { directory: [{ edit_mode: 1, fields: { dirname: '合同' } }] },
        product: {
          data: [
            {
              edit_mode: 1,
              id: -1,
              fields: {
                goodscode: 'X1',
                goodsNum: 3,
                amount: 7.5,
                stdnum: 3,
                stdunit: 'PC',
                unitrate: 1,
              },
              log_info: expect.stringMatching(/^APP新增产品明细 X1/),
            },
          ],
        },
        customize_table: [
          { table_id: 1712, data: [] },
          { table_id: 1711, data: [] },
        ],
      },
    })
    // The listener gets the record as the server has it and not as it was sent: the number now
    // ends in digits where the asterisks were.
    const [id, values] = onRecordSaved.mock.calls[0] ?? [0, {}]
    expect(values).toMatchObject({ id, contractno: expect.stringMatching(/^SC\d{8}$/) })
    expect(await storedGoods(id)).toMatchObject([{ goodscode: 'X1', price: 2.5 }])
  })

  // The import finds nothing to do for kind 999. That only leads to a warning, and the new
  // contract can be filled in by hand.
  test('opens also where the company has no import for what it follows', async () => {
    const { page } = await open(-1, { source: { importKind: 999, ids: [1], rowIds: [] } })
    expect([overlay.content?.text, page.isReadOnly]).toEqual(['common.no_import_main', false])
  })

  test('names what is missing, in the record and then in its goods', async () => {
    const { page, leave } = await open()
    const count = server.requests.length
    // Something has to be typed first, or the save would end as one without changes before it
    // looks for what is missing.
    type(page.head, { remark: 'x' })
    await page.save()
    expect([overlay.snackBar, findMistake(page.bill)?.field.field_name]).toEqual([
      'common.table_field_value_required',
      'custname',
    ])
    // With customer and currency the record itself is complete, so the next try gets as far as the
    // goods. They have a code only, and the row page is opened at the first field that is missing.
    await choose(page.head, 'custname', 'Istafield')
    await choose(page.head, 'moneykindid', 'USD')
    await addGoods(page, { goodscode: 'X1' })
    await page.save()
    expect(openPage).toHaveBeenLastCalledWith(
      '/row/edit',
      expect.objectContaining({ rowId: -1, options: { fieldName: 'goodsUnit' } }),
    )
    // Both tries ended before a request: the page is still there and nothing was sent.
    expect([leave.mock.calls.length, savesSince(count)]).toEqual([0, 0])
  })

  test('can be a copy of another one', async () => {
    const source = await stored(longContractId - 1)
    const { page, onRecordSaved } = await open(longContractId - 1, { copy: true })
    // A copy counts as modified from the start, so that it can be saved without typing anything.
    expect([page.isModified, page.head.data.custname]).toEqual([true, source.custname])
    // The date of signing is not taken over but is that of today.
    expect(page.head.data.signdate).toContain(formatDateText(new Date()))
    await page.save()
    const [id = 0] = onRecordSaved.mock.calls[0] ?? []
    expect(id).toBeGreaterThan(longContractId)
    const copy = await stored(id)
    // The sum comes along, but the approval starts again at 0, and the number has to be a new one.
    expect(copy).toMatchObject({ contractmoney: source.contractmoney, approvestatus: '0' })
    expect(copy.contractno).not.toBe(source.contractno)
    expect(await storedGoods(id)).toHaveLength((await storedGoods(longContractId - 1)).length)
    // Nothing in it names the record that it is a copy of.
    const { attachment: _, ...records } = lastSave()?.data ?? {}
    // The attachments are left out of this comparison. The pattern has no quotation mark before
    // `id`, so it also finds the source under longer names that end like this, such as
    // `contractid`.
    const sent = JSON.stringify(records)
    expect(sent).not.toMatch(new RegExp(`id":${longContractId - 1}\\b|${source.contractno}`))
    // An empty guid must not go out: a row without one either gets a new guid or says nothing of
    // it.
    expect(sent).not.toContain('"recguid":""')
  })

  // Three answers that report success but name no id that could be used. `loseAnswer` lets the
  // server store the record, while the page gets the body given here.
  test.each([true, { data: [] }, { data: [{ name: 'id', value: '' }] }])(
    'is saved, and not shown, if the answer is %j',
    async (result) => {
      const { page, onRecordSaved, leave } = await open(longContractId - 1, { copy: true })
      const body = JSON.stringify({ err_code: 0, err_msg: '', result })
      server.disturb('sale/save', { loseAnswer: true, body })
      // Earlier tests have opened pages, too, so their calls are dropped before the save.
      openPage.mockClear()
      await page.save()
      // `finish` runs and tells the listener, but opens a view only for an id above 0, and here it
      // has none.
      expect([leave, onRecordSaved].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
      expect(openPage).not.toHaveBeenCalled()
    },
  )
})

describe('a stored contract', () => {
  test('opens although the server has not told yet by what its log names records', async () => {
    // A new session has none of the answers that the former one may have kept, so the page does
    // ask for the log names, which are held back.
    await startSignedInSession(await login('demo123', 'demo'))
    const release = server.hold('log/main')
    // The answer is released also if opening fails, so that no request stays open.
    await open(longContractId).finally(release)
  })

  test('sends no more rows than were changed, copied or deleted', async () => {
    const { page } = await open(longContractId)
    const { table } = goodsOf(page)
    // The first row will be changed and the second deleted. None of the others may turn up in the
    // request.
    const [first, second] = table.rows.values()
    if (!first || !second) throw new Error('no goods')
    const before = Number(page.head.data.contractmoney)
    const amount = Number(first.data.amount)
    type(first, { price: '100' })
    table.removeListRow(second.recordId)
    // The total loses both old amounts and gains the new one of the first row, its quantity times
    // 100. The deleted row adds nothing any more.
    const total = before - amount + Number(first.data.goodsnum) * 100 - Number(second.data.amount)
    expect(page.head.data.contractmoney).toBeCloseTo(total, 2)
    await page.save()
    // Mode 3 marks what is deleted, for which its keys are enough, and mode 2 what is changed. An
    // array has to match in length as well, so these two rows are all that is sent. The log text
    // names the old and the new price.
    expect(lastSave()?.data).toMatchObject({
      edit_mode: 2,
      product: {
        data: [
          {
            edit_mode: 3,
            id: second.recordId,
            fields: { id: second.recordId, contractid: longContractId },
          },
          {
            edit_mode: 2,
            id: first.recordId,
            log_info: expect.stringMatching(/^APP编辑产品明细 .*\r\n单价:[\d.]+=>100\.0000\r\n/),
          },
        ],
      },
    })
    // There were 200 rows before, and one was deleted. Those that were not sent are still there.
    expect(await storedGoods(longContractId)).toHaveLength(199)
  })

  test('can be changed although it lacks what is required by now, but nothing can be taken away', async () => {
    const { page, leave } = await open(2981)
    for (const name of ['custcontractno', 'remark']) fieldOf(page.head, name).required = true
    // Set without typing, this one is like a field that was empty already when the record was
    // opened. It is passed over, while the remark, which the user himself empties below, is named
    // as the mistake.
    fieldOf(page.head, 'custcontractno').setFieldValue('')
    type(page.head, { remark: '' })
    expect(findMistake(page.bill)?.field.field_name).toBe('remark')
    type(page.head, { remark: 'x' })
    await page.save()
    expect(leave).toHaveBeenCalledOnce()
  })

  test('can only be looked at by those who may not change it, and says so where it was to be filled', async () => {
    // The mock shows that a record which is only to be looked at is not filled at all. The warning
    // takes the place of that.
    const fill = vi.fn()
    const { page } = await open(100, { fill })
    expect(page.isReadOnly).toBe(true)
    expect(page.head.fields.every((field) => field.is_readonly)).toBe(true)
    expect([overlay.content?.text, fill.mock.calls]).toEqual(['common.not_filled', []])
  })
})

describe('two who save the same contract', () => {
  // The arguments of the last dialog as text, so that a test can look for the key of its message.
  const question = () => JSON.stringify(questions.mock.lastCall)

  // Stores what the tests below count with: 3 pieces of X1 at 2.5 and 4 of X2 at 1, which makes
  // 11.5 and 7 pieces, and a fee of 5 that is not part of the contract's total. Answers the id of
  // the contract.
  async function makeContract() {
    const { page, onRecordSaved } = await open()
    await fillContract(page)
    await addGoods(page, { goodscode: 'X2', goodsunit: 'PC', goodsnum: '4', price: '1' })
    const fee = partOf(page.bill, 'fee').addRecord()
    const sums = partOf(page.bill, 'bill_sum').openCard()
    if (!fee || !sums) throw new Error('no fee')
    fieldOf(sums, 'sumkind').enterValue('1')
    // The presets of the fee have to be there before its fields are chosen, or they could still
    // come in between.
    await page.edited.prepareRow(partOf(page.bill, 'fee'), fee)
    await choose(fee, 'moneykind', 'USD')
    await choose(fee, 'chargetype', '运费')
    type(fee, { amount: '5' })
    await page.save()
    const [id = 0] = onRecordSaved.mock.calls[0] ?? []
    return id
  }

  test('each keep what only they have changed, and the sums are right', async () => {
    const id = await makeContract()
    // Both pages are loaded before either is saved, so each starts from the same state and the
    // second save meets a record that has moved on. Most tests of this group begin like this.
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    const [first, second] = goodsOf(theirs).table.rows.values()
    if (!first || !second) throw new Error('no goods')
    type(first, { goodsnum: '10' })
    type(theirs.head, { custcontractno: 'PO-other' })
    goodsOf(theirs).removeRecords(second.recordId)
    await theirs.save()

    // One changes the quantity of a row and the other its price. Different fields of one row can
    // be joined without a question.
    type(firstOf(mine), { price: '7' })
    type(mine.head, { remark: 'mine' })
    await addGoods(mine, { goodscode: 'X3', goodsunit: 'PC', goodsnum: '2', price: '5' })
    await mine.save()
    expect(questions).not.toHaveBeenCalled()

    const contract = await stored(id)
    const goods = await storedGoods(id)
    const sum = (name: string) => goods.reduce((total, row) => total + Number(row[name]), 0)
    expect(contract).toMatchObject({ custcontractno: 'PO-other', remark: 'mine' })
    // Neither page has ever shown this amount: 10 pieces are theirs and the price of 7 is mine.
    // With the new row of 2 × 5 the total is 80, for 12 pieces.
    expect(goods).toContainEqual(expect.objectContaining({ goodsnum: 10, price: 7, amount: 70 }))
    expect(goods.map(({ goodscode }) => goodscode)).toEqual(['X1', 'X3'])
    expect(contract.contractmoney).toBeCloseTo(sum('amount'), 2)
    const data = { bill_id: id, module_id: 1700 }
    const [storedSums] = await currentSession().loadDataList('common/bill-sum-data', { data })
    expect(Number(storedSums?.tqty)).toBe(sum('goodsnum'))
  })

  test('keep what goods of the same customer, which the other one imports, leave as it was', async () => {
    const id = await makeContract()
    const { _custname, custname, custid, moneykindid } = await stored(id)
    const quotations = server.store.recordsOf(quotation)
    // The quotation gets the customer and currency of the contract. So the import writes these
    // fields again with what they already hold, which must not count as a change of mine.
    quotations.put({ ...quotations.find(580), _custname, custname, custid, moneykindid })
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    // This one is for the question that the import itself asks.
    answers.push('yes')
    await mine.edited.imports.importRecords(170002, { ids: ['580'] })
    // From here on only questions of the save are counted.
    questions.mockClear()
    await mine.save()
    expect(questions).not.toHaveBeenCalled()
    expect(await stored(id)).toMatchObject({ remark: 'theirs' })
  })

  // With yes my values replace theirs, with no theirs stay, and with cancel nothing is sent.
  test.each([
    ['yes', 'mine', 9],
    ['no', 'theirs', 8],
    ['cancel', 'theirs', 8],
  ])('are told where both have changed the same: %s', async (answer, remark, price) => {
    const id = await makeContract()
    const [{ page: mine, leave }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    type(firstOf(theirs), { price: '8' })
    await theirs.save()
    type(mine.head, { remark: 'mine' })
    type(firstOf(mine), { price: '9' })
    answers.push(answer)
    await mine.save()
    expect(question()).toContain('common.others_wrote')
    // After cancel the page stays open for another try; both other answers end with a save and
    // close it.
    expect(leave).toHaveBeenCalledTimes(answer === 'cancel' ? 0 : 1)
    expect(mine.head.data.remark).toBe(answer === 'no' ? 'theirs' : 'mine')
    expect(await stored(id)).toMatchObject({ remark })
    expect((await storedGoods(id))[0]).toMatchObject({ price })
  })

  // With yes the deleted row is stored again with my change, and with no it stays deleted. Fees
  // and goods have to act alike.
  test.each([
    ['fee', 'yes', { remark: 'mine' }],
    ['product', 'yes', { remark: 'mine' }],
    ['product', 'no', undefined],
  ])(
    'are asked about a row of %s that one deletes and the other changes',
    async (name, answer, kept) => {
      const id = await makeContract()
      const [{ page: mine, leave }, { page: theirs }] = [await open(id), await open(id)]
      const { recordId } = firstOf(theirs, name)
      partOf(theirs.bill, name).removeRecords(recordId)
      await theirs.save()
      type(firstOf(mine, name), { remark: 'mine' })
      answers.push(answer)
      await mine.save()
      expect(question()).toContain('common.others_deleted')
      expect(leave).toHaveBeenCalledOnce()
      // The rows are read through a page opened afresh, because the one that saved still holds its
      // own state.
      const { page } = await open(id)
      const rows = [...partOf(page.bill, name).table.rows.values()].map(({ data }) => data)
      if (kept) expect(rows).toContainEqual(expect.objectContaining(kept))
      else expect(rows).not.toContainEqual(expect.objectContaining({ id: recordId }))
    },
  )

  test.each([
    ['yes', [{ supplyername: 'Ningbo Tools' }]],
    ['no', []],
  ])(
    'are asked about a specification that one deletes and the other gives a supplier: %s',
    async (answer, suppliers) => {
      const id = 12
      const { page: first } = await open(id, {}, product)
      // The specification is stored first, so that both pages find it there and one of them can
      // delete it.
      const added = partOf(first.bill, 'spec').addRecord({ specno: 'X-2', color: 'red' })
      if (!added) throw new Error('no specification')
      await first.edited.prepareRow(partOf(first.bill, 'spec'), added)
      await first.save()
      const [{ page: mine, leave }, { page: theirs }] = [
        await open(id, {}, product),
        await open(id, {}, product),
      ]
      // It is found by its number, as each page has its own row object for it.
      const isAdded = ({ data }: RecordRowModel) => data.specno === 'X-2'
      const find = (page: BillEditPage) =>
        [...partOf(page.bill, 'spec').table.rows.values()].find(isAdded)
      const [kept, deleted] = [find(mine), find(theirs)]
      if (!kept || !deleted) throw new Error('no specification')
      partOf(theirs.bill, 'spec').removeRecords(deleted.recordId)
      await theirs.save()

      // Suppliers lie in a block below the specification. That block is loaded for this one row
      // before anything is added, and the fields of the specification itself are not touched.
      const supply = partOf(mine.bill, 'spec').childBlocks.find(({ name }) => name === 'supply')
      await supply?.load(kept.data)
      supply?.addRecord({ supplyername: 'Ningbo Tools' }, kept)
      answers.push(answer)
      await mine.save()
      expect(question()).toContain('common.others_deleted')
      expect(leave).toHaveBeenCalledOnce()
      const data = { product_id: id }
      const stored = await currentSession().loadDataList('product/supply', { data })
      // Suppliers are tied to their specification by its guid. Looking for the former guid also
      // shows that a specification which comes back keeps it.
      const own = stored.filter(({ recguid }) => recguid === kept.data.recguid)
      expect(own).toMatchObject(suppliers)
    },
  )

  test.each(['by then', 'just now'])(
    'get the right commission where it was agreed %s',
    async (when) => {
      // Agrees on a tenth: a rate of 10 and both ways of reckoning set to 0.
      const agree = async (page: BillEditPage) => {
        const cost = partOf(page.bill, 'cost').openCard()
        if (!cost) throw new Error('no cost')
        await page.edited.prepareRow(partOf(page.bill, 'cost'), cost)
        for (const name of ['caldiscounttype', 'calcommtype']) fieldOf(cost, name).enterValue('0')
        fieldOf(cost, 'commrate').enterValue('10')
      }
      const id = await makeContract()
      const { page: first } = await open(id)
      const cost = partOf(first.bill, 'cost')
      // In the second case the stored contract must have no costs at all, so that mine are the
      // first.
      if (when === 'by then') await agree(first)
      else cost.removeRecords(...cost.table.rows.keys())
      await first.save()

      const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
      type(firstOf(theirs), { goodsnum: '10' })
      await theirs.save()
      if (when === 'just now') await agree(mine)
      type(firstOf(mine), { price: '7' })
      await mine.save()
      expect(questions).not.toHaveBeenCalled()
      const data = { bill_id: id, module_id: 1700 }
      const [saved] = await currentSession().loadDataList('common/cost', { data })
      // The goods are 10 × 7 + 4 × 1 = 74, from their quantity and my price. A tenth of these and
      // the fee of 5 is 7.9. Neither page could have worked this out alone.
      expect(saved).toMatchObject({ productsum: 74, commamt: 7.9 })
    },
  )

  test('get back a row that one has deleted, beside a new one of the other', async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    goodsOf(theirs).removeRecords(firstOf(theirs).recordId)
    await theirs.save()

    type(firstOf(mine), { price: '7' })
    await addGoods(mine, { goodscode: 'X3', goodsunit: 'PC', goodsnum: '2', price: '5' })
    answers.push('yes')
    await mine.save()
    const codes = (await storedGoods(id)).map(({ goodscode }) => goodscode)
    // The deleted row comes back and must not take the place of the new one. Its position may
    // differ, hence the sorting.
    expect(codes.toSorted()).toEqual(['X1', 'X2', 'X3'])
  })

  test('find what one has added in the sum', async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(firstOf(theirs), { goodsnum: '5' })
    await theirs.save()
    await addGoods(mine, { goodscode: 'X3', goodsunit: 'PC', goodsnum: '3', price: '2' })
    await mine.save()
    // My page still reckoned with 3 pieces of X1. The total has to be built from the joined rows:
    // 12.5 + 4 + 6 = 22.5.
    expect(await stored(id)).toMatchObject({ contractmoney: 5 * 2.5 + 4 * 1 + 3 * 2 })
  })

  test('keep decimals that were typed where the form tells of none', async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    const { definition } = fieldOf(firstOf(mine), 'price')
    const { precision } = definition
    // While the two versions are joined, the form claims that prices have no decimals. Carrying
    // 7.5 over by that rule would round it.
    definition.precision = 0
    type(firstOf(mine), { price: '7.5' })
    await mine.save()
    // The definition is shared with other records of this form, so it gets its decimals back
    // before the next test.
    definition.precision = precision
    expect((await storedGoods(id))[0]).toMatchObject({ price: 7.5 })
  })

  test('get the standard quantity that follows from what both have typed', async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(firstOf(theirs), { goodsnum: '10' })
    await theirs.save()
    type(firstOf(mine), { unitrate: '12' })
    await mine.save()
    expect(questions).not.toHaveBeenCalled()
    const [goods] = await storedGoods(id)
    // Their page had 10 × 1 and mine 3 × 12. Only after joining can it be 10 × 12 = 120, so the
    // quantity is worked out again.
    expect(goods).toMatchObject({ goodsnum: 10, unitrate: 12, stdnum: 120 })
  })

  test('get the size of a carton that follows from what both have typed', async () => {
    const id = 14
    const [{ page: mine }, { page: theirs }] = [
      await open(id, {}, product),
      await open(id, {}, product),
    ]
    type(mine.head, { outerlength: '12' })
    type(theirs.head, { outerheight: '3.5' })
    // Nobody changes the width, so it is taken from the record as opened; an empty one is written
    // as 0 in the size.
    const width = textOf(mine.head.data.outerwidth) || '0'
    await theirs.save()
    await mine.save()
    expect(questions).not.toHaveBeenCalled()
    const { page } = await open(id, {}, product)
    // The size holds the three measures joined by asterisks. One page knew the new length and the
    // other the new height, so the text has to be made anew from both.
    expect(page.head.data.outersize).toBe(`12*${width}*3.5`)
  })

  test('keep the size of a carton that one has typed and then corrected', async () => {
    const id = 14
    const [{ page: mine }, { page: theirs }] = [
      await open(id, {}, product),
      await open(id, {}, product),
    ]
    // The order matters: typing the size sets all three measures, and the height is corrected
    // afterwards. If the first size were simply written again after joining, 30 would come back in
    // place of 45.
    type(mine.head, { outersize: '10*20*30' })
    type(mine.head, { outerheight: '45' })
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    await mine.save()
    const { page } = await open(id, {}, product)
    expect(page.head.data.outersize).toBe('10*20*45')
  })

  test('get the quantity in the unit that one has typed', async () => {
    const id = await makeContract()
    const { page: first } = await open(id)
    // The stored row is now in cartons of 12, while the standard unit is still the piece.
    type(firstOf(first), { goodsunit: 'CTN', unitrate: '12' })
    await first.save()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    type(firstOf(mine), { goodsunit: 'PC' })
    await mine.save()
    const [goods] = await storedGoods(id)
    // Back in the standard unit, the rate has to fall to 1 and the standard quantity to 3. Keeping
    // the stored rate of 12 would make it 36.
    expect(goods).toMatchObject({ goodsunit: 'PC', stdunit: 'PC', unitrate: 1, stdnum: 3 })
  })

  // With 30 pieces the goods are 75 + 4, and with the fee of 5 a tenth is 8.4, for 34 pieces in
  // all. Where nothing is typed it is a tenth of 7.5 + 4 + 5, so 1.65, for 7 pieces.
  test.each([
    ['30', 8.4, 34],
    ['', 1.65, 7],
  ])('keep the sums that one records by hand after typing %j', async (goodsnum, commamt, tqty) => {
    const id = await makeContract()
    const openCard = async (page: BillEditPage, name: string) => {
      const card = partOf(page.bill, name).openCard()
      if (!card) throw new Error(`no ${name}`)
      await page.edited.prepareRow(partOf(page.bill, name), card)
      return card
    }
    const { page: first } = await open(id)
    // The stored contract gets a commission that is worked out, so that mine can later change over
    // from that to keeping it by hand.
    const agreed = await openCard(first, 'cost')
    for (const name of ['caldiscounttype', 'calcommtype']) fieldOf(agreed, name).enterValue('0')
    type(agreed, { commrate: '10' })
    await first.save()

    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    const [cost, sums] = [await openCard(mine, 'cost'), await openCard(mine, 'bill_sum')]
    if (goodsnum) type(firstOf(mine), { goodsnum })
    // Gives the sums a moment to follow the quantity before the next lines stop them from doing
    // so.
    await nextTick()
    // From here both cards keep the sums they have. Joining must not work them out anew, nor fall
    // back to the stored ones.
    fieldOf(cost, 'caldiscounttype').enterValue('3')
    fieldOf(sums, 'sumkind').enterValue('0')
    await mine.save()
    const data = { bill_id: id, module_id: 1700 }
    const [savedCost] = await currentSession().loadDataList('common/cost', { data })
    const [savedSums] = await currentSession().loadDataList('common/bill-sum-data', { data })
    // A tenth of the goods and the fee.
    expect([savedCost?.commamt, savedSums?.tqty]).toEqual([commamt, tqty])
  })

  test.each([
    ['stdnum', 3],
    ['amount', 7.5],
  ])('keep the %s that one has put back by hand', async (name, value) => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    // Five pieces first move the standard quantity to 5 and the amount to 12.5. Then the former
    // value is typed again, which makes it equal to the stored one and yet a choice of the user.
    type(firstOf(mine), { goodsnum: '5' })
    type(firstOf(mine), { [name]: `${value}` })
    await mine.save()
    // A comparison with the stored row alone would see no change in this field and would work it
    // out from the quantity.
    expect((await storedGoods(id))[0]).toMatchObject({ goodsnum: 5, [name]: value })
  })

  test('keep the total that one has put back by hand', async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    const { contractmoney } = mine.head.data
    type(firstOf(mine), { price: '7.5' })
    // The total must first have moved to 3 × 7.5 + 4 = 26.5. Only then does typing the former one
    // overrule what follows from the goods.
    await vi.waitFor(() => expect(mine.head.data.contractmoney).not.toBe(contractmoney))
    type(mine.head, { contractmoney: `${contractmoney}` })
    await mine.save()
    // It stays 11.5 although the rows add up to more, because it was typed last.
    expect(await stored(id)).toMatchObject({ contractmoney })
  })

  test('keep nothing of a product that gives way to another one', async () => {
    const id = await makeContract()
    const chooseProduct = async (page: BillEditPage, code: string) => {
      const row = firstOf(page)
      await page.edited.prepareRow(goodsOf(page), row)
      await choose(row, 'goodscode', code)
      // The data of a product come after it is chosen, so the row is only complete once it has
      // settled.
      await row.settle()
    }
    const { page: first } = await open(id)
    await chooseProduct(first, 'K1001')
    await first.save()

    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    await chooseProduct(mine, 'K1050')
    // It has much in common with the former one.
    await chooseProduct(theirs, 'K1002')
    await theirs.save()
    // What the server has after their save is what must remain, field by field.
    const before = await storedGoods(id)
    answers.push('no')
    await mine.save()
    expect(question()).toContain('common.others_wrote')
    // With no, the whole product of the other one stays. A field of mine that the two products
    // don't share, and that nobody was asked about, would show up here as a difference.
    expect(await storedGoods(id)).toEqual(before)
  })

  test('can go on importing after a save that was refused', async () => {
    const id = await makeContract()
    const [{ page: mine, leave }, { page: theirs }] = [await open(id), await open(id)]
    // Reads the import menu of the bill that the page has now, which may be another object after a
    // save.
    const offered = () => mine.edited.imports.buildImportMenuItems(mine.bill).length
    // The offers are loaded in the background after the record is shown, so the menu fills a
    // little later.
    await vi.waitFor(() => expect(offered()).toBeGreaterThan(0))
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    type(mine.head, { custcontractno: 'mine' })
    server.disturb('sale/save', { status: 500 })
    await mine.save()
    // Their remark is in my form although the save failed: the joined record is shown before it is
    // sent. It is a new one for the page, and its import offers have to be loaded again.
    expect([mine.head.data.remark, leave.mock.calls.length]).toEqual(['theirs', 0])
    await vi.waitFor(() => expect(offered()).toBeGreaterThan(0))
  })

  test("can correct the customer's number once more after a save that was refused", async () => {
    const id = await makeContract()
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    type(mine.head, { custcontractno: 'PO-2' })
    server.disturb('sale/save', { status: 500 })
    await mine.save()
    // `mine.head` is read anew here, because after joining the page holds another record than the
    // one first typed into.
    type(mine.head, { custcontractno: 'PO-3' })
    const numbers = goodsOf(mine)
      .recordsOf()
      .map(({ procustcontractno }) => procustcontractno)
    // The number of the customer is passed on to each row of goods. That has to work in the joined
    // record as it did in the first one, so both rows follow to PO-3.
    expect([mine.head.data.remark, ...numbers]).toEqual(['theirs', 'PO-3', 'PO-3'])
  })

  test('hear that the currency which one has chosen lacks its rate', async () => {
    const id = await makeContract()
    const [{ page: mine, leave }, { page: theirs }] = [await open(id), await open(id)]
    type(theirs.head, { remark: 'theirs' })
    await theirs.save()
    // All records of the form share it.
    const { definition } = fieldOf(mine.head, 'exchangerate')
    definition.required = true
    // A currency that has no rate: the required rate stays empty, and the save has to stop there.
    fieldOf(mine.head, 'moneykindid').setFormFieldValue('99')
    await mine.save()
    const rate = fieldOf(mine.head, 'exchangerate')
    // The two versions were joined before the check, so their remark is there, but the page has
    // not been left.
    expect([mine.head.data.remark, leave.mock.calls.length]).toEqual(['theirs', 0])
    // The message belongs to the field in the joined record, which is why the field was looked up
    // again.
    expect(rate.message).toBe('public.exchange_rate_missing')
    type(mine.head, { exchangerate: '8', usdrate: '1.1' })
    await mine.save()
    // Put back, since the definition would demand a rate in later tests as well.
    definition.required = false
    expect(leave).toHaveBeenCalledOnce()
  })

  test('keep the properties of a customer whose type one has changed, too', async () => {
    const id = 1
    const [{ page: mine }, { page: theirs }] = [
      await open(id, {}, customer),
      await open(id, {}, customer),
    ]
    const properties = partOf(mine.bill, 'preset').openCard()
    if (!properties) throw new Error('no properties')
    // The type is changed before the number is typed and once more after it. The properties must
    // survive both changes and the joining that follows.
    fieldOf(mine.head, 'grouptype').setFormFieldValue('2')
    type(properties, { warehouses: '7' })
    fieldOf(mine.head, 'grouptype').setFormFieldValue('1')
    type(theirs.head, { address: 'Harbour Road 1' })
    await theirs.save()
    await mine.save()
    const { page } = await open(id, {}, customer)
    expect(partOf(page.bill, 'preset').openCard()?.data.warehouses).toBe(7)
  })

  // In the first two cases both sum up the goods anew. In the others a summary is stored already;
  // one replaces it while the other corrects a name in it. Either way one summary must win as a
  // whole.
  test.each([
    ['yes', 'mine', 'sums up, too'],
    ['no', 'theirs', 'sums up, too'],
    ['yes', 'mine', 'changes the former summary'],
    ['no', 'theirs', 'changes the former summary'],
  ])('have the goods summed up once: %s, %s, where one %s', async (answer, kept, work) => {
    const id = await makeContract()
    const sumUp = async (page: BillEditPage, cdhsname: string) => {
      const summary = new DeclarationSummary(partOf(page.bill, 'declare_sum'), page.edited)
      await summary.start()
      answers.push('yes')
      // Summing up asks first, which takes the answer pushed just before. The name typed
      // afterwards then tells whose summary it is.
      await summary.summarizeRows()
      type(firstOf(page, 'declare_sum'), { cdhsname })
    }
    const isFormer = work !== 'sums up, too'
    if (isFormer) {
      const { page } = await open(id)
      await sumUp(page, 'former')
      await page.save()
    }
    const [{ page: mine }, { page: theirs }] = [await open(id), await open(id)]
    await sumUp(theirs, 'theirs')
    await theirs.save()
    if (isFormer) type(firstOf(mine, 'declare_sum'), { cdhsname: 'mine' })
    else await sumUp(mine, 'mine')
    answers.push(answer)
    await mine.save()
    expect(question()).toContain('common.others_changed')
    const { page } = await open(id)
    const names = partOf(page.bill, 'declare_sum')
      .recordsOf()
      .map(({ cdhsname }) => cdhsname)
    // Only the first row of each summary was given a name, so rows without one are dropped. Two
    // names here would mean that both summaries were stored.
    expect(names.filter(Boolean)).toEqual([kept])
  })

  test('keep a number that one has typed', async () => {
    const id = 3
    const [{ page: mine }, { page: theirs }] = [
      await open(id, {}, customer),
      await open(id, {}, customer),
    ]
    type(theirs.head, { address: 'Harbour Road 1' })
    await theirs.save()
    // The number is typed by the user and not given by the server, so joining must not replace it
    // by the stored one.
    type(mine.head, { custno: 'OLD-3' })
    await mine.save()
    const { page } = await open(id, {}, customer)
    expect(page.head.data).toMatchObject({ address: 'Harbour Road 1', custno: 'OLD-3' })
  })

  test('hear that it has been approved meanwhile', async () => {
    const id = await makeContract()
    const { page } = await open(id)
    const records = server.store.recordsOf(contracts)
    // The contract is approved directly in the store, past the page, which still believes that it
    // may be changed.
    records.put({ ...records.find(id), approvestatus: '2', execstatus: '1' })
    type(firstOf(page), { price: '99' })
    answers.push('no')
    await page.save()
    expect(question()).toContain('common.others_moved')
    // After no the price typed here must not have reached the server.
    expect((await storedGoods(id))[0]).toMatchObject({ price: 2.5 })
  })

  test('lose nothing of what they have typed when the contract is in the trash by now', async () => {
    const id = await makeContract()
    const { page, leave } = await open(id)
    type(page.head, { remark: 'mine' })
    // Mode 3 for the record itself deletes it, as another user would.
    const data = { bill_id: id, data: { edit_mode: 3, fields: { id } } }
    await currentSession().postForResult('sale/save', data)
    await page.save()
    expect(overlay.content?.text).toContain('common.not_editable_any_more')
    // The page stays open and can still be edited, so the user can copy out what he has typed.
    expect([leave.mock.calls.length, page.head.data.remark, page.isReadOnly]).toEqual([
      0,
      'mine',
      false,
    ])
  })

  test('wait for one round trip more, and not for one for each part', async () => {
    const { page } = await open(await makeContract())
    const count = server.requests.length
    type(page.head, { remark: 'quick' })
    type(firstOf(page), { price: '3' })
    type(firstOf(page, 'fee'), { remark: 'quick' })
    await page.save()
    const paths = server.requests.slice(count).map(({ path }) => path)
    // Before it saves, the page reads the record, its goods, its fees and its costs again, and no
    // other parts. The order among these is not fixed, hence the sorting.
    expect(paths.slice(0, 5).toSorted()).toEqual([
      'common/cost',
      'common/fee',
      'sale/get',
      'sale/product',
      'sale/save',
    ])
  })
})

describe('a connection that breaks while the record is saved', () => {
  test('before the server has it: the next try saves it', async () => {
    const { page, leave } = await open(2981)
    type(page.head, { remark: 'later' })
    // The server refuses without storing anything. The text typed has to stay in the form for the
    // second try.
    server.disturb('sale/save', { status: 503 })
    await page.save()
    expect([overlay.content?.look, page.head.data.remark]).toEqual(['error', 'later'])
    server.disturb('sale/save')
    await page.save()
    expect(leave).toHaveBeenCalledOnce()
    expect(await stored(2981)).toMatchObject({ remark: 'later' })
  })

  // In both cases the server has stored the contract and the page can't know it: once no answer
  // comes, and once it breaks off in the middle.
  test.each([
    ['the answer comes', {}],
    ['the whole of it has come', { body: '{"err_code":0,"res' }],
  ])('before %s: nothing is saved twice', async (_, answer) => {
    const { page, onRecordSaved } = await open()
    await fillContract(page)
    server.disturb('sale/save', { loseAnswer: true, ...answer })
    await page.save()
    expect([overlay.content?.look, onRecordSaved.mock.calls.length]).toEqual(['error', 0])
    server.disturb('sale/save')
    const count = server.requests.length
    // He has gone on meanwhile.
    type(page.head, { remark: 'more' })
    // Two taps at once: the second one returns while the first is saving, so one request goes out.
    await Promise.all([page.save(), page.save()])
    expect(savesSince(count)).toBe(1)
    const [id = 0] = onRecordSaved.mock.calls[0] ?? []
    // The second save has to find the contract of the first one and change it, with what was typed
    // since.
    expect(await stored(id)).toMatchObject({ remark: 'more' })
    expect(await storedGoods(id)).toHaveLength(1)
    // A contract stored twice would have the next id.
    expect(await stored(id + 1)).toEqual({})
  })

  test.each([
    ['is there', { loseAnswer: true }, 'success'],
    ['is not there', {}, 'error'],
  ])('a new contract that the server accepts without a word and that %s', async (_, fate, look) => {
    const { page, onRecordSaved } = await open()
    await fillContract(page)
    // Both answers look alike to the page, success without a result. It has to look for the
    // contract itself to learn whether it was stored.
    server.disturb('sale/save', { ...fate, body: '{"err_code":0,"err_msg":"","result":null}' })
    await page.save()
    server.disturb('sale/save')
    expect(overlay.content?.look).toBe(look)
    const saved = onRecordSaved.mock.calls.map(([id]) => storedGoods(id))
    // One call with one row of goods where the contract is there, and no call where it is not.
    expect(await Promise.all(saved)).toMatchObject(look === 'success' ? [[{}]] : [])
  })

  // The first copy is stored although the page sees an error, the second is not stored at all.
  // After the second try there must be one more contract in either case.
  test.each([
    ['has arrived', longContractId - 1, { loseAnswer: true }],
    ['has not', longContractId - 2, { status: 503 }],
  ])('a copy that %s is there once, also without a guid', async (_, original, fault) => {
    const records = server.store.recordsOf(contracts)
    const count = records.all.length
    const { page, onRecordSaved } = await open(original, { copy: true })
    // Without a guid the copy has to be recognised by something else.
    page.head.findFormField('recguid')?.setFieldValue(undefined)
    server.disturb('sale/save', fault)
    await page.save()
    server.disturb('sale/save')
    await page.save()
    expect(onRecordSaved).toHaveBeenCalledOnce()
    expect(records.all).toHaveLength(count + 1)
  })

  test('loses no new record among thousands, also where the server lists the newest last', async () => {
    const { all } = server.store.recordsOf(contracts)
    const { page, onRecordSaved } = await open()
    await fillContract(page)
    // With a number of asterisks only, the number tells nothing by which the contract could be
    // found.
    for (const name of ['contractno', '__contractno'])
      fieldOf(page.head, name).setFieldValue('****')
    server.disturb('sale/save', { loseAnswer: true })
    await page.save()
    server.disturb('sale/save')
    // Turns the order round in the same array, so that the server sees it. `splice` answers what
    // it has taken out, so the result has as many records as there are.
    const turnRound = () => all.splice(0, Infinity, ...all.toReversed())
    const count = turnRound().length
    const sent = server.requests.length
    await page.save()
    // The order is put back before anything can fail, as later tests use the same records.
    turnRound()
    expect(onRecordSaved).toHaveBeenCalledOnce()
    // The count was taken after the first save, which had stored the contract. So the second one
    // may add none.
    expect(all).toHaveLength(count)
    const searches = server.requests.slice(sent).filter(({ path }) => path === 'sale/quick-query')
    // The contract is found within three searches, without going through all the pages of the
    // list.
    expect(searches).toHaveLength(3)
  })
})

// Where the first save has arrived, the second one has to delete what the server already holds.
// Where it has not, the thing must not be sent any more.
test.each([
  ['a row of goods', 'has arrived', { loseAnswer: true }],
  ['a file', 'has arrived', { loseAnswer: true }],
  ['a copied file', 'has arrived', { loseAnswer: true }],
  ['a row of goods', 'has not', { status: 503 }],
  ['a file', 'has not', { status: 503 }],
])('%s stays away that is taken out after a save that %s', async (what, _, fault) => {
  const { page, leave } = await open(2986)
  const block = partOf(page.bill, 'attachment')
  const count = async () => [(await storedGoods(2986)).length, (await storedFiles(2986)).length]
  const before = await count()
  const goods = { goodscode: 'X9', goodscname: '铲', goodsunit: 'PC', goodsnum: '1', price: '2' }
  const row = what === 'a row of goods' ? await addGoods(page, goods) : undefined
  const create = () => new BillFile('file', { catalog_id: block.catalog_id })
  if (!row) await uploadFiles(block, [{ file: new File(['x'], 'wrong.txt'), create }])
  const [file] = block.files.slice(-1)
  // Makes the uploaded file look like a copied one: it has no guid of its own and only names the
  // file that it comes from.
  if (what === 'a copied file' && file) {
    Object.assign(file, { guid: '', source: { file_type: 1, guid: file.guid } })
  }
  server.disturb('sale/save', fault)
  await page.save()
  server.disturb('sale/save')
  if (row) goodsOf(page).removeRecords(row.recordId)
  else file?.markAttachmentRemoved()
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  // Goods and files are both counted, so that nothing else is lost when one of them goes.
  expect(await count()).toEqual(before)
})

test('a row without a guid is stored once, also if the user goes on with it after a lost answer', async () => {
  const { page } = await open(2984)
  const stored = () =>
    currentSession().loadDataList('customize/data', {
      data: { module_id: 1700, track_id: 0, bill_id: 2984, id: 1711 },
    })
  const count = (await stored()).length
  const row = partOf(page.bill, '验货安排').addRecord({ inspectdate: '2027-03-01' })
  if (!row) throw new Error('no row')
  // The field becomes a text, so that it can hold a number whose end the server fills in.
  numberField(row, 'passed', { module_id: 1700, rule: 0 })?.redefine({ fieldType: 'ftString' })
  type(row, { place: 'Ningbo', passed: 'J27***' })
  server.disturb('sale/save', { loseAnswer: true })
  await page.save()
  server.disturb('sale/save')
  // Databases keep a day with its time, and only the server knows the next number.
  const result = (await stored()).map((one) => ({
    ...one,
    passed: textOf(one.passed).replace('***', '001'),
    inspectdate: `${textOf(one.inspectdate).slice(0, 10)} 00:00:00`,
  }))
  // The altered rows are what the page reads when it looks whether the first save has arrived.
  server.disturb('customize/data', { body: JSON.stringify({ err_code: 0, result }) })
  type(row, { place: 'Shanghai' })
  await page.save()
  server.disturb('customize/data')
  const places = (await stored()).slice(count).map(({ place }) => place)
  // One row beyond the former ones, with the later place: the first attempt was changed and not
  // stored a second time.
  expect(places).toEqual(['Shanghai'])
})

test('whoever leaves before a new record is there is not asked for parts of its number', async () => {
  // A rule for numbers of which the user has to choose a part, so that opening a new contract asks
  // a question.
  const rules = [{ id: 1, rule_type: 3, dict_name: '私有字典：季节' }]
  const result = [{ id: 1, power_id: 1700, child_no: 0, auto_create_mode: 1, rules }]
  server.disturb('autonumber/list', { body: JSON.stringify({ err_code: 0, result }) })
  // The list of rules may be kept from earlier tests. Without clearing it the page would not ask
  // the server and would not meet this rule.
  currentSession().cache.clearExpiringCache()
  const start = (isLeft: boolean) => {
    const page = new BillEditPage(sale, new BillEditRouteArgs(-1), vi.fn())
    const started = page.start()
    opened.push(page)
    // Closed while the record still loads. The page checks for this after loading and before it
    // prepares the number, so the question never comes.
    if (isLeft) page.close()
    return started
  }
  await start(true)
  expect(questions).not.toHaveBeenCalled()
  await start(false)
  expect(questions).toHaveBeenCalledOnce()
  server.disturb('autonumber/list')
  // Clears the made-up rule as well, or the next new contract would ask for it.
  currentSession().cache.clearExpiringCache()
})

test('nobody has to wait for a server that says nothing', async () => {
  const { page, leave } = await open(2981)
  type(page.head, { remark: 'patient' })
  // Only `setTimeout` is faked, so that ten seconds pass at once while promises and requests go on
  // as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  server.disturb('sale/save', { hang: true })
  const count = server.requests.length
  const saving = page.save()
  await vi.waitFor(() => expect(savesSince(count)).toBe(1))
  // At first the overlay blocks the page and offers no way out; cancelling is offered only after
  // some time.
  expect([overlay.blocks, overlay.content?.cancel]).toEqual([true, undefined])
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  overlay.content?.cancel?.()
  await saving
  // The user is told that it may have been done, not that it failed, because the request did go
  // out. The page can be used again.
  expect([overlay.content?.text, page.saving]).toEqual(['common.may_be_done', false])
  server.disturb('sale/save')
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
})

test('nobody is led to a mistake of a save that he has given up', async () => {
  const { page } = await open(2981)
  // An empty number is the mistake to which the save would lead.
  type(page.head, { contractno: '' })
  overlay.hideSnackBar()
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  let answer = (_isRight: boolean) => {}
  const asked = new Promise<void>((resolve) => {
    // The hook holds the save in the middle of its checks: `asked` tells that it got there, and
    // calling `answer` lets it go on.
    page.head.addRowHook('beforeSave', () => {
      resolve()
      return new Promise((decide) => (answer = decide))
    })
  })
  const saving = page.save()
  await asked
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  overlay.content?.cancel?.()
  await saving
  // The hook agrees only after the user has given up. The checks then go on and find the empty
  // number, but must not show it any more.
  answer(true)
  // Something that must not happen can't be waited for, so the save gets 50 milliseconds in which
  // it could.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(overlay.snackBar).toBe('')
})

test('a save that is given up without an answer is told as soon as it is found', async () => {
  const { page, onRecordSaved } = await open()
  await fillContract(page)
  server.disturb('sale/save', { loseAnswer: true })
  await page.save()
  server.disturb('sale/save')
  answers.push('no')
  // The answer no lets the page close, although the contract may be stored. The page then goes on
  // looking for it in the background.
  expect(await page.confirmLeaveEditPage()).toBe(true)
  expect(JSON.stringify(questions.mock.lastCall)).toContain('common.may_be_saved')
  // The search begins only after leaving and takes its time, hence the longer limit. The listener
  // gets the contract as it was stored, with its total of 3 × 2.5.
  await vi.waitFor(() => expect(onRecordSaved).toHaveBeenCalledOnce(), { timeout: 10_000 })
  expect(onRecordSaved.mock.calls[0]?.[1]).toMatchObject({ contractmoney: 7.5 })
})

describe('what belongs to a row of goods', () => {
  // Adds a row to the first block that lies below the goods. The block is loaded for its row of
  // goods first, as it shows those of one row at a time.
  async function addPacking(page: BillEditPage, goods: RecordRowModel, layer: string) {
    const [packing] = goodsOf(page).childBlocks
    if (!packing) throw new Error('no packing')
    await packing.load(goods.data)
    const row = packing.addRecord({}, goods)
    if (!row) throw new Error('no row')
    type(row, { layer })
    return packing
  }
  const storedPacking = (id: number) =>
    currentSession().loadDataList('customize/data', {
      data: { module_id: 1700, track_id: 0, bill_id: id, id: 1712 },
    })

  test('stays when that of another row is looked at, and goes with its own', async () => {
    const { page } = await open(2983)
    const [first] = goodsOf(page).table.rows.values()
    if (!first) throw new Error('no goods')
    const added = await addGoods(page, { goodscode: 'X2' })
    const packing = await addPacking(page, added, 'inner')
    // Looking at the packing of another row loads that one into the same block. The new rows of
    // the first must be kept meanwhile.
    await packing.load(first.data)
    expect(packing.recordsOf(added.data)).toMatchObject([{ layer: 'inner' }])
    goodsOf(page).removeRecords(added.recordId)
    await nextTick()
    // The added goods are gone, and so must be their packing. A packing left behind would keep the
    // page modified and would be sent without its goods.
    expect(page.isModified).toBe(false)
  })

  test('is saved, however deep it lies', async () => {
    const { page } = await open()
    const { model } = page.bill
    // The structure is shared by all bills of this model, so a deep copy is changed instead.
    const structure: JsonMap = JSON.parse(JSON.stringify(model.structure))
    // Looks through objects and arrays for table 1712 and hangs another table below it. True once
    // it is found, which also ends the search.
    const nest = (form: unknown): boolean => {
      if (!isJsonMap(form)) return Array.isArray(form) && form.some(nest)
      if (form.id !== 1712) return Object.values(form).some(nest)
      form.sub = { customize_table: [{ id: 1799, customize_table: 'labels', show_mode: 1 }] }
      return true
    }
    expect(nest(structure)).toBe(true)
    const { data } = buildSaveBody(
      new Bill(Object.create(model, { structure: { value: structure } }), -1),
    )
    // Table 1799 lies two levels below the goods, and still has to appear in the request, without
    // rows.
    expect(data).toMatchObject({
      customize_table: expect.arrayContaining([{ table_id: 1799, data: [] }]),
    })
  })

  test('is stored once, with the files, also when the answer got lost', async () => {
    const { page, leave } = await open(2984)
    const [first] = goodsOf(page).table.rows.values()
    const files = partOf(page.bill, 'attachment')
    if (!first) throw new Error('no goods')
    const before = (await storedPacking(2984)).length
    await addPacking(page, first, 'outer')
    const create = () => new BillFile('file', { catalog_id: files.catalog_id })
    await uploadFiles(files, [{ file: new File(['x'], 'packing.txt'), create }])
    server.disturb('sale/save', { loseAnswer: true })
    // The server has stored the row and the file, but the page reads this as a failure and sends
    // them again.
    await page.save()
    expect(overlay.content?.look).toBe('error')
    server.disturb('sale/save')
    await page.save()
    expect(leave).toHaveBeenCalledOnce()
    // One more than before, and below one file of this name: both were recognised at the second
    // try.
    expect(await storedPacking(2984)).toHaveLength(before + 1)
    const names = (await storedFiles(2984)).map(({ name }) => name)
    expect(names.filter((name) => name === 'packing.txt')).toHaveLength(1)
  })
})

describe('a row of goods', () => {
  // `isAdded` tells the row page that the row was made for it. The page may then take the row away
  // again when it is left untouched.
  async function openRow(values: Record<string, string> = {}, isAdded = true) {
    const { page } = await open()
    const row = await addGoods(page, values)
    const args = new RowEditRouteArgs(page.edited, goodsOf(page), row.recordId, { isAdded })
    const rowPage = new RowEditPage(args)
    await rowPage.start()
    return { page, row, rowPage }
  }

  test('that was added is gone again if nothing was written into it', async () => {
    const { page, rowPage } = await openRow()
    expect(await rowPage.confirmLeave()).toBe(true)
    expect(goodsOf(page).table.rows.size).toBe(0)
  })

  test('that is still coming is left without a question, and leaves nothing behind', async () => {
    const { page } = await open()
    const goods = goodsOf(page)
    const { recordId = 0 } = goods.addRecord() ?? {}
    const rowPage = new RowEditPage(
      new RowEditRouteArgs(page.edited, goods, recordId, { isAdded: true }),
    )
    // Not awaited: the user goes back while the row is still being prepared.
    const coming = rowPage.start()
    expect(await rowPage.confirmLeave()).toBe(true)
    rowPage.close()
    await coming
    // What arrives after closing must not bring the row back or ask for anything.
    expect([questions.mock.calls, goods.table.rows.size]).toEqual([[], 0])
  })

  test('is followed by the next one as soon as it is right', async () => {
    const { page, row, rowPage } = await openRow({}, false)
    const next = await addGoods(page, {})
    type(row, { goodscode: 'X1', goodscname: '铲', goodsnum: '3', price: '2' })
    // The unit is missing. So the page stays at this row and says what is required.
    await rowPage.openNextRow()
    expect([rowPage.row.recordId, overlay.snackBar]).toEqual([
      row.recordId,
      'common.table_field_value_required',
    ])
    type(row, { goodsunit: 'PC' })
    await rowPage.openNextRow()
    // Now it has moved on to the second row, which is the last one, so there is no further row to
    // offer.
    expect([rowPage.row.recordId, rowPage.nextRow]).toEqual([next.recordId, undefined])
    expect([row.data.price, page.head.data.contractmoney]).toEqual([2, 6])
    rowPage.close()
  })

  test('that is opened while it is copied has all that a new one begins with', async () => {
    const { page } = await open()
    const row = goodsOf(page).addRecord()
    if (!row) throw new Error('no row')
    // The first call is still running when the second begins. The second has to wait for the same
    // presets, not return at once because somebody has started.
    void page.edited.prepareRow(goodsOf(page), row)
    await page.edited.prepareRow(goodsOf(page), row)
    expect(fieldOf(row, 'specguid').value).toBeTruthy()
  })

  test('has its amount in copies and summaries, too, also while the data of the customer come', async () => {
    const { page } = await open()
    const summary = new DeclarationSummary(partOf(page.bill, 'declare_sum'), page.edited)
    await summary.start()
    // The data of the customer come 50 milliseconds late, so the goods are entered and used while
    // they are still missing.
    server.disturb('import/data', { delay: 50 })
    await choose(page.head, 'custname', 'Istafield')
    const row = await addGoods(page, { goodscode: 'X1', goodsnum: '3', price: '2' })
    answers.push('yes')
    // Both start at the same time, before the amount of the row is worked out. They have to wait
    // for it, or the copy and the summary would be stored without 3 × 2 = 6.
    await Promise.all([summary.summarizeRows(), page.edited.copyRow(goodsOf(page), row)])
    server.disturb('import/data')
    expect(goodsOf(page).recordsOf()).toMatchObject([{ amount: 6 }, { amount: 6 }])
    expect(partOf(page.bill, 'declare_sum').recordsOf()[0]?.ftotalprice).toBeGreaterThan(0)
  })

  test('that has changed since it was summed up for the customs is only saved after a question', async () => {
    const { page: made, onRecordSaved } = await open()
    const row = await fillContract(made)
    const summary = new DeclarationSummary(partOf(made.bill, 'declare_sum'), made.edited)
    await summary.start()
    answers.push('yes')
    await summary.summarizeRows()
    // A remark does not enter into the summary, so it doesn't make it outdated.
    type(row, { remark: 'fragile' })
    questions.mockClear()
    await made.save()
    expect(questions).not.toHaveBeenCalled()

    const { page, leave } = await open(onRecordSaved.mock.calls[0]?.[0])
    type(firstOf(page), { price: '2.6' })
    // The first save is given up after the question and the second one goes through after the same
    // question.
    answers.push('no', 'yes')
    await page.save()
    expect(leave).not.toHaveBeenCalled()
    await page.save()
    expect(leave).toHaveBeenCalledOnce()
    expect(JSON.stringify(questions.mock.lastCall)).toContain('common.summary_outdated')

    // Whoever has said yes is asked again only when there is something new.
    const { page: later } = await open(onRecordSaved.mock.calls[0]?.[0])
    // The summary still differs from the goods by the price that was agreed to. This change adds
    // nothing to that, so the question is not repeated.
    type(firstOf(later), { remark: 'heavy' })
    questions.mockClear()
    await later.save()
    expect(questions).not.toHaveBeenCalled()
  })

  // The columns are what changes, how many questions that makes, which row gets it, and the new
  // values. Row 0 gives its name to the summary that it shares with row 1, so only a new name of
  // row 0 matters.
  test.each([
    ['another code', 1, 0, { cdhsno: '7615109010', cdhsname: 'Pan' }],
    ['the code of others', 1, 1, { cdhsno: '4819200000' }],
    ['another name', 1, 0, { cdhsname: 'Wok' }],
    ['a name that the summary leaves out', 0, 1, { cdhsname: 'Wok' }],
    ['a remark', 0, 0, { remark: 'fragile' }],
  ])('that gets %s asks %i times whether its summary may stay', async (_, count, index, values) => {
    const { page: made, onRecordSaved } = await open()
    const rows = [await fillContract(made)]
    for (const goodscode of ['X2', 'X3']) {
      rows.push(await addGoods(made, { goodscode, goodscname: '铲', goodsunit: 'PC', price: '2' }))
    }
    // Rows 0 and 1 share a code and are summed up together; row 2 has another code and stands
    // alone. Each row has its own name, N0 to N2.
    for (const [place, row] of rows.entries()) {
      const cdhsno = place < 2 ? '7323930000' : '4819200000'
      for (const [name, value] of Object.entries({ goodsnum: 3, cdhsno, cdhsname: `N${place}` })) {
        fieldOf(row, name).setFormFieldValue(value)
      }
    }
    const summary = new DeclarationSummary(partOf(made.bill, 'declare_sum'), made.edited)
    await summary.start()
    answers.push('yes')
    await summary.summarizeRows()
    questions.mockClear()
    await made.save()

    const { page } = await open(onRecordSaved.mock.calls[0]?.[0])
    const row = [...goodsOf(page).table.rows.values()][index]
    for (const [name, value] of Object.entries(values)) {
      row?.findFormField(name)?.setFormFieldValue(value)
    }
    // Pushed only where a question is expected, or the answer would be left over for the next
    // test.
    if (count) answers.push('yes')
    await page.save()
    expect(questions).toHaveBeenCalledTimes(count)
  })

  test('has the names that somebody has given its summary, and nobody asks about these', async () => {
    const { page: made, onRecordSaved } = await open()
    const row = await fillContract(made)
    fieldOf(row, 'cdhsname').setFormFieldValue('Pan')
    const sumUp = async (page: BillEditPage) => {
      const block = partOf(page.bill, 'declare_sum')
      const summary = new DeclarationSummary(block, page.edited)
      await summary.start()
      answers.push('yes')
      await summary.summarizeRows()
      type(firstOf(page, 'declare_sum'), { cdhsname: 'Kitchen goods' })
      // Drops the question of the summing up itself, so that only those of a save are counted.
      questions.mockClear()
    }
    await sumUp(made)
    await made.save()
    const id = onRecordSaved.mock.calls[0]?.[0]
    const { page: later } = await open(id)
    // The summary is called otherwise than the goods, but it was the user who did that. It is no
    // reason to ask.
    type(firstOf(later), { remark: 'fragile' })
    await later.save()
    const { page: last } = await open(id)
    // The goods get a new name, but they are summed up again right after it, so the summary is up
    // to date.
    fieldOf(firstOf(last), 'cdhsname').setFormFieldValue('Wok')
    await sumUp(last)
    await last.save()
    expect(questions).not.toHaveBeenCalled()
    const { page } = await open(id)
    expect(firstOf(page, 'declare_sum').data.cdhsname).toBe('Kitchen goods')
  })

  test('asks whether its summary may stay also if somebody has corrected the name of others there', async () => {
    const { page } = await open()
    const rows = [await fillContract(page), await addGoods(page, { goodscode: 'X2', price: '2' })]
    const name = (row: RecordRowModel | undefined, cdhsno: string, cdhsname: string) => {
      row?.findFormField('cdhsno')?.setFormFieldValue(cdhsno)
      row?.findFormField('cdhsname')?.setFormFieldValue(cdhsname)
    }
    name(rows[0], '7323930000', 'Pan')
    name(rows[1], '4819200000', 'Carton')
    // The fallback is there for the type checker; the second row was added above.
    type(rows[1] ?? page.head, { goodscname: '箱', goodsunit: 'PC', goodsnum: '3' })
    const block = partOf(page.bill, 'declare_sum')
    const summary = new DeclarationSummary(block, page.edited)
    await summary.start()
    answers.push('yes')
    await summary.summarizeRows()
    // Two codes make two rows in the summary, and the second one belongs to the goods that are not
    // changed below.
    const [, others] = block.table.rows.values()
    others?.findFormField('cdhsname')?.enterText('Box')
    // The first goods get another code. That the name of the second summary row was corrected by
    // hand must not hide this.
    name(rows[0], '7615109010', 'Wok')
    questions.mockClear()
    answers.push('yes')
    await page.save()
    expect(questions).toHaveBeenCalledOnce()
  })

  test('is mended or given up before it is left, and the sum with it', async () => {
    const { page, row, rowPage } = await openRow({ goodsnum: '2', price: '5' }, false)
    type(row, { price: '7' })
    // 2 × 7 = 14: the total follows while the row page is still open.
    expect(page.head.data.contractmoney).toBe(14)
    // After no the row is checked and its missing fields keep the page open. After yes the typed
    // price is given up.
    answers.push('no', 'yes')
    expect(await rowPage.confirmLeave()).toBe(false)
    expect(overlay.snackBar).toBe('common.table_field_value_required')
    expect(await rowPage.confirmLeave()).toBe(true)
    // With the price back at 5 the total must go back as well, to 2 × 5 = 10.
    expect([row.data.price, page.head.data.contractmoney]).toEqual([5, 10])
  })
})

test.each([
  ['goods that he may not add or delete', purchase, 'product', 210117, [false, false, false]],
  ['specifications of a product that he may make', product, 'spec', 50104, [true, true, false]],
])('who has opened a new record finds %s', async (_, module, part, missing, offered) => {
  const session = currentSession()
  const { rights } = session
  // Rights are kept in groups under the number without its last two digits: 210117 is in group
  // 2101.
  const group = Math.trunc(missing / 100)
  const held = rights[group]?.filter((right) => right !== missing) ?? []
  // A new object replaces the rights and only this group changes, so the former ones can be put
  // back as they were.
  session.rights = { ...rights, [group]: held }
  const { page } = await open(-1, {}, module)
  // The scope collects the effects that the rows set up, as there is no component here to do it.
  const rows = effectScope().run(() => new DetailRows(page.edited, partOf(page.bill, part)))
  expect([rows?.mayAdd, rows?.mayDelete, rows?.mayClear]).toEqual(offered)
  session.rights = rights
})

test('whoever may change a record without the general right may add to what the company has added', async () => {
  const { page } = await open(2986)
  const session = currentSession()
  const { rights } = session
  // Without any right the goods can't be added to, but the tables that the company has added still
  // can, as the record itself may be changed.
  session.rights = {}
  const mayAdd = (part: string) =>
    effectScope().run(() => new DetailRows(page.edited, partOf(page.bill, part)))?.mayAdd
  expect(['product', 'bank_info', '验货安排'].map(mayAdd)).toEqual([false, true, true])
  session.rights = rights
})

test('two taps make one copy while the data of its product are still to come, and other rows need not wait', async () => {
  const { page } = await open(2981)
  const goods = partOf(page.bill, 'product')
  const [row, other] = goods.table.rows.values()
  if (!row || !other) throw new Error('no goods')
  const count = goods.table.rows.size
  const rows = effectScope().run(() => new DetailRows(page.edited, goods))
  // Runs the copy as the menu of the row does, not by calling the bill directly, since the
  // protection against a second tap may lie in between.
  const copy = ({ data }: RecordRowModel) => {
    const actions = rows?.list.options.rowActions?.(data) ?? []
    return actions.find(({ title }) => title === 'common.copy')?.action?.()
  }
  // Keeps the first row busy for 50 milliseconds, as if data of its product were still on their
  // way.
  row.saveAfter(new Promise((resolve) => setTimeout(resolve, 50)))
  await Promise.all([copy(row), copy(row), copy(other)])
  // One copy of the first row in spite of two taps, and one of the other row.
  expect(goods.table.rows.size).toBe(count + 2)
})

test('a copy that was cancelled does not come later', async () => {
  const { page } = await open(2981)
  const goods = goodsOf(page)
  const count = goods.table.rows.size
  const rows = effectScope().run(() => new DetailRows(page.edited, goods))
  const actions = rows?.list.options.rowActions?.(goods.recordsOf()[0] ?? {})
  // What is below the goods comes with them.
  const release = server.hold('customize/data')
  const copying = actions?.find(({ title }) => title === 'common.copy')?.action?.()
  await vi.waitFor(() => expect(overlay.content?.cancel).toBeDefined())
  overlay.content?.cancel?.()
  // The answer comes after the user has cancelled. What it would have completed must not be added
  // any more.
  release()
  await copying
  // Leaves some time in which a late row could still appear.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(goods.table.rows.size).toBe(count)
})

test('a copy that is still being made is saved with its part of the sums', async () => {
  // A new session has no dictionaries yet, so preparing the copied row has to ask for them and can
  // be held there.
  await startSignedInSession(await login('demo123', 'demo'))
  const { page } = await open(2981)
  const goods = goodsOf(page)
  const [row] = goods.table.rows.values()
  if (!row) throw new Error('no goods')
  const sum = Number(page.head.data.contractmoney) + Number(row.data.amount)
  const count = goods.table.rows.size
  const release = server.hold('dictionary/list')
  const copying = page.edited.copyRow(goods, row)
  // The copy is already among the rows but not finished: this is the moment at which a save could
  // store it half done.
  await vi.waitFor(() => expect(goods.table.rows.size).toBe(count + 1))
  const saving = page.save()
  // A save that did not wait for the copy would use these 50 milliseconds to send it as it is.
  await Promise.race([saving, new Promise((resolve) => setTimeout(resolve, 50))])
  release()
  await Promise.all([copying, saving])
  // The total holds the amount of the copied row once more, so the save waited until the sums had
  // followed.
  expect((await stored(2981)).contractmoney).toBeCloseTo(sum)
  expect(await storedGoods(2981)).toHaveLength(count + 1)
})

// Works both ways. Measures make a size, where a missing one counts as 0. A typed size is kept as
// it is and split into at most three measures, with x, X, ×, asterisks or a comma between them; a
// part that is no number gives none. An emptied size sets all to 0, also the length typed before.
test.each([
  [{ outerlength: '12', outerheight: '3.5' }, '12*0*3.5', [12, 0, 3.5]],
  [{ outersize: '10*20' }, '10*20', [10, 20, 0]],
  [{ outersize: 'a*2*3*4' }, 'a*2*3*4', [undefined, 2, 3]],
  [{ outersize: '50x40X30' }, '50x40X30', [50, 40, 30]],
  [{ outersize: '50×40，30.5 cm' }, '50×40，30.5 cm', [50, 40, 30.5]],
  [{ outerlength: '12', outersize: '' }, '0*0*0', [0, 0, 0]],
])('the size of a carton follows %o', async (typed, size, measures) => {
  const { page } = await open(-1, {}, product)
  type(page.head, typed)
  const { outersize, outerlength, outerwidth, outerheight } = page.head.data
  expect([outersize, outerlength, outerwidth, outerheight]).toEqual([size, ...measures])
})

test('a file waits for the next try, whatever others do to the contract meanwhile', async () => {
  // The page shows the attachments only. A save that fails has already dealt with the upload, and
  // the file has to stay listed.
  const { page, leave } = await open(2988, { only: { title: '', parts: ['attachment'] } })
  const block = partOf(page.bill, 'attachment')
  const create = () => new BillFile('file', { catalog_id: block.catalog_id })
  await uploadFiles(block, [{ file: new File(['x'], 'late.txt'), create }])
  server.disturb('sale/save', { status: 503 })
  await page.save()
  server.disturb('sale/save')
  // Changes the contract itself in between, so the second try meets a newer version than the one
  // opened.
  const data = { edit_mode: 2, fields: { remark: 'theirs' } }
  await currentSession().writeData('sale/save', { data: { bill_id: 2988, data } })
  await page.save()
  expect(leave).toHaveBeenCalledOnce()
  expect(await storedFiles(2988)).toContainEqual(expect.objectContaining({ name: 'late.txt' }))
})

test('of ten files the one that fails is named, and sent again', async () => {
  const { page } = await open(2982)
  const block = partOf(page.bill, 'attachment')
  const path = '/file/upload/1'
  const count = server.requests.length
  const uploads = () =>
    server.requests.slice(count).filter((request) => request.path.endsWith('upload/1')).length
  // One of the uploads fails, 200 milliseconds after it was sent. This leaves time to lift the
  // fault before it is tried again.
  server.disturb(path, { delay: 200, status: 500, body: '' })
  const files = Array.from({ length: 10 }, (_, index) => ({
    file: new File(['x'], `${index}.txt`),
    create: () => new BillFile('file'),
  }))
  answers.push('yes')
  const uploading = uploadFiles(block, files)
  // The fault must stay until the request that it is meant for has gone out.
  await vi.waitFor(() => expect(uploads()).toBeGreaterThan(0))
  server.disturb(path)
  await uploading
  expect(questions).toHaveBeenCalledOnce()
  // Ten different names: the failed file was sent again, and none of the others a second time in
  // its place.
  expect(new Set(block.files.map(({ name }) => name)).size).toBe(10)
  await page.save()
  // It had two before.
  expect(await storedFiles(2982)).toHaveLength(12)
})
