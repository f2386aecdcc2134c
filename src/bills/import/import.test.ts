/*
 * Drives imports into bills from end to end: edit pages are opened against a sample server, menu
 * entries are run, and the head, goods, costs, fees and files that result are compared with the
 * server's records. The helpers runImport and answerImport load the offers, pick an entry by its
 * title and hand over the chosen records as the answer of the mocked page stack; finishImport
 * waits until the bill is idle. Some tests call ImportWriter directly with hand-made details,
 * mappings and rows to check one rule of writing. Server, session, caches and module models are
 * shared by the tests, so stored records and disturbed paths outlive the test that changed them
 * unless it puts them back.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import * as translations from '@/core/translations'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showLayoutField } from '@/forms/display/shown-field'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import { RecordRowModel } from '@/forms/record/record-row-model'
import product from '@/modules/product'
import { ProductSelectPage } from '@/modules/product/product-select-page'
import production from '@/modules/production'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import shipment from '@/modules/shipment'
import shipmentPlan from '@/modules/shipment-plan'
import task from '@/modules/task'
import counting from '@/modules/warehouse/counting'
import movement from '@/modules/warehouse/movement'
import { scanCodeText } from '@/scan/open'
import { showBottomSheetPanel, showConfirmDialog, type ConfirmResult } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { longQuotationId, quotation } from '../../../sample-server/data/modules/quotation.ts'
import { sale as contractsOfServer } from '../../../sample-server/data/modules/sale.ts'
import { shipment as shipmentsOfServer } from '../../../sample-server/data/modules/shipment.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import type { QueryScheme } from '../conditions/query-scheme'
import { BillEditPage } from '../edit/bill-edit-page'
import { RowEditPage } from '../edit/row-edit-page'
import { Bill } from '../model/bill'
import { withBlocksBelow, type BillBlock } from '../model/bill-block'
import { getOrCreateModuleModel } from '../model/module-model'
import {
  BillEditRouteArgs,
  ImportSourceRouteArgs,
  ProductSelectRouteArgs,
} from '../model/route-args'
import { RowEditRouteArgs } from '../edit/row-edit-args'
import { loadImportFields, loadImportInterface } from './definitions'
import type { ImportDetail, ImportSource } from '../model/import-scheme'
import { ImportSourcePage } from './import-source-page'
import { ImportWriter } from './import-writer'
import { countMissingRows, findBlock, findImportTargetTable } from './source-rows'

// Vitest lifts this call above the imports, so the code under test gets the mock as well. Without
// a queued text a scan answers undefined.
vi.mock('@/scan/open', () => ({ scanCodeText: vi.fn() }))
// Only the two functions that would wait for a user are replaced; the other exports of the module
// stay real. A dialog for which a test has queued no answer resolves to neither yes nor no.
vi.mock('@/ui/dialogs', async (original) => ({
  ...(await original<object>()),
  showBottomSheetPanel: vi.fn(),
  showConfirmDialog: vi.fn(),
}))

/**
 * The connection has to stand before the login below, which already goes to this server.
 */
const server = await connectSampleServer()
/**
 * No page really opens. The default answer undefined is that of a picker closed without a choice;
 * a test that chooses something queues it for the next call.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)
/**
 * open() puts its pages here for the clean-up after each test. Row pages are not among them and
 * have to be closed by the test itself where that matters.
 */
const opened: BillEditPage[] = []

await startSignedInSession(await login('demo123', 'demo'))
afterEach(() => {
  // A reset also drops answers that were queued but not asked for; otherwise the next test would
  // receive them.
  vi.mocked(showConfirmDialog).mockReset()
  // splice(0) empties the list while it hands out the pages, so no page is closed a second time
  // after a later test.
  for (const page of opened.splice(0)) page.close()
  // Without options, disturb brings back the ordinary answers. Just these two paths are restored
  // here; a test that disturbs another one has to restore it itself.
  for (const path of ['import/data', 'import/field']) server.disturb(path)
  // The overlay is shared by all pages. A text left over from one test could satisfy the
  // expectation of the next one.
  overlay.hide()
  overlay.hideSnackBar()
})

/**
 * Options for a page that is to begin with an import. They carry the kind themselves, while an
 * import from the menu gets it from its entry and is handed the keys as text.
 */
const fromQuotation = { source: { importKind: 170002, ids: [longQuotationId] } }

/**
 * Starts an edit page and checks the load state in which it ends, so that a test can also ask for
 * a failure. By default it is a new contract; the id -1 stands for a bill that is not stored yet.
 */
async function open(
  options?: BillEditRouteArgs['options'],
  state = 'ready',
  { module = sale, id = -1 } = {},
) {
  const page = new BillEditPage(module, new BillEditRouteArgs(id, undefined, options), vi.fn())
  // The page is noted before it starts, so that one which fails to load is closed as well.
  opened.push(page)
  await page.start()
  expect(page.loadState).toBe(state)
  return page
}

/**
 * Looks through the nested blocks too, since the parts of a product, for instance, stand below
 * another block. An absent block throws with its name instead of failing later on undefined.
 */
const blockOf = (page: BillEditPage, name: string) => {
  const block = withBlocksBelow(page.bill.blocks).find((other) => other.name === name)
  if (!block) throw new Error(`no ${name}`)
  return block
}
/**
 * Without an owner, recordsOf answers the records of the whole block, whichever row they belong
 * to.
 */
const goodsOf = (page: BillEditPage) => blockOf(page, 'product').recordsOf()

/**
 * Asks the server itself and not the page, under the session that is current at the time of the
 * call. Entries that are no maps are dropped.
 */
const load = async (path: string, data: JsonMap) =>
  (await currentSession().loadDataList(path, { data })).filter(isJsonMap)
const quotedGoods = (bill_id: number) => load('quotation/product', { bill_id })
/**
 * These fields have to arrive unchanged. Whole rows cannot be compared, since keys such as id and
 * recguid belong to the single row.
 */
const essence = ({ goodscode, specno, goodsnum, price, amount }: JsonMap) => ({
  goodscode,
  specno,
  goodsnum,
  price,
  amount,
})
/**
 * Number evens out figures that come as text. An undefined field turns the sum into NaN, so that a
 * comparison with a real total fails.
 */
const sumOf = (rows: readonly JsonMap[], name: string) =>
  rows.reduce((sum, row) => sum + Number(row[name]), 0)

/** Runs an entry of the menu of a table, in which the user chooses the records. */
async function runImport(
  page: BillEditPage,
  name: 'head' | 'product',
  title: string,
  source?: ImportSource | JsonMap[],
) {
  // The choice is queued before the action runs, since the action opens the picker. Without a
  // source the picker answers undefined, as for scans or a choice that is given up.
  if (source) openPage.mockResolvedValueOnce(source)
  // The head has no block of its own: its imports are offered for the bill itself.
  const table = name === 'head' ? page.bill : blockOf(page, name)
  // The menu is built synchronously from the offers that have been loaded, so without this step it
  // could still be empty.
  await page.edited.imports.offers.load(table)
  const entry = page.edited.imports
    .buildImportMenuItems(table)
    .find((other) => other.title === title)
  if (!entry) throw new Error(`${title} is not offered`)
  // The action can be over before the rows are in the bill. Callers therefore go on with
  // vi.waitFor or finishImport instead of reading the goods at once.
  await entry.action?.()
}

/** Until the next one can begin. */
async function finishImport(page: BillEditPage) {
  // First the sums that follow from the new rows, then the end of the busy state, then one turn of
  // the event loop for callbacks that are still queued. A second import begun earlier could meet
  // the first one.
  await page.edited.engine?.finishCalculation()
  await vi.waitFor(() => expect(overlay.isBusy).toBe(false))
  await new Promise((resolve) => setTimeout(resolve))
}

/** The same where the user is asked whether he means it. Answers what he is told. */
async function answerImport(
  answer: ConfirmResult,
  ...[page, ...args]: Parameters<typeof runImport>
) {
  // Earlier questions are forgotten first, because the wait below would take any call for the
  // question of this import. The answer is queued before the run, which needs it as soon as the
  // dialog opens.
  const asked = vi.mocked(showConfirmDialog).mockClear().mockResolvedValueOnce(answer)
  await runImport(page, ...args)
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  await finishImport(page)
  // The details are the single notes listed in the dialog. They appear here as translation keys,
  // which is why tests compare them with texts like common.import_repeats.
  return asked.mock.lastCall?.[1]?.details
}

/**
 * Takes the first hit of a search, as a user would in the picker. A field without a dictionary
 * throws, but a search without hits leaves the field as it is. What follows from the choice is not
 * awaited here: callers use settle or finishCalculation.
 */
async function choose(row: RecordRowModel, name: string, search: string) {
  const field = row.findFormField(name)
  const dictionary = await dictionaryCache().loadDictionary(field?.dict_name ?? '')
  if (!field || !dictionary) throw new Error(`nothing to choose for ${name}`)
  const [item] = await dictionaryCache().fetchDictionaryPage(dictionary, { search })
  if (item) field.applyDictionarySelection([item])
}

describe('a contract from a quotation', () => {
  test('that stops half-way tells so and changes nothing; the next try makes it', async () => {
    // The first rows are there when the next answer does not come.
    server.disturb('import/field', { status: 502 })
    // An import that belongs to the opening of the page fails the page as a whole, unlike one from
    // the menu, which leaves a page ready and unchanged.
    const failed = await open(fromQuotation, 'failed')
    expect(failed.loadError).toBe('common.request_server_error')
    // No answer is queued for the dialog, and still the page may be left: half an import does not
    // count as work to be lost.
    expect(await failed.confirmLeaveEditPage()).toBe(true)
    const page = await open()
    // A copy, because comparing the data with itself later would prove nothing.
    const before = { ...page.head.data }
    await runImport(page, 'head', '从报价单导入', { ids: ['580'] })
    await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
    expect([page.head.data, goodsOf(page), page.isModified]).toEqual([before, [], false])

    // The same page object starts once more. Exactly 40 goods show that rows read by the first
    // attempt are not kept beside those of the second.
    server.disturb('import/field')
    await failed.start()
    expect(goodsOf(failed)).toHaveLength(40)
  })

  test('tells what has not come besides', async () => {
    // The contact's address needs this path, the goods do not. So the page gets ready with its 40
    // goods, the address stays empty, and the error is told instead of failing the page.
    server.disturb('dictionary/fetch-data', { status: 502 })
    const page = await open(fromQuotation)
    // Put back at once, since the clean-up after each test does not cover this path.
    server.disturb('dictionary/fetch-data')
    expect(goodsOf(page)).toHaveLength(40)
    expect(page.head.data.linkemail).toBeFalsy()
    expect(overlay.content?.text).toBe('common.request_server_error')
  })

  test('takes over the customer, the terms and the goods, and is saved with them', async () => {
    const page = await open(fromQuotation)
    const quoted = await quotedGoods(longQuotationId)
    expect(page.head.data).toMatchObject({
      custname: 'Aloville Housewares Lda.',
      custid: 171,
      linker: 'Elena Costa',
      linkemail: expect.stringMatching(/^elena.*@/),
      pricetermid: 'EXW',
      exchangerate: 8.2314,
    })
    // Two digits mean a difference below 0.005, which leaves room for the rounding of 40 single
    // amounts.
    expect(page.head.data.contractmoney).toBeCloseTo(sumOf(quoted, 'amount'), 2)
    const [costs] = await load('common/cost', { bill_id: longQuotationId, module_id: 1600 })
    // Brings both sides to plain numbers, since a figure may be text on one side and a number on
    // the other.
    const agreed = ({ commrate, commamt, contractamt }: JsonMap = {}) =>
      [commrate, commamt, contractamt].map(Number)
    expect(agreed(blockOf(page, 'cost').recordsOf()[0])).toEqual(agreed(costs))
    // Beside the contact nothing else is imported: not the terms that the customer usually gets.
    const kinds = server.requests.filter(({ path }) => path === 'import/interface')
    // The log of requests is not emptied in this file, so it also holds those of the tests above.
    // Two entries in all mean that the definitions are cached after the first request. A test
    // placed further up that imports another kind would change this list.
    expect(kinds.map(({ body }) => body)).toEqual([
      { import_kind: 170002 },
      { import_kind: 170011 },
    ])

    await page.save()
    expect(overlay.content?.text).toBe('common.save_success')
    // A search for one record on the first page. The comparison of the goods below relies on the
    // contract just saved being the first hit.
    const [contract] = await load('sale/quick-query', {
      module_id: 1700,
      query_kind: 170001,
      value: 'Aloville',
      page_size: 1,
      page_index: 0,
    })
    const saved = await load('sale/product', { bill_id: Number(contract?.id) })
    // Content and order both have to match, row by row.
    expect(saved.map(essence)).toEqual(quoted.map(essence))
    // Each of the 40 rows needs a key of its own; a shared one would make the set smaller.
    expect(new Set(saved.map(({ recguid }) => recguid)).size).toBe(40)
    // Nobody has looked at the sums.
    const [sums] = await load('common/bill-sum-data', {
      bill_id: Number(contract?.id),
      module_id: 1700,
    })
    expect(Number(sums?.tqty)).toBe(sumOf(quoted, 'goodsnum'))
    const place = { module_id: 1700, catalog_id: 1700, bill_id: Number(contract?.id) }
    const files = await load('customize/attachment', { ...place, file_type: 1, is_third: false })
    expect(files.map(({ url }) => url)).toContain('/file/download/1/contract-terms')
  })

  test('takes only the chosen rows', async () => {
    const page = await open()
    const quoted = await quotedGoods(longQuotationId)
    // Three rows from the middle, at the indexes 5, 6 and 7. An import that ignored the choice or
    // counted from the start would bring other ones.
    const chosen = quoted.slice(5, 8)
    const rowIds = chosen.map(({ id }) => textOf(id))
    await runImport(page, 'head', '从报价单导入', { ids: [`${longQuotationId}`], rowIds })
    await vi.waitFor(() => expect(goodsOf(page).map(essence)).toEqual(chosen.map(essence)))
    // The money of the contract follows from the goods and is ready later than the rows are.
    await page.edited.engine?.finishCalculation()
    expect(page.head.data.contractmoney).toBeCloseTo(sumOf(chosen, 'amount'), 2)
  })

  test('takes only the rows when some are taken later; has each file once after a lost answer', async () => {
    const page = await open(fromQuotation)
    const count = blockOf(page, 'attachment').filesOf().length
    // With a single file or none, the check at the end could hardly tell files that are kept from
    // files that are saved twice.
    expect(count).toBeGreaterThan(1)
    const fees = blockOf(page, 'fee').recordsOf().length
    expect(fees).toBeGreaterThan(0)
    // Typed after the import, and different from what the quotation has. Taking more rows of the
    // same quotation must not overwrite them.
    const own = { remark: 'mine', exchangerate: 7.5 }
    for (const [name, value] of Object.entries(own))
      page.head.findFormField(name)?.enterValue(value)
    const [row] = await quotedGoods(longQuotationId)
    // This row is already among the 40. That is why the import asks first: no leaves 40, yes makes
    // 41.
    const source = { ids: [`${longQuotationId}`], rowIds: [textOf(row?.id)] }
    await answerImport('no', page, 'head', '从报价单导入', source)
    expect(goodsOf(page)).toHaveLength(40)
    const told = await answerImport('yes', page, 'head', '从报价单导入', source)
    expect(told).toEqual(['common.import_repeats'])
    expect(goodsOf(page)).toHaveLength(41)
    await page.edited.engine?.finishCalculation()
    expect(page.head.data).toMatchObject(own)
    // Fees belong to the quotation and not to its single rows, so a later row of the same
    // quotation brings none again.
    expect(blockOf(page, 'fee').recordsOf()).toHaveLength(fees)
    // The first save ends in an error for the page. The second one repeats it, and the stored
    // contract must still hold each file once.
    server.disturb('sale/save', { loseAnswer: true })
    await page.save()
    expect(overlay.content?.look).toBe('error')
    server.disturb('sale/save')
    await page.save()
    expect(page.bill.id).toBeGreaterThan(0)
    const place = { module_id: 1700, catalog_id: 1700, bill_id: page.bill.id }
    const files = await load('customize/attachment', { ...place, file_type: 1, is_third: false })
    expect(files).toHaveLength(count)
  })

  test('takes the fees of the first of several quotations, though the company hides them', async () => {
    // The model is shared by all pages of this module, so a change to its structure applies to
    // every contract opened until it is undone.
    const { structure } = await getOrCreateModuleModel(sale)
    const { fix_form } = isJsonMap(structure.sub) ? structure.sub : {}
    const fees = listMaps(fix_form).find(({ name }) => name === 'fee') ?? {}
    // Hidden and read-only is how the form is shown to the user. The import has to write the fees
    // all the same.
    Object.assign(fees, { edit_visible: '0', is_readonly: '1' })
    const page = await open()
    const ids = ['580', `${longQuotationId}`]
    await runImport(page, 'head', '从报价单导入', { ids })
    // Undone before anything is checked, so that a failing expectation does not leave the fees
    // hidden for the tests below.
    Object.assign(fees, { edit_visible: '1', is_readonly: '0' })
    const [first = [], second = []] = await Promise.all(
      ids.map((id) => load('common/fee', { bill_id: Number(id), module_id: 1600 })),
    )
    // The second quotation must have fees of its own; otherwise the count could not show that they
    // were left out.
    expect(second.length).toBeGreaterThan(0)
    await vi.waitFor(() => expect(blockOf(page, 'fee').recordsOf()).toHaveLength(first.length))
  })

  test('for its free sample alone pays no commission for the other goods', async () => {
    const quotations = server.store.recordsOf(quotation)
    const offer = quotations.find(579) ?? {}
    const [sample = {}, ...others] = quotations.rowsOf('product', offer)
    // The first row becomes a free sample, and the others keep their prices. Only the sample is
    // imported below.
    quotations.putRows('product', offer, [{ ...sample, price: 0, amount: 0 }, ...others])
    quotations.putRows('fee', offer, [])
    // The commission in the quotation must not be 0 already, or an amount copied from there would
    // pass for one that was worked out anew.
    expect(quotations.rowsOf('cost', offer)).not.toMatchObject([{ commamt: 0 }])
    const rowIds = [textOf(sample.id)]
    const page = await open({ source: { importKind: 170002, ids: [579], rowIds } })
    // The rate of 3 % is taken over, but the amount follows from the goods that came: 3 % of 0 is
    // 0.
    expect(blockOf(page, 'cost').recordsOf()).toMatchObject([{ commrate: 3, commamt: 0 }])
  })

  test('tells when something chosen is gone by now, and takes the rest', async () => {
    const [row] = await quotedGoods(longQuotationId)
    // One key that exists and one that does not. The same choice is tried on opening and from the
    // menu, and both have to bring one row and a message.
    const rowIds = [textOf(row?.id), '999999']
    const begun = await open({ source: { importKind: 170002, ids: [longQuotationId], rowIds } })
    expect(overlay.content?.text).toBe('common.import_missing')
    expect(goodsOf(begun)).toHaveLength(1)
    // Without this, the wait for the same text below would be met by the message of the first
    // import.
    overlay.hide()
    const page = await open()
    await runImport(page, 'head', '从报价单导入', { ids: [`${longQuotationId}`], rowIds })
    await vi.waitFor(() => expect(overlay.content?.text).toBe('common.import_missing'))
    expect(goodsOf(page)).toHaveLength(1)
  })
})

test('what belongs to goods comes below them, and what belonged to another product goes', async () => {
  const { structure } = await getOrCreateModuleModel(sale)
  const { fix_form, customize_table } = isJsonMap(structure.sub) ? structure.sub : {}
  const entry = listMaps(fix_form).find(({ name }) => name === 'product') ?? {}
  const inspection = listMaps(customize_table).find(({ id }) => id === 1711)
  const { sub } = entry
  // Puts attachments, parts and a table of the company below the goods. By default the structure
  // has them elsewhere, so the goods of this one page get three child blocks.
  entry.sub = {
    customize_form: ['attachment', 'product_parts'].map((name) => ({ customize_form: name })),
    customize_table: [{ ...inspection, show_mode: 2 }],
  }
  const page = await open()
  // The page has built its blocks by now, so the shared structure can be put back before later
  // tests use it.
  entry.sub = sub
  const detail = (await loadImportInterface(170002))?.below[0]
  const goods = blockOf(page, 'product')
  // The blocks are told apart by their type, and find takes the first of each. This gives the
  // attachments and the parts, since the table added by the company is looked up by its number
  // below.
  const [files, parts] = ['files', 'rows'].map((type) =>
    goods.childBlocks.find(({ kind }) => kind.type === type),
  )
  // Imports know a table that the company has added by its own number.
  const card = findBlock(goods.childBlocks, Number(inspection?.id))
  if (!detail || !files || !parts || !card) throw new Error('something lacks')
  // The writer works synchronously and cannot wait for a form, so it has to be there beforehand.
  await card.forms.load()
  // The check for existing values is on, to show that it looks at the rows of one owner: several
  // goods may have a part with the same code.
  const unique = { fixed: undefined, exists_check: true, same_check: false }
  // The definition writes the name of the owner's column as Owner, while the rows carry it in
  // lower case. The writer has to bring the two together.
  const below = (table: BillBlock, rows: JsonMap[], field = '') => ({
    detail: { ...detail, master_id_name: 'Owner' },
    table,
    mappings: field ? [{ ...unique, source: field, target: field }] : [],
    rows,
    below: [],
  })
  const mappings = await loadImportFields(detail)
  // Each call brings goods and, for each of them, a file, a part and a record of the added table.
  // The files come twice for each owner and once for an owner 9 that has no goods. So for 1 and 2
  // there are five source rows but two files in the end.
  const take = (writer: ImportWriter, ids: string[], accessory: string, place: string) =>
    writer.write({
      detail,
      table: goods,
      mappings,
      rows: ids.map((id) => ({ [detail.bill_id_name.toLowerCase()]: id })),
      below: [
        below(
          files,
          [...ids, ...ids, '9'].map((owner) => ({ owner, fileguid: accessory, filename: 'a.pdf' })),
        ),
        below(
          parts,
          ids.map((owner) => ({ owner, goodscode: accessory })),
          'goodscode',
        ),
        below(
          card,
          ids.map((owner) => ({ owner, place: place + owner })),
          'place',
        ),
      ],
    })
  // For each of the goods: the keys of its files, the codes of its parts and the places of its
  // records.
  const found = () =>
    goodsOf(page).map((row) => [
      files.filesOf(row).map(({ key }) => key),
      parts.recordsOf(row).map(({ goodscode }) => goodscode),
      card.recordsOf(row).map((record) => record.place),
    ])
  // Writing for the head adds goods: two rows from the first call, one more from the second. The
  // rows of the first call must keep what is below them.
  take(new ImportWriter(page.head), ['1', '2'], 'lid', 'Ningbo ')
  take(new ImportWriter(page.head), ['3'], 'box', 'Yiwu ')
  expect(found()).toEqual([
    [['lid'], ['lid'], ['Ningbo 1']],
    [['lid'], ['lid'], ['Ningbo 2']],
    [['box'], ['box'], ['Yiwu 3']],
  ])
  // Writing for one row replaces what is below it: the lid of the second row goes when the cap
  // comes, and the other goods are not touched.
  const [, second] = goods.table.rows.values()
  if (second) take(new ImportWriter(second), ['4'], 'cap', 'Wuxi ')
  expect(found()[1]).toEqual([['cap'], ['cap'], ['Wuxi 4']])
  // Counted over all owners: three of each, so what was replaced is really gone and not left
  // without an owner.
  expect([files.filesOf(), parts.recordsOf()].map(({ length }) => length)).toEqual([3, 3])
})

test('whoever fills a row with what another one has is told so', async () => {
  const goods = blockOf(await open(), 'product')
  const detail = (await loadImportInterface(170002))?.below[0]
  // The row under test is empty, and the other one already holds K1.
  const [row, other] = [goods.addRecord(), goods.addRecord({ goodscode: 'K1' })]
  if (!detail || !row || !other) throw new Error('something lacks')
  const name = 'goodscode'
  const mappings = [
    { source: name, target: name, fixed: undefined, exists_check: true, same_check: false },
  ]
  // A fresh writer for each choice, so that the notes are those of this choice alone. The code is
  // written in any case: a duplicate is told, not refused.
  const choose = (goodscode: string) => {
    const writer = new ImportWriter(row)
    writer.write({ detail, table: goods, mappings, rows: [{ goodscode }], below: [] })
    expect(row.data.goodscode).toBe(goodscode)
    return writer.notes
  }
  // Choosing K2 a second time meets the K2 in the same row, which does not count as a duplicate.
  expect([choose('K2'), choose('K2')]).toEqual([[], []])
  expect(choose('K1')).toEqual([expect.stringContaining('common.import_check_duplicate')])
})

test('a choice that comes with its caption is kept with its key', async () => {
  const { bill } = await open()
  const detail = await loadImportInterface(170002)
  // Two entries share the caption North and differ by country, with the keys NL-N and DE-N. The
  // caption alone does not decide between them.
  const entry = (filter: string) => ({ key: `${filter}-N`, value: 'North', filter })
  const ports = await dictionaryCache().loadDictionary('DictHaven')
  if (!detail || !ports) throw new Error('something lacks')
  // Placed before the known items and with NL first, so that a search which ignored the country
  // would give NL-N.
  ports.setItems([entry('NL'), entry('DE'), ...ports.items])
  // The parent field ties the port to the country of the same row, which is what makes a caption
  // unambiguous.
  const choice = { sys_type: 'nvarchar', dict_name: 'DictHaven', parent_field_name: 'country' }
  const row = new RecordRowModel(7, 1)
  row.rebuildFormFields({
    definitions: parseFieldDefinitions([
      { ...choice, field_name: 'port' },
      { sys_type: 'nvarchar', field_name: 'country' },
    ]),
    data: { port: 'North', country: 'NL' },
  })
  // The port is mapped before the country on purpose of the check: its caption can be resolved
  // only with the country of the new data, not with the one still in the row.
  const mappings = ['port', 'country'].map((name) => ({
    source: name,
    target: name,
    fixed: undefined,
    exists_check: false,
    same_check: false,
  }))
  const take = (country: string, port: string) => {
    const rows = [{ country, port }]
    new ImportWriter(row).write({ detail, table: bill, mappings, rows, below: [] })
    return row.data.port
  }
  // The row still has NL before this call. DE-N shows that North was looked up under the new
  // country.
  expect(take('DE', 'North')).toBe('DE-N')
  // A value that is already a key stays as it is.
  expect(take('NL', 'NL-N')).toBe('NL-N')
  // A text that no entry knows is kept as text instead of being lost.
  expect(take('DE', 'Elsewhere')).toBe('Elsewhere')
  // The data began with North and NL. The loaded value is the key found for them, and later
  // imports do not touch it.
  expect(row.loadedValues.get('port')).toBe('NL-N')
})

test('an import finds its table by the number of the server, and by that of the list it stands in', async () => {
  const movements = await getOrCreateModuleModel(movement)
  const stocktakes = await getOrCreateModuleModel(counting)
  const { sub } = stocktakes.structure
  const [goods = {}] = isJsonMap(sub) ? listMaps(sub.fix_form) : []
  // In the first case the number belongs to the bill itself, in the second to the goods below it,
  // so the search has to reach both levels.
  for (const { model, form, listed } of [
    { model: movements, form: movements.structure, listed: 635101 },
    { model: stocktakes, form: goods, listed: 636102 },
  ]) {
    const { catalog_id } = form
    // A number of its own for the server's side, so that it cannot agree with the listed one by
    // chance. It is put back at the end of the round, as the model is shared.
    form.catalog_id = 77
    const bill = new Bill(model, -1)
    const isFound = (dest_table_catalog_id: number) =>
      findImportTargetTable(bill, { dest_table_catalog_id }) ===
      (form === goods ? bill.blocks[0] : bill)
    // Found by 77 from the structure and by the listed number; 78 belongs to neither and must not
    // lead to the expected table.
    expect([isFound(77), isFound(listed), isFound(78)]).toEqual([true, true, false])
    form.catalog_id = catalog_id
  }
})

test('nothing opens any more for whoever has stopped waiting for it', async () => {
  const page = await open()
  // A cached definition would be answered without a request, and then there would be nothing to
  // hold back below.
  currentSession().cache.clearExpiringCache()
  openPage.mockClear()
  // Holds the answer back until the returned function is called. The run below returns all the
  // same, since the action does not wait for it.
  const answer = server.hold('import/interface')
  await runImport(page, 'head', '从报价单导入')
  const isStoppable = () => expect(overlay.content?.cancel).toBeTruthy()
  await vi.waitFor(isStoppable)
  // First the user gives up, then the answer arrives. In the other order the page could open
  // rightfully.
  overlay.content?.cancel?.()
  answer()
  // That something does not happen cannot be waited for. These 50 ms give the late answer time to
  // open the page if it were going to.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(openPage).not.toHaveBeenCalled()
})

test('a part with room for one record gets no second one', async () => {
  const page = await open()
  const costs = blockOf(page, 'cost')
  // A new contract already has its cost record. It is taken out so that both source rows compete
  // for an empty place.
  costs.removeRecords(...costs.table.rows.keys())
  const detail = await loadImportInterface(170002)
  if (!detail) throw new Error('no such import')
  const mappings = [
    {
      source: 'rate',
      target: 'commrate',
      fixed: undefined,
      exists_check: false,
      same_check: false,
    },
  ]
  // The first row wins: 3 is written, and 5 finds no room and is dropped.
  const rows = [{ rate: 3 }, { rate: 5 }]
  new ImportWriter(page.head).write({ detail, table: costs, mappings, rows, below: [] })
  expect(costs.recordsOf()).toMatchObject([{ commrate: 3 }])
  // The block has to count as changed, since the record came from an import and not from the
  // keyboard.
  expect(costs.isModified).toBe(true)
})

test('photos of one name all come, also where the server tells no sizes', async () => {
  const page = await open()
  const detail = await loadImportInterface(170002)
  if (!detail) throw new Error('no such import')
  const table = blockOf(page, 'attachment')
  // All three have the same file name and none has a size, so only the key can tell them apart.
  // The third repeats the first and is dropped, which leaves two.
  const rows = ['one', 'other', 'one'].map((fileguid) => ({ fileguid, filename: 'image.jpg' }))
  new ImportWriter(page.head).write({ detail, table, mappings: [], rows, below: [] })
  expect(table.filesOf().map(({ key }) => key)).toEqual(['one', 'other'])
})

// Missing rows are counted against the chosen key 7. A key padded with blanks still counts as 7, a
// row that names no key is not held against the choice, and an empty answer counts 1.
test.each([
  ['filled up with blanks', [{ key: '7  ' }], 0],
  ['not told', [{}], 0],
  ['gone', [], 1],
])('a record whose key is %s', async (_what, rows, missing) => {
  const detail = await loadImportInterface(170002)
  if (!detail) throw new Error('no such import')
  const { bill } = await open()
  // The column is defined as Key, while the rows carry it in lower case.
  const found = { detail: { ...detail, bill_id_name: 'Key' }, table: bill, mappings: [], rows }
  expect(countMissingRows({ ...found, below: [] }, { ids: ['7'] })).toBe(missing)
})

describe('goods that another import brings', () => {
  /** Lets an import leave its goods to another one, as companies set it up. */
  async function feedGoods(import_kind: number, feeding: number) {
    // Reads the raw answer, because it is served again below with one part changed.
    const map = await currentSession().loadData('import/interface', { data: { import_kind } })
    const [goods = {}] = listMaps(map?.sub_import_interface)
    const sub_import_interface = [{ ...goods, table_uses: 1 }]
    // Two definitions belong together: the one that leaves its goods to another, and the one that
    // brings them, made here from the same goods part under its own number.
    for (const [kind, result] of [
      [import_kind, { ...map, sub_import_interface }],
      [feeding, { ...goods, import_kind: feeding }],
    ] as const) {
      // The made-up answer has to be in place for one load at a time, since the path is the same
      // for both kinds.
      server.disturb('import/interface', { body: JSON.stringify({ err_code: 0, result }) })
      // Loading puts the definition into the cache. The import that the test runs afterwards takes
      // it from there, although the path gives ordinary answers again.
      await loadImportInterface(kind)
    }
    server.disturb('import/interface')
  }

  test('are those that a task is for', async () => {
    const contract = server.store.recordsOf(contractsOfServer).all.at(-1)
    const source = { importKind: 180104, ids: [Number(contract?.id)] }
    // Opens a new task for the same contract, once for each kind of goods, and answers the codes
    // in their order.
    const codesFor = async (kind: string) => {
      const page = await open({ kind, source }, 'ready', { module: task })
      return goodsOf(page).map(({ goodscode }) => textOf(goodscode))
    }
    const products = await codesFor('product')
    // With no products at all, the comparison below would hold for two empty lists.
    expect(products).not.toEqual([])
    // Each product needs its box, so K1 among the products means K1-BOX among the accessories, at
    // the same position.
    expect(await codesFor('accessory')).toEqual(products.map((code) => `${code}-BOX`))
  })

  test('follow from what the bill is made from', async () => {
    await feedGoods(210106, 210101)
    const source = { importKind: 210106, ids: [1] }
    const page = await open({ kind: 'product', source }, 'ready', { module: purchase })
    const sold = await load('sale/product', { bill_id: 1 })
    // The source of the page names one kind, and the goods come through the other one that feeds
    // it. They must still be all the goods of that contract.
    expect(goodsOf(page).map(({ goodscode }) => goodscode)).toEqual(
      sold.map(({ goodscode }) => goodscode),
    )
    expect(page.head.data.billtype).toBe(0)
  })

  test('of the wrong task make room for those of another one', async () => {
    const page = await open({ kind: 'product' }, 'ready', { module: purchase })
    const { imports } = page.edited
    await imports.offers.load(page.bill)
    // Worked out anew at each call, since the offers depend on what the bill holds at that moment.
    const titles = () => imports.buildImportMenuItems(page.bill).map(({ title }) => title)
    const offered = titles()
    const source = { ids: ['657'], rowIds: [] }
    await runImport(page, 'head', '从任务单导入', source)
    await vi.waitFor(() => expect(goodsOf(page)).not.toEqual([]))
    // Once goods have come from a task, this entry is no longer offered. With the goods gone, the
    // list is the same as at the start, so a wrong choice can be corrected.
    expect(titles()).not.toContain('从任务单导入')
    const { table } = blockOf(page, 'product')
    table.removeListRow(...table.rows.keys())
    expect(titles()).toEqual(offered)
  })

  test('are accessories for whoever buys these', async () => {
    await feedGoods(210117, 210104)
    const source = { importKind: 210117, ids: [1] }
    const page = await open({ kind: 'accessory', source }, 'ready', { module: purchase })
    expect(goodsOf(page)).not.toEqual([])
  })

  test('may be none, which is told', async () => {
    await feedGoods(180104, 180103)
    // A successful answer with no rows. It has to be told differently from a failed request, and
    // it does not stop the page from getting ready.
    const noPlan = { body: JSON.stringify({ err_code: 0, result: [] }) }
    server.disturb('common/contract-parts-plan', noPlan)
    const source = { importKind: 180104, ids: [1] }
    const page = await open({ kind: 'accessory', source }, 'ready', { module: task })
    // The head comes from another definition than the goods, so the customer is there although
    // there are no goods.
    expect(page.head.data.custname).toBeTruthy()
    expect(goodsOf(page)).toEqual([])
    expect(overlay.snackBar).toContain('common.import_nothing')
  })
})

test('a bill tells why it has no goods if other ones have them all', async () => {
  const contracts = server.store.recordsOf(contractsOfServer)
  const leftOf = server.store.leftBy([1801, 2000])
  // Looks for a contract of whose goods nothing is left for another bill of these kinds.
  const planned = contracts.all.find((one) => !leftOf(contracts.rowsOf('product', one)).length)
  const source = { importKind: 200005, ids: [Number(planned?.id)] }
  const page = await open({ kind: 'self', source }, 'ready', { module: production })
  // The head names the contract nevertheless, so an empty list of goods needs the message below to
  // be understood.
  expect(page.head.data.contractno).toBe(planned?.contractno)
  expect(goodsOf(page)).toEqual([])
  expect(overlay.snackBar).toContain('common.import_nothing')
})

test('goods of several quotations are added, and none of them twice', async () => {
  const page = await open()
  const ids = ['579', '580']
  // Both lists one after the other, in the order in which the ids are chosen. The goods in the
  // contract have to follow it.
  const quoted = (await Promise.all(ids.map((id) => quotedGoods(Number(id))))).flat()
  await page.edited.imports.offers.load(page.bill)
  // They are for two customers, in two currencies.
  await answerImport('yes', page, 'product', '仅导入报价单货品', { ids })
  expect(goodsOf(page).map(essence)).toEqual(quoted.map(essence))
  // All rows of this quotation are in already. They are left out with a message and without a
  // question, and the count stays the same.
  await runImport(page, 'product', '仅导入报价单货品', { ids: ['579'] })
  await vi.waitFor(() => expect(overlay.snackBar).toContain('common.import_check_duplicate'))
  expect(goodsOf(page)).toHaveLength(quoted.length)
  // The contract itself still has nothing from there.
  await answerImport('yes', page, 'head', '从报价单导入', { ids: ['580'] })
  expect(page.head.data.custname).toBeTruthy()
})

describe('a second quotation', () => {
  // This quotation brings seven goods, a number on which later expectations in this group rest.
  const fromFirst = { source: { importKind: 170002, ids: [595] } }
  const feesOf = (page: BillEditPage) => blockOf(page, 'fee').recordsOf()
  const quotedFees = (bill_id: number) => load('common/fee', { bill_id, module_id: 1600 })
  const amounts = (fees: readonly JsonMap[]) => fees.map(({ amount }) => amount)
  // Takes out all goods and then has the bill drop what came with them. The yes is there in case
  // that needs a question. The reset at the end removes an unused answer and the recorded calls,
  // so tests can count questions from here on.
  const clear = async (page: BillEditPage) => {
    const goods = blockOf(page, 'product')
    goods.removeRecords(...goods.table.rows.keys())
    vi.mocked(showConfirmDialog).mockResolvedValueOnce('yes')
    await page.edited.imports.sources.follow(page.bill)
    vi.mocked(showConfirmDialog).mockReset()
  }

  // The goods alone leave the contract with the customer whom it is for.
  test.each([
    ['head', 'common.import_replaces', '从报价单导入'],
    ['product', 'common.import_differs', '仅导入报价单货品'],
  ] as const)(
    'of somebody else in another currency comes into the %s only after a question: %s',
    async (table, question, entry) => {
      // The dialog shows only translation keys in tests. The values filled into a text can be seen
      // only in the calls to the translation, and these are cleared of what earlier tests have
      // left.
      const captions = vi.spyOn(translations, 'translateKey').mockClear()
      const page = await open(fromFirst)
      const costs = { ...blockOf(page, 'cost').recordsOf()[0] }
      // Copies of head and goods, taken before the question, so that a change made in place would
      // show up after the no.
      const before = [{ ...page.head.data }, [...goodsOf(page)], amounts(feesOf(page))]
      await page.edited.imports.offers.load(page.bill)
      await answerImport('no', page, table, entry, { ids: ['596'] })
      const told = captions.mock.calls.filter(([key]) => key === question)
      // Each entry is the caption, then the value in the contract, then the one the quotation
      // brings.
      const sides = [
        ['客户', 'Organia Home A/S', 'Rosneson Living S.A. de C.V.'],
        ['币种', 'EUR', 'USD'],
      ]
      expect(told.map(([, ...texts]) => texts)).toEqual(sides)
      expect([{ ...page.head.data }, goodsOf(page), amounts(feesOf(page))]).toEqual(before)
      expect(blockOf(page, 'cost').recordsOf()).toEqual([costs])
      await answerImport('yes', page, table, entry, { ids: ['596'] })
      // Seven goods of the first quotation and four of the second.
      expect(goodsOf(page)).toHaveLength(11)
    },
  )

  test('has the question also where the contract has a currency, but no goods yet', async () => {
    const page = await open()
    // Only the currency is set. The contract has no customer yet, so a single difference is told
    // and not two.
    const { moneykindid } = server.store.recordsOf(quotation).find(595) ?? {}
    page.head.findFormField('moneykindid')?.setFormFieldValue(moneykindid)
    await page.edited.imports.offers.load(page.bill)
    const told = await answerImport('no', page, 'product', '仅导入报价单货品', { ids: ['596'] })
    expect([told, goodsOf(page)]).toEqual([['common.import_differs'], []])
  })

  test('fits the goods of the first one where the contract itself has no currency yet', async () => {
    const page = await open()
    await page.edited.imports.offers.load(page.bill)
    // The contract has neither customer nor currency, but the two quotations differ from each
    // other in both. That makes two notes, and after the no nothing is written, not even the goods
    // of the first one.
    const both = await answerImport('no', page, 'product', '仅导入报价单货品', {
      ids: ['595', '596'],
    })
    expect([both?.length, goodsOf(page), page.head.data.moneykindid]).toEqual([2, [], undefined])
    // A single quotation has nothing to differ from, so this runs without a question.
    await runImport(page, 'product', '仅导入报价单货品', { ids: ['595'] })
    await vi.waitFor(() => expect(goodsOf(page)).toHaveLength(7))
    // The exchange rate follows from the currency and comes later than the goods.
    await page.head.settle()
    expect(page.head.data).toMatchObject({ moneykindid: '3', exchangerate: 8.2314 })
    // Now the goods of the first quotation have given the contract its currency. The customer is
    // still open, as goods alone do not bring one, so one difference remains.
    const told = await answerImport('no', page, 'product', '仅导入报价单货品', { ids: ['596'] })
    expect([told, goodsOf(page).length]).toEqual([['common.import_differs'], 7])
  })

  test('has it also where both are chosen at once', async () => {
    const page = await open()
    // map also passes an index, which quotedGoods ignores because it takes one parameter.
    const goods = (await Promise.all([595, 596].map(quotedGoods))).flat()
    const source = { ids: ['595', '596'], rowIds: goods.map(({ id }) => textOf(id)) }
    // Here the rows are chosen singly and the import is that of the head, and the two differences
    // are still found before anything is written.
    const told = await answerImport('no', page, 'head', '从报价单导入', source)
    expect([told?.length, goodsOf(page), page.head.data.custname]).toEqual([2, [], undefined])
  })

  // The same pair in both orders. The contract keeps the rate it was made with: 7.5 where the
  // discounted quotation comes first, 0 where it comes second.
  test.each([
    { first: 587, second: 590, discountrate: 7.5 },
    { first: 590, second: 587, discountrate: 0 },
  ])(
    'replaces no discount, and gives the other goods none, without a question: $discountrate %',
    async ({ first, second, discountrate }) => {
      const quotations = server.store.recordsOf(quotation)
      const discounted = quotations.find(587) ?? {}
      const costs = quotations.rowsOf('cost', discounted)
      // The store keeps this change, so the second case finds the same discount as the first.
      quotations.putRows(
        'cost',
        discounted,
        costs.map((row) => ({ ...row, discountrate: 7.5 })),
      )
      const page = await open({ source: { importKind: 170002, ids: [first] } })
      const told = await answerImport('no', page, 'head', '从报价单导入', { ids: [`${second}`] })
      expect(told).toEqual(['common.import_replaces'])
      expect(blockOf(page, 'cost').recordsOf()).toMatchObject([{ discountrate }])
    },
  )

  // Terms agreed as sums: a discount of 20 under type 3, and a commission of 12. The sums of two
  // such quotations can be added up, unlike rates.
  const byHand = { caldiscounttype: 3, discountamt: 20, commamt: 12, commrate: 3, discountrate: 0 }
  const nothing = { discountamt: 0, commamt: 0 }
  const agreedNothing = { ...nothing, caldiscounttype: 0, commrate: 0, discountrate: 0 }
  /** A contract from the first of two quotations for the same customer. `costs`: those of the second. */
  async function openFirstOfTwo(costs: typeof byHand, costsOfFirst = byHand) {
    // The second quotation gets the customer and the currency of the first. So no question arises
    // from these, and what is asked in the tests below is about costs alone.
    const quotations = server.store.recordsOf(quotation)
    const [first = {}, other = {}] = [592, 593].map((id) => quotations.find(id))
    const { _custname, custname, custid, moneykindid } = first
    quotations.put({ ...other, _custname, custname, custid, moneykindid })
    for (const [bill, own] of [
      [first, costsOfFirst],
      [other, costs],
    ] as const) {
      const [row] = quotations.rowsOf('cost', bill)
      // The cost row keeps its other fields; only the terms given by the test replace its own.
      quotations.putRows('cost', bill, [{ ...row, ...own }])
    }
    return open({ source: { importKind: 170002, ids: [592] } })
  }

  // Sums add up: 20 and 20 give 40, 12 and 12 give 24. A quotation with no terms leaves 20 and 12
  // as they are. A rate of 5 against an agreed sum would replace it, so this is asked first, and
  // the no keeps the sum.
  test.each([
    { first: byHand, costs: byHand, discountamt: 40, commamt: 24 },
    { costs: agreedNothing, discountamt: 20, commamt: 12 },
    { costs: { ...agreedNothing, discountrate: 5 }, isAsked: true, discountamt: 20, commamt: 12 },
    // Others have brought the whole sum, and the rates are the same.
    {
      first: { ...byHand, ...nothing, discountrate: 5 },
      costs: { ...agreedNothing, commrate: 3, discountrate: 5 },
      isAsked: true,
      ...nothing,
    },
  ])(
    'adds its discount and commission by sum, and asks before they follow from rates: %j',
    async ({ first, costs, isAsked = false, ...expected }) => {
      const page = await openFirstOfTwo(costs, first)
      const count = goodsOf(page).length
      // Queued in every case. The number of calls below tells whether the question was really
      // asked.
      vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
      // Goes straight to the import by its kind, without menu and picker.
      await page.edited.imports.importRecords(170002, { ids: ['593'] })
      await finishImport(page)
      expect(showConfirmDialog).toHaveBeenCalledTimes(isAsked ? 1 : 0)
      // Goods are added exactly where nothing was asked, because the answer to each question here
      // is no.
      expect(goodsOf(page).length > count).toBe(!isAsked)
      expect(blockOf(page, 'cost').recordsOf()).toMatchObject([expected])
    },
  )

  test('tells its rates before they replace a sum, and no amount: that follows from all goods', async () => {
    // A rate together with an amount. The amount of 30 must not be named in the question, since it
    // is worked out from the rate and all goods of the contract.
    const byRate = { ...agreedNothing, discountrate: 5, discountamt: 30 }
    const page = await openFirstOfTwo(byRate)
    const captions = vi.spyOn(translations, 'translateKey').mockClear()
    vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
    await page.edited.imports.importRecords(170002, { ids: ['593'] })
    const told = captions.mock.calls.filter(([key]) => key === 'common.import_replaces')
    // Discount rate, commission rate and kind of discount, in the order in which they are told;
    // the discount amount is not among them.
    expect(told.map(([, label]) => label)).toEqual(['折扣率(%)', '佣金率(%)', '折扣方式'])
  })

  // A rate of 4 typed by the user leaves the sums to add up: 20 and 20 give 40. A typed discount
  // of 25 is the new base: 25 and 20 give 45. The commission is 24 in both cases.
  test.each([
    { name: 'commrate', own: 4, discountamt: 40 },
    { name: 'discountamt', own: 25, discountamt: 45 },
  ])('adds its sums also to costs of which the user has changed the $name', async (changed) => {
    const { name, own, discountamt } = changed
    const page = await openFirstOfTwo(byHand)
    const [card] = blockOf(page, 'cost').table.rows.values()
    card?.findFormField(name)?.enterText(`${own}`)
    await page.edited.imports.importRecords(170002, { ids: ['593'] })
    // Where the changed field is the discount itself, the later key replaces the earlier one, so
    // 45 is expected and not 25.
    expect(card?.data).toMatchObject({ [name]: own, discountamt, commamt: 24 })
  })

  const ownSums = { discountamt: 30, commamt: 5 }
  const ownRates = { ...agreedNothing, discountrate: 5 }
  // With the goods cleared, the sums of the first quotation are gone and those of the second stand
  // alone: 30 and 5, not 50 and 17. Rates instead would make a typed 25 ineffective, so this is
  // asked, and the no keeps it.
  test.each([
    { name: 'commmoneyone', isCleared: true, costs: ownSums, expected: ownSums },
    { name: 'discountamt', isCleared: true, costs: ownRates, isAsked: true },
    { name: 'commmoneyone', isCleared: false, costs: ownRates, isAsked: true },
  ])(
    'brings its terms beside what the user has written, or asks before that no longer counts: %j',
    async ({ name, isCleared, costs, isAsked = false, expected = { [name]: 25 } }) => {
      const page = await openFirstOfTwo({ ...byHand, ...costs })
      const [card] = blockOf(page, 'cost').table.rows.values()
      card?.findFormField(name)?.enterText('25')
      // The user writes first and the goods go afterwards, so this also shows that clearing leaves
      // a typed value alone. The next test does it the other way round.
      if (isCleared) await clear(page)
      vi.mocked(showConfirmDialog).mockClear().mockResolvedValueOnce('no')
      await page.edited.imports.importRecords(170002, { ids: ['593'] })
      await finishImport(page)
      expect(showConfirmDialog).toHaveBeenCalledTimes(isAsked ? 1 : 0)
      expect(card?.data).toMatchObject({ [name]: 25, ...expected })
    },
  )

  const both = { caldiscounttype: 0, discountrate: 5 }
  const none = { ...both, discountrate: 0 }
  // A discount of 5 % is to count even if the user has chosen type 3. After clearing it is taken
  // without a question; with the first goods still there it is asked. A quotation without a
  // discount leaves the typed 25 in place.
  test.each([
    { name: 'caldiscounttype', own: 3, isCleared: true, costs: both, expected: both },
    {
      name: 'caldiscounttype',
      own: 3,
      isCleared: false,
      costs: both,
      isAsked: true,
      expected: both,
    },
    { name: 'discountamt', own: 25, isCleared: true, costs: none, expected: { discountamt: 25 } },
  ])(
    'has its discount counted however the user had chosen, and takes none away: %j',
    async ({ name, own, isCleared, costs, isAsked = false, expected }) => {
      const page = await openFirstOfTwo({ ...byHand, ...agreedNothing, ...costs })
      const [card] = blockOf(page, 'cost').table.rows.values()
      // Cleared before the user writes, so his choice stands in a contract that has no goods.
      if (isCleared) await clear(page)
      card?.findFormField(name)?.enterValue(own)
      vi.mocked(showConfirmDialog).mockClear().mockResolvedValueOnce('yes')
      await page.edited.imports.importRecords(170002, { ids: ['593'] })
      await finishImport(page)
      expect(showConfirmDialog).toHaveBeenCalledTimes(isAsked ? 1 : 0)
      expect(card?.data).toMatchObject(expected)
      // However the discount is counted, as 5 % of the goods or as the typed 25, it must not end
      // at 0.
      expect(card?.data.discountamt).toBeGreaterThan(0)
    },
  )

  test('adds its sums once, however often its goods are taken out and come back', async () => {
    const page = await openFirstOfTwo(byHand)
    const goods = blockOf(page, 'product')
    // The rows of the first quotation, remembered by their keys, so that each round takes out only
    // what it has brought.
    const own = new Set(goods.table.rows.keys())
    for (const id of ['593', '592', '593']) {
      await page.edited.imports.importRecords(170002, { ids: [id] })
      await finishImport(page)
      goods.removeRecords(...[...goods.table.rows.keys()].filter((row) => !own.has(row)))
      // After each round it is 20 and 20, 12 and 12. Without a memory of what a quotation has
      // already given, the third round would reach 60 or more.
      expect(blockOf(page, 'cost').recordsOf()).toMatchObject([{ discountamt: 40, commamt: 24 }])
    }
    const [card] = blockOf(page, 'cost').table.rows.values()
    card?.findFormField('discountamt')?.enterText('35')
    await page.edited.imports.importRecords(170002, { ids: ['593'] })
    // The typed sum is the last word: the second quotation has given its 20 before, so the result
    // is 35 and not 55.
    expect(card?.data.discountamt).toBe(35)
  })

  test('finds what it has left in a contract that was saved or copied without its goods', async () => {
    const begun = await openFirstOfTwo(byHand)
    const own = goodsOf(begun).length
    // What the user copies here is his own.
    const theirs = await quotedFees(593)
    // A fee that looks like one of the second quotation but was added by the user. The count below
    // is the old one plus all fees of that quotation, so the copy must not be taken for one of
    // them.
    blockOf(begun, 'fee').addCopy({ ...theirs[0], recguid: '' })
    const count = feesOf(begun).length
    await begun.edited.imports.importRecords(170002, { ids: ['593'] })
    const fees = amounts(feesOf(begun))
    expect(fees).toHaveLength(count + theirs.length)
    const contracts = server.store.recordsOf(contractsOfServer)
    // Opens the contract last added to the store, which is the one that this test has saved.
    const openStored = (options?: BillEditRouteArgs['options']) =>
      open(options, 'ready', { id: Number(contracts.all.at(-1)?.id) })
    /** Saves it without the first of its goods, and opens it again. */
    const reopen = async (page: BillEditPage, count = 0) => {
      // Takes the first rows in their order. A count of 0 removes none, which makes it a plain
      // save.
      const goods = blockOf(page, 'product')
      goods.removeRecords(...[...goods.table.rows.keys()].slice(0, count))
      await page.save()
      return openStored()
    }
    // The inner call saves the contract with all goods. The outer one then takes out the rows of
    // the first quotation, which stand at the beginning, and saves again.
    const others = await reopen(await reopen(begun), own)
    await others.edited.imports.importRecords(170002, { ids: ['592'] })
    // Another quotation can just as well bring the same ones.
    expect(showConfirmDialog).not.toHaveBeenCalled()
    // The fees are found to be there and are told without a question, and the terms that differ
    // are only mentioned.
    const told = ['common.import_replaces', 'common.import_replaces', 'common.import_there']
    expect(overlay.snackBar.split('\n')).toEqual(told)

    // The goods just imported into the other page were not saved. The stored contract still has
    // those of the second quotation alone, which are all goods less the first ones, and these go
    // now.
    const emptied = await reopen(await openStored(), goodsOf(begun).length - own)
    // Stays in force for all imports of the loops below; the clean-up after the test removes it.
    vi.mocked(showConfirmDialog).mockResolvedValue('yes')
    // The same has to hold for the contract without goods and for a copy of it, whose records are
    // new. Both imports together give the fees as before and the sums 40 and 24, none of them
    // doubled.
    for (const page of [emptied, await openStored({ copy: true })]) {
      for (const id of ['592', '593']) {
        await page.edited.imports.importRecords(170002, { ids: [id] })
      }
      expect(amounts(feesOf(page))).toEqual(fees)
      expect(blockOf(page, 'cost').recordsOf()).toMatchObject([{ discountamt: 40, commamt: 24 }])
    }
  })

  test('or a first one replaces nothing that was written in the new contract without a question', async () => {
    const page = await open()
    // Written by the user before any import, like the discount rate below. The remark is still
    // there after the yes, while the customer is taken over.
    page.head.findFormField('remark')?.enterText('mine')
    const [costs] = blockOf(page, 'cost').table.rows.values()
    costs?.findFormField('discountrate')?.enterText('5')
    const told = await answerImport('yes', page, 'head', '从报价单导入', { ids: ['595'] })
    expect(told).toEqual(['common.import_replaces'])
    expect(page.head.data).toMatchObject({ custname: 'Organia Home A/S', remark: 'mine' })
  })

  test('of the same customer leaves a contract what was agreed for it', async () => {
    const begun = await open(fromFirst)
    begun.head.findFormField('remark')?.enterText('mine')
    // A price of 0 is an agreement too. It must not be mistaken for a price still to be filled in
    // when other goods arrive.
    const [free] = blockOf(begun, 'product').table.rows.values()
    free?.findFormField('price')?.enterText('0')
    await begun.save()
    expect(overlay.content?.text).toBe('common.save_success')
    const stored = server.store.recordsOf(contractsOfServer).all.at(-1)
    const quotations = server.store.recordsOf(quotation)
    // The other quotation gets the same customer and currency, so that remark and price terms are
    // the differences that remain and no question arises.
    const { _custname, custname, custid, moneykindid } = quotations.find(595) ?? {}
    const other = { remark: 'theirs', pricetermid: '9', _custname, custname, custid, moneykindid }
    quotations.put({ ...quotations.find(594), ...other })
    const page = await open(undefined, 'ready', { id: Number(stored?.id) })
    const { pricetermid } = page.head.data
    // Once for the stored contract and once for a fresh one from the first quotation. Both keep
    // the price terms they have.
    for (const contract of [page, await open(fromFirst)]) {
      await runImport(contract, 'head', '从报价单导入', { ids: ['594'] })
      // Seven goods are there from the first quotation, so more than seven means that the second
      // one has arrived.
      await vi.waitFor(() => expect(goodsOf(contract).length).toBeGreaterThan(7))
      await finishImport(contract)
      expect(contract.head.data.pricetermid).toBe(pricetermid)
    }
    expect(page.head.data.remark).toBe('mine')
    expect(goodsOf(page)[0]?.price).toBe(0)
  })

  test('of a contract that is for somebody else by now asks as well', async () => {
    const page = await open(fromFirst)
    await choose(page.head, 'custname', 'Istafield')
    // The new customer brings data of his own, and the import is to compare with these and not
    // with a state in between.
    await page.head.settle()
    // A row that the contract already has, so the repeated goods are told besides the two
    // differences in customer and currency.
    const [row] = await quotedGoods(595)
    const source = { ids: ['595'], rowIds: [textOf(row?.id)] }
    const told = await answerImport('no', page, 'head', '从报价单导入', source)
    expect(told).toEqual([
      'common.import_differs',
      'common.import_differs',
      'common.import_repeats',
    ])
  })

  test('is none if a stored contract gets the goods of its own once more', async () => {
    const begun = await open(fromFirst)
    await begun.save()
    expect(overlay.content?.text).toBe('common.save_success')
    const stored = server.store.recordsOf(contractsOfServer).all.at(-1)
    const page = await open(undefined, 'ready', { id: Number(stored?.id) })
    const fees = amounts(feesOf(page))
    expect(fees).not.toEqual([])
    // A rate typed into the stored contract. It has to survive the clearing and the new import,
    // though the quotation has another one.
    page.head.findFormField('exchangerate')?.enterValue(7.5)
    const captions = vi.spyOn(translations, 'translateKey')
    await clear(page)
    // Nobody knows what of the fees was for them.
    await vi.waitFor(() => expect(overlay.content?.text).toBe('common.sums_to_check'))
    await runImport(page, 'head', '从报价单导入', { ids: ['595'] })
    await vi.waitFor(() => expect(goodsOf(page)).toHaveLength(7))
    // The fees are those of before: they were not taken away with the goods, and so they must not
    // come a second time.
    expect([page.head.data.exchangerate, amounts(feesOf(page))]).toEqual([7.5, fees])
    expect(showConfirmDialog).not.toHaveBeenCalled()
    expect(captions).toHaveBeenCalledWith('common.import_after_saving')

    // The next expectation waits for the same text and would otherwise find the old one.
    overlay.hide()
    // A copy does not know either which fees belonged to the goods, and has to give the same hint.
    await clear(await open({ copy: true }, 'ready', { id: Number(stored?.id) }))
    await vi.waitFor(() => expect(overlay.content?.text).toBe('common.sums_to_check'))
  })

  test('takes the place of the one whose goods were cleared, but of nothing that was written since', async () => {
    const page = await open({ source: { importKind: 170002, ids: [596] } })
    // A fee of the user's own. It must outlast the clearing, while the fees of the quotation go
    // with its goods.
    blockOf(page, 'fee').addRecord({ chargetype: 303, amount: 5 })
    page.head.findFormField('remark')?.enterText('mine')
    const files = blockOf(page, 'attachment').filesOf().length
    await clear(page)
    await runImport(page, 'head', '从报价单导入', { ids: ['595'] })
    await vi.waitFor(() => expect(goodsOf(page)).toHaveLength(7))
    await finishImport(page)
    expect(page.head.data).toMatchObject({ custname: 'Organia Home A/S', remark: 'mine' })
    // The own fee comes first, then those of the new quotation; none of the one before is left.
    expect(amounts(feesOf(page))).toEqual([5, ...amounts(await quotedFees(595))])
    // The number of files is the same as with the first quotation, so they have not piled up.
    expect(blockOf(page, 'attachment').filesOf()).toHaveLength(files)

    // The same once more brings only its goods.
    blockOf(page, 'cost')
      .table.rows.values()
      .next()
      .value?.findFormField('discountrate')
      ?.enterText('7')
    // The same quotation leaves and comes back. Its fees must not double, and the rate of 7 that
    // was typed since stays.
    await clear(page)
    await runImport(page, 'head', '从报价单导入', { ids: ['595'] })
    await vi.waitFor(() => expect(goodsOf(page)).toHaveLength(7))
    await finishImport(page)
    expect(amounts(feesOf(page))).toEqual([5, ...amounts(await quotedFees(595))])
    expect(blockOf(page, 'cost').recordsOf()[0]?.discountrate).toBe(7)
    // clear() resets the mock, so this speaks of the import after the last clearing.
    expect(showConfirmDialog).not.toHaveBeenCalled()
  })
})

test('the address that was typed for a contact goes with him when a contract brings another one', async () => {
  const page = await open(undefined, 'ready', { module: shipmentPlan })
  await choose(page.head, 'custname', 'Istafield')
  await page.head.settle()
  // The address belongs to the contact and not to the shipment plan. When the contract brings
  // another contact it is replaced, even though it was typed, while the remark stays.
  page.head.findFormField('linkemail')?.enterText('typed@istafield.example.com')
  page.head.findFormField('remark')?.enterText('mine')
  const leftOf = server.store.leftBy([3000])
  const contracts = server.store.recordsOf(contractsOfServer)
  // Needs another customer, or the contact might not change, and goods still to be shipped, or
  // nothing would come.
  const contract = contracts.all.find(
    (one) =>
      one.custname !== page.head.data.custname && leftOf(contracts.rowsOf('product', one)).length,
  )
  await runImport(page, 'head', '从销售合同导入', { ids: [textOf(contract?.id)] })
  await vi.waitFor(() => expect(goodsOf(page)).not.toEqual([]))
  await finishImport(page)
  const { linker, linkemail } = contract ?? {}
  expect(page.head.data).toMatchObject({ linker, linkemail, remark: 'mine' })
})

test('a contact who has no address gets none from the contact of the next contract', async () => {
  const leftOf = server.store.leftBy([3000])
  const contracts = server.store.recordsOf(contractsOfServer)
  // Two contracts in force that still have goods to ship. The tests above have used up some, so
  // they are looked for instead of being named.
  const [first = {}, second = {}] = contracts.all.filter(
    (one) => one.execstatus === '1' && leftOf(contracts.rowsOf('product', one)).length,
  )
  const { custid, custname, _custname, moneykindid } = first
  // One customer and one currency for both, so that the second import runs without a question.
  const customer = { custid, custname, _custname, moneykindid }
  contracts.put({ ...first, _linker: 0, linker: 'Ann', linkemail: '' })
  contracts.put({ ...second, ...customer, _linker: 0, linker: 'Bob', linkemail: 'bob@x.example' })
  const page = await open(undefined, 'ready', { module: shipmentPlan })
  // One after the other, each time waiting for more goods than before, so that the second contract
  // meets a finished first one.
  for (const { id } of [first, second]) {
    const count = goodsOf(page).length
    await runImport(page, 'head', '从销售合同导入', { ids: [textOf(id)] })
    await vi.waitFor(() => expect(goodsOf(page).length).toBeGreaterThan(count))
    await finishImport(page)
  }
  // The contact is the first one, so the empty address must not be filled from the second
  // contract: it would belong to somebody else.
  expect([page.head.data.linker, page.head.data.linkemail]).toEqual(['Ann', undefined])
})

test('a stored shipment without a currency takes that of the next contract, and its rate', async () => {
  const leftOf = server.store.leftBy([3000, 3001])
  const contracts = server.store.recordsOf(contractsOfServer)
  // A rate above 1 is needed, since the shipment below starts with 1 and could not show that the
  // rate was taken over.
  const contract = contracts.heads.find(
    (one) =>
      one.execstatus === '1' &&
      Number(one.exchangerate) > 1 &&
      leftOf(contracts.rowsOf('product', one)).length,
  )
  const { custid, custname, _custname, moneykindid, exchangerate } = contract ?? {}
  const shipments = server.store.recordsOf(shipmentsOfServer)
  const draft = shipments.heads.find((one) => one.approvestatus === '0' && one.status === '0')
  const noCurrency = { moneykind: '', exchangerate: 1, opcode: 'demo' }
  // The draft gets the customer of the contract, which leaves the currency as the open point.
  shipments.put({ ...draft, custid, custname, _custname, ...noCurrency })
  const page = await open(undefined, 'ready', { module: shipment, id: Number(draft?.id) })
  const count = goodsOf(page).length
  await runImport(page, 'head', '从销售合同导入', { ids: [textOf(contract?.id)] })
  await vi.waitFor(() => expect(goodsOf(page).length).toBeGreaterThan(count))
  await finishImport(page)
  // The two bills name the field differently: the shipment holds in moneykind what the contract
  // has in moneykindid.
  expect(page.head.data).toMatchObject({ moneykind: moneykindid, exchangerate })
})

test('goods that somebody else has taken meanwhile are taken once more only after a question', async () => {
  const contracts = server.store.recordsOf(contractsOfServer)
  const leftOf = server.store.leftBy([3000, 3001])
  // All goods of the contract must still be left, and more than one, so that one can be taken
  // while others remain for the second shipment.
  const contract = contracts.all.find((one) => {
    const goods = contracts.rowsOf('product', one)
    return one.execstatus === '1' && goods.length > 1 && leftOf(goods).length === goods.length
  })
  const source = { importKind: 300101, ids: [Number(contract?.id)] }
  const openShipment = () => open({ source }, 'ready', { module: shipment })
  // Both are opened before either is saved. The second one therefore holds the goods as they were
  // before the first took some.
  const [theirs, mine] = [await openShipment(), await openShipment()]
  const [row] = blockOf(theirs, 'product').table.rows.values()
  const quantity = Number(row?.data.goodsnum)
  // Who ships more than was sold means it.
  row?.findFormField('goodsnum')?.enterText(`${quantity + 5}`)
  // The other goods are taken out, so just one of them is in dispute. The keys are copied before
  // rows are removed.
  for (const other of [...blockOf(theirs, 'product').table.rows.keys()].slice(1)) {
    blockOf(theirs, 'product').removeRecords(other)
  }
  await theirs.save()
  const shipments = server.store.recordsOf(shipmentsOfServer)
  const count = shipments.all.length
  // Five more than were sold go through without a question, as long as nobody else has taken any.
  expect(showConfirmDialog).not.toHaveBeenCalled()

  const captions = vi.spyOn(translations, 'translateKey').mockClear()
  // The first save is given up and stores nothing; the second one asks again and goes through.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no').mockResolvedValueOnce('yes')
  await mine.save()
  const told = captions.mock.calls.filter(([key]) => key === 'common.goods_left')
  const goods = expect.stringContaining(textOf(row?.data.goodscode))
  // The text gets the goods, the quantity wanted and what is left. With 100 sold and 105 taken it
  // says 100 and 0, not a negative rest.
  expect(told).toEqual([['common.goods_left', goods, `${quantity}`, '0']])
  expect(shipments.all).toHaveLength(count)
  await mine.save()
  expect(shipments.all).toHaveLength(count + 1)
})

test('goods that come into a stored contract name it as theirs', async () => {
  const page = await open(undefined, 'ready', { id: 2988 })
  const count = goodsOf(page).length
  await answerImport('yes', page, 'product', '仅导入报价单货品', { ids: ['580'] })
  expect(goodsOf(page).length).toBeGreaterThan(count)
  // The rows that were there and the new ones together give a single value, the id of the stored
  // contract.
  expect(new Set(goodsOf(page).map(({ contractid }) => contractid))).toEqual(new Set([2988]))
})

test('imports are offered as soon as the server tells of them', async () => {
  // A new session has no answers yet.
  await startSignedInSession(await login('demo123', 'demo'))
  // The failure is set before the page opens, so the first attempt to get the offers is certain to
  // meet it.
  server.disturb('import/main', { status: 502 })
  const count = server.requests.length
  const page = await open()
  const { imports } = page.edited
  // Waits until the request has been made since the count above. An empty menu before that would
  // say nothing about the failure.
  await vi.waitFor(() =>
    expect(server.requests.slice(count).map(({ path }) => path)).toContain('import/main'),
  )
  expect(imports.buildImportMenuItems(page.bill)).toEqual([])
  server.disturb('import/main')
  // Nothing in the test asks again: the page itself has to repeat the request, and has 3 seconds
  // for it.
  await vi.waitFor(() => expect(imports.buildImportMenuItems(page.bill)).not.toEqual([]), 3000)
})

describe('products', () => {
  test('chosen from their folders come with all that is known of them', async () => {
    const choice = new ProductSelectPage(new ProductSelectRouteArgs(0, false))
    await choice.start()
    await choice.list.loadMore()
    const [product = {}] = choice.list.rows
    choice.selection.toggle(product)
    // The list is read anew, and the chosen product has to stay chosen although its row object may
    // be another one.
    await choice.list.restart()
    const page = await open()
    // Here the picker answers with the product records themselves and not with ids.
    await runImport(page, 'product', 'common.import_product', choice.selection.chosenItems)
    await vi.waitFor(() =>
      expect(goodsOf(page)).toMatchObject([
        { goodscode: product.goodscode, specno: product.specno },
      ]),
    )
    // This field is not compared with the row of the list; it just has to be filled, which shows
    // that more than the code was fetched.
    expect(goodsOf(page)[0]?.cdhsno).toBeTruthy()
    // After a single product the editor for its row opens. The id -1 is that of the first new row.
    await vi.waitFor(() =>
      expect(openPage).toHaveBeenLastCalledWith(
        '/row/edit',
        expect.objectContaining({ rowId: -1 }),
      ),
    )
  })

  test('are taken by their codes', async () => {
    const page = await open()
    const block = blockOf(page, 'product')
    await page.edited.imports.offers.load(block)
    const titles = page.edited.imports.buildImportMenuItems(block).map(({ title }) => title)
    // The order counts too: the import of the company stands between products and scanning.
    expect(titles).toEqual(['common.import_product', '仅导入报价单货品', 'common.scan'])
    // A text without a product changes nothing and is told. The next scan brings a specification
    // number, which is found as well.
    vi.mocked(scanCodeText).mockResolvedValueOnce('nothing has it')
    await runImport(page, 'product', 'common.scan')
    await vi.waitFor(() => expect(overlay.content?.text).toBe('public.no_such_product'))
    vi.mocked(scanCodeText).mockResolvedValueOnce('K1001-2')
    await runImport(page, 'product', 'common.scan')
    await vi.waitFor(() => expect(goodsOf(page)).toMatchObject([{ specno: 'K1001-2' }]))

    // Some bills take products and materials in the same way.
    const { cache } = currentSession()
    const result = [{ import_kind: 1, import_type: 4, import_desc: 'Both', is_visible: '1' }]
    // The offers are cached. They are cleared once so that the made-up answer is asked for, and
    // again below so that it does not stay for later tests.
    cache.clearExpiringCache()
    server.disturb('import/main', { body: JSON.stringify({ err_code: 0, result }) })
    await page.edited.imports.offers.load(block)
    server.disturb('import/main')
    cache.clearExpiringCache()
    const both = page.edited.imports.buildImportMenuItems(block).map(({ title }) => title)
    // The combined entry stands in place of the usual one for products, under its own caption, and
    // scanning is still there.
    expect(both).toEqual(['Both', 'common.scan'])
  })

  // Opens the editor of a row on the same bill as the page, so what is written there shows in the
  // goods of the page. An unknown id becomes 0, and the check of the load error then tells whether
  // a row was found.
  async function openRow(page: BillEditPage, name: string, id: number | undefined) {
    const rowPage = new RowEditPage(new RowEditRouteArgs(page.edited, blockOf(page, name), id ?? 0))
    await rowPage.start()
    expect(rowPage.loadError).toBe('')
    return rowPage
  }

  test('fill the row that they are chosen for; the last choice counts', async () => {
    const page = await open()
    const id = blockOf(page, 'product').addRecord()?.recordId
    const rowPage = await openRow(page, 'product', id)
    const { row } = rowPage
    // The answers take long enough for the second choice, the typed colour and the closing of the
    // page to come before them.
    server.disturb('import/data', { delay: 100 })
    await choose(row, 'goodscode', 'K1001')
    await choose(row, 'goodscode', 'K1002')
    row.findFormField('color')?.enterText('mine')
    // The row page goes while the data are still on their way. The calculation of the bill goes
    // on, and the row is filled all the same.
    rowPage.close()
    await page.edited.engine?.finishCalculation()
    const { goodscname } = row.data
    expect(goodscname).toBeTruthy()
    // The later code wins over the late answer to the first one, and the colour typed meanwhile is
    // not overwritten.
    expect(row.data).toMatchObject({ goodscode: 'K1002', specno: 'K1002-1', color: 'mine' })
    // They come after the code from which they would follow if the user chose it.
    const customs = { cdhsname: expect.any(String), addtaxrate: 13, drawbackrate: 13 }
    expect(row.data).toMatchObject(customs)
    expect(row.data.__product_image_url).toContain('product_id=2')
    expect(goodsOf(page)).toHaveLength(1)

    const again = await openRow(page, 'product', id)
    // A leftover number of a picture. It has to be gone from the address once another product is
    // chosen, which is checked by image_id=0 below.
    row.data._imageid = 7
    // The chosen code stays even if its data do not come. The picture is removed, because it would
    // show the product before.
    server.disturb('import/data', { status: 500 })
    await choose(row, 'goodscode', 'K1001')
    await page.edited.engine?.finishCalculation()
    // It was that of the other one.
    expect(row.data).toMatchObject({ goodscode: 'K1001', __product_image_url: '' })
    server.disturb('import/data')
    await choose(row, 'goodscode', 'K1002')
    await page.edited.engine?.finishCalculation()
    expect(row.data).toMatchObject(customs)
    expect(row.data.__product_image_url).toContain('image_id=0')
    // Typing a code, unlike choosing one, ties the row to no product: both ids become 0, while the
    // name stays as a start for the user's own goods.
    const type = (text: string) => row.findFormField('goodscode')?.enterText(text)
    type('own')
    await page.edited.engine?.finishCalculation()
    expect(row.data).toMatchObject({ goodscode: 'own', productid: 0, specid: 0, goodscname })
    // The picture was that of the product.
    expect([row.data.specno, row.data.__product_image_url]).toEqual([undefined, ''])
    // Goods of one's own keep theirs under any number.
    const { specguid } = row.data
    // The key of the specification is a new one and not one of the server's, which begin with
    // spec-.
    expect(specguid).not.toContain('spec-')
    // A second code of the user's own must not change this key, as the goods are still the same.
    type('SAMPLE-77')
    expect(row.data.specguid).toBe(specguid)
    again.close()
  })

  test('come late for a row: its copy has them, too, and a deleted one stays away', async () => {
    const page = await open()
    const goods = blockOf(page, 'product')
    const { row } = await openRow(page, 'product', goods.addRecord()?.recordId)
    // Leaves time to copy the row before the data of the product arrive.
    server.disturb('import/data', { delay: 100 })
    await choose(row, 'goodscode', 'K1001')
    // The copy is made from a row that is still being filled, and both end up with the same name.
    await page.edited.copyRow(goods, row)
    const [first, copy] = goodsOf(page)
    expect(first?.goodscname).toBeTruthy()
    expect(copy?.goodscname).toBe(first?.goodscname)

    await choose(row, 'goodscode', 'K1002')
    // Removed while the answer for the second product is under way. That answer must not bring the
    // row back.
    goods.removeRecords(...goods.table.rows.keys())
    await page.edited.engine?.finishCalculation()
    expect(goodsOf(page)).toEqual([])
  })

  test('are parts of others', async () => {
    const page = await open({}, 'ready', { module: product, id: 7 })
    const [owner] = blockOf(page, 'spec').table.rows.values()
    const rowPage = await openRow(
      page,
      'parts',
      blockOf(page, 'parts').addRecord({}, owner)?.recordId,
    )
    const { row } = rowPage
    await choose(row, 'goodscode', 'K1002')
    // The parts of the chosen product are known only after the calculation has come to rest.
    await page.edited.engine?.finishCalculation()
    // The product that it names is the one that it belongs to.
    const keys = { partsspecid: 2900, productid: 0, recguid: owner?.data.recguid }
    expect(row.data).toMatchObject({ goodscode: 'K1002', specno: 'K1002-1', ...keys })
    expect(row.data.partsname).toBeTruthy()
    // A new part counts once. The 5 typed below then stays when another product is chosen.
    expect(row.data.partsratio).toBe(1)
    row.findFormField('partsratio')?.enterText('5')
    await choose(row, 'goodscode', 'K1001')
    await page.edited.engine?.finishCalculation()
    expect(row.data).toMatchObject({ goodscode: 'K1001', partsratio: 5 })
    rowPage.close()
  })
})

test('parts of products come from the products, also where the server lists no import', async () => {
  // A new session has no cached offers, so the empty list below is really asked for.
  await startSignedInSession(await login('demo123', 'demo'))
  server.disturb('import/main', { body: JSON.stringify({ err_code: 0, result: [] }) })
  const page = await open({}, 'ready', { module: product, id: 7 })
  const parts = blockOf(page, 'parts')
  const [owner] = blockOf(page, 'spec').table.rows.values()
  await page.edited.imports.offers.load(parts)
  server.disturb('import/main')
  // Counted for this one owner, since other specifications can have parts of their own.
  const before = parts.recordsOf(owner?.data).length
  const choice = new ProductSelectPage(new ProductSelectRouteArgs(0, false))
  await choice.start()
  await choice.list.loadMore()
  for (const row of choice.list.rows.slice(0, 2)) choice.selection.toggle(row)
  // Queued by hand, as runImport builds the menu without an owner and the parts need one.
  openPage.mockResolvedValueOnce(choice.selection.chosenItems)
  const [entry] = page.edited.imports.buildImportMenuItems(parts, owner)
  expect(entry?.title).toBe('common.import_product')
  // Not awaited: the wait below sees the two new parts under the same owner.
  entry?.action?.()
  await vi.waitFor(() => expect(parts.recordsOf(owner?.data)).toHaveLength(before + 2))
})

describe('choosing records', () => {
  // Opens the page on which source records are chosen, with its first records loaded. A callback
  // stands in for the caller and records what is handed back. Only select_kind and the detail
  // matter to the tests, and the rest of the scheme is neutral.
  async function openSources(select_kind: number, detail: ImportDetail | undefined) {
    if (!detail) throw new Error('no such import')
    const scheme = {
      import_kind: 0,
      import_type: 'normal' as const,
      import_ext_type: 0,
      select_kind,
      caption: '',
    }
    const finish = vi.fn()
    const page = new ImportSourcePage(new ImportSourceRouteArgs(scheme, detail), finish)
    await page.start()
    await page.list.loadMore()
    // Rows are found by their key as text. One that is not listed gives an empty record.
    const record = (id: number) => page.list.findRow(`${id}`) ?? {}
    return { page, finish, record }
  }

  test('takes one with all its rows, and no second one where rows are chosen singly', async () => {
    const { page, finish, record } = await openSources(170002, await loadImportInterface(170002))
    const { records } = page.selection
    const amount = records.layout?.fields.find(({ field_name }) => field_name === 'fctotalmoney')
    // The column is shown with the data of one record, and the amount has to come with its
    // currency, as three capital letters before the number.
    const shown = amount && showLayoutField({ ...records, data: record(580) }, amount)
    expect(shown?.text).toMatch(/^[A-Z]{3} [\d.]+$/)
    await page.toggleRecord(record(580))
    expect(page.countChosenRows(record(580))).toBeGreaterThan(0)
    // The rows of the next record cannot be fetched. The first choice is given up for it all the
    // same, so in the end neither is chosen.
    server.disturb('import/query-detail-data', { status: 502 })
    await page.toggleRecord(record(579))
    expect([580, 579].map((id) => page.isChosen(record(id)))).toEqual([false, false])
    server.disturb('import/query-detail-data', { delay: 50 })
    // OK comes before the rows do.
    void page.toggleRecord(record(longQuotationId))
    // Called while the rows are still on their way. It has to wait for them; otherwise it would
    // hand back the record without its rows.
    await page.finishWithChosen()
    server.disturb('import/query-detail-data')
    const rowIds = (await quotedGoods(longQuotationId)).map(({ id }) => textOf(id))
    expect(finish.mock.calls).toEqual([[{ ids: [`${longQuotationId}`], rowIds }]])
  })

  test.each([
    ['of quotations', 170004],
    ['of the stock, to move them', 63511],
    ['of the stock, to take them out', 633403],
  ])('takes several as they are, but none without a key: %s', async (_, kind) => {
    const { page, finish } = await openSources(kind, await loadImportInterface(kind))
    const rows = page.list.rows.slice(0, 2)
    const ids = rows.map((row) => `${page.list.rowKey(row)}`)
    // Both real records are chosen, and the empty one has no key and is passed over.
    for (const row of [...rows, {}]) await page.toggleRecord(row)
    await page.finishWithChosen()
    expect(ids).toHaveLength(2)
    // Whole records go back with no single rows named, in the order in which they were chosen.
    expect(finish.mock.calls).toEqual([[{ ids, rowIds: [] }]])
  })

  test('asks once more for a search form that has not come', async () => {
    const detail = await loadImportInterface(170002)
    server.disturb('query/fields', { status: 502 })
    const { page, record } = await openSources(170002, detail)
    server.disturb('query/fields')
    // The list has loaded and searching is still offered, although the form has failed.
    expect([page.canSearch, record(580).id]).toEqual([true, 580])
    const sheet = vi.mocked(showBottomSheetPanel)
    // Plays the part of the sheet and asks for the form when it opens. This is the second attempt,
    // and it succeeds because the path answers again.
    sheet.mockImplementationOnce((_sheet, props) =>
      (props as { source: () => Promise<QueryScheme> }).source(),
    )
    await page.openImportSourceSheet()
    await expect(sheet.mock.results.at(-1)?.value).resolves.toMatchObject({ isShown: true })
  })

  test('what the user gives up in a sheet has no effect', async () => {
    const { page, finish, record } = await openSources(170002, await loadImportInterface(170002))
    await page.toggleRecord(record(580))
    // The sheet comes back with no row left, so the record is no longer chosen, and nothing is
    // handed to the caller.
    vi.mocked(showBottomSheetPanel).mockResolvedValueOnce([])
    await page.list.openRow(record(580))
    expect([page.isChosen(record(580)), finish.mock.calls]).toEqual([false, []])
    // He writes into the search form and closes it.
    vi.mocked(showBottomSheetPanel).mockImplementationOnce(async (_sheet, props) => {
      const { row } = await (props as { source: () => Promise<QueryScheme> }).source()
      // Writes into the form but returns nothing, as a sheet that is closed instead of confirmed.
      row.fields.find(({ fieldType }) => fieldType === 'ftString')?.setFieldValue('x')
    })
    await page.openImportSourceSheet()
    await page.list.refresh()
    const asked = server.requests.findLast(({ path }) => path === 'import/query-data')
    // The next request still carries no conditions, so the text in the form was not taken over.
    expect(asked?.body).toMatchObject({ fields: [], sub_detail: [] })
  })
})

test('a chosen customer brings his terms, but for what the user has chosen meanwhile', async () => {
  const page = await open()
  // Gives the user 200 ms in which to choose a currency before the terms of the customer arrive.
  server.disturb('import/data', { delay: 200 })
  await choose(page.head, 'custname', 'Elbefield')
  page.head.findFormField('moneykindid')?.enterValue('3')
  // The contact comes with those terms. Once it is there, the price terms can be checked as taken
  // over, and the currency as kept.
  await vi.waitFor(() => expect(page.head.data.linker).toBeTruthy())
  expect(page.head.data.pricetermid).toBe('FOB')
  expect(page.head.data.moneykindid).toBe('3')

  // Somebody has thrown the next one away.
  server.disturb('import/data', { body: JSON.stringify({ err_code: 0, result: null }) })
  await choose(page.head, 'custname', 'Winneport')
  // The server answers without an error but with no record, and this is told as something that is
  // gone.
  await vi.waitFor(() => expect(overlay.content?.text).toBe('common.import_missing'))
  server.disturb('import/data')
})

test('with the data of a customer go the rates of the currency before, but not what is typed meanwhile', async () => {
  const { head } = await open()
  const customers = await dictionaryCache().loadDictionary('DictCustFast')
  const found =
    customers && (await dictionaryCache().fetchDictionaryPage(customers, { search: 'Elbefield' }))
  // A currency with a rate of its own, and not that of the customer, so a late answer for it would
  // be seen in the rates.
  const pounds = { key: '4', value: 'GBP', filter: '' }
  server.disturb('import/data', { delay: 100 })
  // The rates are still on their way when the customer is chosen.
  head.findFormField('moneykindid')?.applyDictionarySelection([pounds])
  head.findFormField('custname')?.applyDictionarySelection(found?.slice(0, 1) ?? [])
  // Currency, customer and address follow each other without a pause. The answers for the first
  // two are therefore still open when the address is typed.
  head.findFormField('linkemail')?.enterText('typed@example.com')
  await head.settle()
  // The currency of the customer wins, and usdrate is 1 as it belongs to that currency, not the
  // rate fetched for the one chosen before. The typed address stays, although the customer has a
  // contact.
  expect(head.data).toMatchObject({
    linker: 'Mariam Saleh',
    linkemail: 'typed@example.com',
    moneykindid: '2',
    usdrate: 1,
  })
})
