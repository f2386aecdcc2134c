/*
 * Runs the inbound bills and the inbound notice through their real edit and list pages against a
 * sample server. Most bill tests open a bill, enter values, fill in places through the row page
 * and save, then look at the data and the message shown. Server, session and caches are shared by
 * the whole run, so a test that disturbs a path or changes a cached setting has to put it back.
 * Tests with two users open the same stored bill twice and save one after the other.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { JsonMap } from '@/core/json'
import * as translations from '@/core/translations'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { DetailRows } from '@/bills/block-types/rows/detail-rows'
import type { ModuleDefinition } from '@/bills/definition'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { RowEditRouteArgs } from '@/bills/edit/row-edit-args'
import { RowEditPage } from '@/bills/edit/row-edit-page'
import { findBlock } from '@/bills/import/source-rows'
import { BillListPage } from '@/bills/list/bill-list-page'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { applyLocks } from '@/bills/rules/prepare-record'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { hiddenUnlessOn, warehouseParams } from '@/warehouse/parameters'
import { placesBelow, placesOf } from '@/warehouse/places'
import { purchaseInbound } from '../../../sample-server/data/modules/inbound.ts'
import type { BillModule as SampleModule } from '../../../sample-server/data/modules/module.ts'
import { production } from '../../../sample-server/data/modules/production.ts'
import { purchase as purchaseOrder } from '../../../sample-server/data/modules/purchase.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { inboundBills } from './inbound'
import inboundNotice from './inbound-notice'

// Questions are answered with yes, so actions that ask first go on by themselves.
vi.mock('@/ui/dialogs', () => ({ showConfirmDialog: vi.fn(async () => 'yes') }))
/**
 * Pages are not opened, just recorded, and resolve to undefined. A test that needs a result from a
 * page sets it for one call.
 */
const openPage = vi.spyOn(pages, 'push').mockResolvedValue(undefined)

/**
 * These awaits stand at the top level, so the user is signed in before the first test runs.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))
beforeEach(() => {
  // Clears the recorded calls but keeps the mocked result, so pushes still open nothing.
  openPage.mockClear()
  overlay.snackBar = ''
})

const { purchase, produce } = inboundBills

/**
 * Opens a bill as its edit page would and hands back what the tests work with. Without an id it is
 * a new bill; a source in the options fills it by import. It throws if the module has no goods
 * with places below them.
 */
async function open(
  module: ModuleDefinition,
  id = -1,
  options: ConstructorParameters<typeof BillEditRouteArgs>[2] = {},
) {
  const onRecordSaved = vi.fn()
  const args = new BillEditRouteArgs(id, { onRecordSaved, onRowsChanged: vi.fn() }, options)
  const page = new BillEditPage(module, args, vi.fn())
  await page.start()
  // A bill that failed to load ends the test here, not later at some missing row.
  expect(page.loadError).toBe('')
  const goods = page.bill.goods
  const places = placesBelow(goods)
  if (!goods || !places) throw new Error('no goods with places')
  const rows = [...goods.table.rows.values()]
  // One after the other, as if the user had opened each row, so the tests can enter values at
  // once.
  for (const row of rows) await page.edited.prepareRow(goods, row)
  // Looks at the last call when it is asked, so it follows later saves. Before the first save it
  // gives NaN.
  const savedId = () => Number(onRecordSaved.mock.lastCall?.[0])
  return { page, goods, places, rows, savedId }
}

type Opened = Awaited<ReturnType<typeof open>>

function enter(row: RecordRowModel | undefined, values: Record<string, unknown>) {
  for (const [name, value] of Object.entries(values)) {
    const field = row?.findFormField(name)
    // A missing row ends up here as well as a missing field, so a test can't pass by entering
    // nothing.
    if (!field) throw new Error(`no field ${name}`)
    field.setFormFieldValue(value)
  }
}

/** As on the page of a place, which the user leaves when he has filled it in. */
async function fillPlace(
  { page, places }: Opened,
  goods: RecordRowModel,
  values: Record<string, unknown>,
  known?: RecordRowModel,
) {
  // A known place is corrected; otherwise a new one is added below the goods, and the page is told
  // so through `isAdded`.
  const place = known ?? places.addRecord({}, goods)
  if (!place) throw new Error('no place')
  const args = new RowEditRouteArgs(page.edited, places, place.recordId, { isAdded: !known })
  const editor = new RowEditPage(args)
  await editor.start()
  enter(place, values)
  // Leaving has to be allowed. A refusal fails the test here, before anything is concluded from
  // the quantities.
  expect(await editor.confirmLeave()).toBe(true)
  return place
}

/** From one of the newest bills at work: nothing of it has come in yet. */
function fromNewest(importKind: number, module: SampleModule, place = -1) {
  // Picks by position from the end among the orders being carried out: -1 is the last, -4 the
  // fourth from the end. Other positions let tests work on other orders, since what one test saves
  // stays on the server.
  const running = server.store.recordsOf(module).all.filter(({ execstatus }) => execstatus === '1')
  return { importKind, ids: [`${running.at(place)?.id}`] }
}

test('what a purchase brings is put into places before it counts as received', async () => {
  const opened = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder) })
  const { page, rows, places, savedId } = opened
  const [first] = rows
  if (!first) throw new Error('nothing was bought')
  expect(page.head.data).toMatchObject({ instoretype: '1', billtype: '0' })
  enter(page.head, { storageid: '1' })
  // The warehouse was entered in the head alone, and every row of goods has taken it over.
  expect(rows.map(({ data }) => data.instorageid)).toEqual(rows.map(() => '1'))

  await page.save()
  // Saved too early: the goods have no places yet. The first row is named in the message, and its
  // page is opened.
  expect(overlay.snackBar).toBe(`${first.data.goodscode} warehouse.quantity_does_not_match`)
  expect(openPage.mock.lastCall?.[1]).toMatchObject({ rowId: first.recordId })

  for (const row of rows) {
    const place = await fillPlace(opened, row, { locationid: '101' })
    // What has no place yet goes there, unless the user says otherwise.
    expect(place.data).toMatchObject({ stocknum: row.data.num, goodsnum: row.data.num })
  }
  const bought = Number(first.data.num)
  // With 10 bought, the place is corrected to 6, and both quantities of the goods become 6. The
  // next place then takes the missing 4, which makes 10 again.
  await fillPlace(opened, first, { stocknum: bought - 4 }, placesOf(places, first)[0])
  expect(first.data).toMatchObject({ num: bought - 4, stdnum: bought - 4 })
  // The next place takes what was still to come.
  await fillPlace(opened, first, { locationid: '102' })
  expect(first.data.num).toBe(bought)

  // The answer gets lost: nothing comes in twice, also where the server doesn't say what is 0.
  server.disturb('purchaseInstore/save', { loseAnswer: true })
  // The server stores this bill although the page gets no answer, so the second save below has to
  // recognise what is there.
  await page.save()
  server.disturb('purchaseInstore/save')
  const records = server.store.recordsOf(purchaseInbound)
  const kept = records.rowsOf('location', records.all.at(-1) ?? {})
  // An undefined value is dropped by JSON.stringify, so the places arrive without any
  // `storagenum`.
  const result = kept.map((place) => ({ ...place, storagenum: undefined }))
  server.disturb('purchaseInstore/location', { body: JSON.stringify({ err_code: 0, result }) })
  await page.save()
  server.disturb('purchaseInstore/location')
  expect(overlay.content?.text).toBe('common.save_success')
  const stored = await open(purchase, savedId())
  await stored.places.load()
  // One place for each row and the second one of the first row. A save carried out twice would
  // have left more.
  expect(stored.places.recordsOf()).toHaveLength(rows.length + 1)

  // Nobody has opened a row this time.
  const again = await open(purchase, savedId())
  // A change in the head alone. The save still needs the places to compare the quantities, so it
  // has to fetch them itself.
  enter(again.page.head, { remark: 'checked' })
  overlay.snackBar = ''
  const placesAsked = () =>
    server.requests.filter(({ path }) => path === 'purchaseInstore/location').length
  const asked = placesAsked()
  // Holds back the answer with the places until `answer` is called, which keeps the save waiting
  // long enough to look at the screen.
  const answer = server.hold('purchaseInstore/location')
  const saving = again.page.save()
  // Waits for the request itself. Without this the block could be looked for before the save has
  // got that far.
  await vi.waitFor(() => expect(placesAsked()).toBeGreaterThan(asked))
  // Whoever waits sees it, and changes nothing meanwhile.
  expect(overlay.blocks).toBe(true)
  answer()
  await saving
  expect([overlay.snackBar, overlay.content?.text]).toEqual(['', 'common.save_success'])

  // A place that is added while the others have not come counts together with them.
  const late = await open(purchase, savedId())
  const [goods] = late.rows
  if (!goods) throw new Error('the goods are gone')
  // The stored places can't be loaded at first, so the list starts without them.
  server.disturb('purchaseInstore/location', { status: 500, body: '{}' })
  // The effect scope owns the reactive effects that a component would own otherwise. Its `run` may
  // return undefined, hence the optional calls below.
  const list = effectScope().run(() => new DetailRows(late.page.edited, late.places, goods))
  await list?.list.loadMore()
  server.disturb('purchaseInstore/location')
  openPage.mockImplementationOnce(async () => {
    // The addition has already made the record when the page is pushed, so the new place is looked
    // up and filled in, not added a second time.
    const added = [...late.places.table.rows.values()].find(({ isNew }) => isNew)
    await fillPlace(late, goods, { locationid: '103', stocknum: 4 }, added)
  })
  await list?.additions[0]?.action?.()
  // With 10 stored and 4 added the goods must show 14. A sum over the loaded places alone would
  // give 4.
  await vi.waitFor(() => expect(goods.data.num).toBe(bought + 4))
})

test('the quantity of goods follows places that are copied or imported, too', async () => {
  const opened = await open(inboundBills.materialBack)
  const { page, goods, places } = opened
  // Follow the quantity through the test: 10 goods, of which 4 are placed, show 4. The copy takes
  // the other 6 and makes 10, and the import adds 9, which makes 19.
  const row = goods.addRecord({ goodscode: 'K10', num: 10, instorageid: 1 })
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  const place = await fillPlace(opened, row, { locationid: '101', stocknum: 4 })
  expect(row.data.num).toBe(4)

  // A made-up import with a single kind. It maps `amount` to `stocknum`, so the one source record
  // becomes a place with 9.
  const answers = {
    'import/main': { data: [{ import_kind: 1, import_type: 1, is_visible: 1 }] },
    'import/interface': { dest_table_catalog_id: places.catalog_id, bill_id_name: 'id' },
    'import/field': { data: [{ source_field_name: 'amount', dest_field_name: 'stocknum' }] },
    'import/data': [{ id: 1, amount: 9 }],
  }
  for (const [path, result] of Object.entries(answers)) {
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
  }
  const list = effectScope().run(() => new DetailRows(page.edited, places, row))
  const actions = list?.list.options.rowActions?.(place.data)
  await actions?.find(({ title }) => title === 'common.copy')?.action?.()
  // The copy takes what has no place yet.
  expect(row.data.num).toBe(10)

  // The import is the second addition and appears once its offers have been loaded.
  await vi.waitFor(() => expect(list?.additions.length).toBeGreaterThan(1))
  // Stands for the page on which the user picks source record 1.
  openPage.mockResolvedValueOnce([{ id: 1 }])
  list?.additions[1]?.action?.()
  await vi.waitFor(() => expect(row.data.num).toBe(19))
  for (const path of Object.keys(answers)) server.disturb(path)

  // What comes back can be put away later, but no more of it than there is.
  const check = async (num: number) => {
    enter(row, { num })
    await row.settle()
    return inboundBills.materialBack.checkBeforeSave?.(page.bill)
  }
  // The places hold 19. Of 25 goods 6 can wait for a place, but 18 are fewer than lie there
  // already, so the quantity field is reported.
  expect(await check(25)).toBe(true)
  expect(await check(18)).toMatchObject({ field: { field_name: 'num' } })
})

/**
 * Looks up the first purchase receipt that is a draft, anew at each call. If there is none, the id
 * is NaN.
 */
const draftId = () => {
  const isDraft = ({ status, approvestatus }: JsonMap) => status === '0' && approvestatus === '0'
  return Number(server.store.recordsOf(purchaseInbound).all.find(isDraft)?.id)
}

test('a corrected quantity stays when its place is corrected, too', async () => {
  const opened = await open(purchase, draftId())
  const [row] = opened.rows
  if (!row) throw new Error('no goods')
  const bought = Number(row.data.num)
  enter(row, { num: bought - 1 })
  await row.settle()
  const [place] = placesOf(opened.places, row)
  const otherPlace = Number(place?.data.locationid) + 1
  // The row has a single place, so its quantity can follow: both end at one less than was bought.
  await fillPlace(opened, row, { locationid: `${otherPlace}` }, place)
  expect([row.data.num, place?.data.stocknum]).toEqual([bought - 1, bought - 1])

  // Of several places nobody can tell which one has more.
  await fillPlace(opened, row, { locationid: '103', stocknum: 5 })
  enter(row, { num: bought })
  await fillPlace(opened, row, { locationid: '104' }, place)
  expect(row.data.num).toBe(bought)
  await opened.page.save()
  expect(overlay.snackBar).toBe(`${row.data.goodscode} warehouse.quantity_does_not_match`)
})

test.each(['new', 'stored'])(
  'goods of a %s bill follow when its warehouse is corrected, and need other places',
  async (state) => {
    const orders = server.store.recordsOf(purchaseOrder)
    const hasSeveral = (order: JsonMap) => orders.rowsOf('product', order).length > 1
    // Takes the last running order with more than one row: one row keeps a warehouse of its own,
    // and at least one other has to follow the head.
    const order = orders.all.findLast((one) => one.execstatus === '1' && hasSeveral(one))
    const source = { importKind: 631228, ids: [`${order?.id}`] }
    let opened = await open(purchase, -1, { source })
    enter(opened.page.head, { storageid: '1' })
    for (const row of opened.rows) await fillPlace(opened, row, { locationid: '101' })
    // In the stored case the same steps run on the bill as it comes back from the server.
    if (state === 'stored') {
      await opened.page.save()
      opened = await open(purchase, opened.savedId())
    }
    const { page, rows, places } = opened
    const [own, ...others] = rows
    if (!own) throw new Error('nothing was bought')
    // Away and back again: the row ends in the same warehouse as the head, but by its own choice.
    // That is why it stays at 1 when the head goes to 3.
    enter(own, { instorageid: '2' })
    enter(own, { instorageid: '1' })
    // Who looks for the right one can have none for a moment.
    enter(page.head, { storageid: undefined })
    enter(page.head, { storageid: '3' })
    // Changing the warehouse goes on in the background. The rows have to be done before their
    // places are looked at.
    await Promise.all(rows.map((row) => row.settle()))
    expect(rows.map(({ data }) => data.instorageid)).toEqual(['1', ...others.map(() => '3')])
    expect(others.length).toBeGreaterThan(0)
    for (const { data } of others) {
      // Place 101 belongs to the former warehouse, so the place record stays but loses its
      // location.
      expect(places.recordsOf(data)).toMatchObject([{ instorageid: '3', locationid: undefined }])
    }
    await page.save()
    const { goodscode, specno } = others[0]?.data ?? {}
    const problem = `${goodscode} ${specno} common.table_field_value_required`
    expect(overlay.snackBar).toBe(problem)
  },
)

test('goods need no place in a warehouse that has none', async () => {
  // The rows get no places at all here, so the result depends on the warehouse alone: 99 has none
  // to choose, 1 has.
  const { page, rows } = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder, -4) })
  const check = async (instorageid: string) => {
    for (const row of rows) enter(row, { instorageid })
    return purchase.checkBeforeSave?.(page.bill)
  }
  expect(await check('99')).toBe(true)
  expect(await check('1')).toMatchObject({ field: { field_name: 'num' } })

  // Nor does anybody look for them where the company has done away with places.
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { body: '{"err_code":0,"result":[]}' })
  expect(await check('1')).toBe(true)
  server.disturb('store/parameter')
  currentSession().cache.forgetCachedValue('StoreConfig')
})

test('a lot that is numbered by itself stays so when its goods are opened once more', async () => {
  const rule = { id: 1, power_id: 6312, child_no: 631203, auto_create_mode: 2 }
  let release = () => {}
  const until = new Promise<void>((resolve) => (release = resolve))
  currentSession().cache.forgetCachedValue('AutoNumberConfig')
  // The numbering rule is held back by `until`. The lot can be typed into at first and becomes
  // read-only when the rule arrives.
  server.disturb('autonumber/list', {
    until,
    body: JSON.stringify({ err_code: 0, result: [rule] }),
  })
  const { page, goods, rows } = await open(purchase, draftId())
  const [row] = rows
  if (!row) throw new Error('no goods')
  const lot = row.findFormField('lotno')
  expect(lot?.is_readonly).toBe(false)
  release()
  await vi.waitFor(() => expect(lot?.is_readonly).toBe(true))
  // Preparing the row again must not open the field once the rule is known.
  await page.edited.prepareRow(goods, row)
  expect(lot?.is_readonly).toBe(true)
  server.disturb('autonumber/list')
  currentSession().cache.forgetCachedValue('AutoNumberConfig')
})

test('half a piece that lies in a place counts, also where the form tells of no decimals', async () => {
  const opened = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder, -4) })
  const [goods] = opened.rows
  if (!goods) throw new Error('nothing was bought')
  // The form would round to whole pieces, which would make 8 of 7.5. The sum of the places must
  // come through as it is.
  goods.findFormField('num')?.redefine({ precision: 0 })
  await fillPlace(opened, goods, { locationid: '101', stocknum: 7.5 })
  expect(goods.data).toMatchObject({ num: 7.5, stdnum: 7.5 })
})

test('what a red bill takes back comes from a place, and from no notice of goods to come', async () => {
  const opened = await open(purchase, -1, { kind: 'red' })
  // No way to scan is offered on this kind of bill.
  expect(purchase.blocks.product?.scans?.(opened.page.edited, opened.goods)).toEqual([])
  const row = opened.goods.addRecord({ goodscode: 'K10', num: -5, instorageid: 1 })
  if (!row) throw new Error('no row')
  await opened.page.edited.prepareRow(opened.goods, row)
  const place = await fillPlace(opened, row, { locationid: '101' })
  // The new place takes over the negative quantity as it stands, so the sum stays at -5.
  expect([place.data.stocknum, place.data.goodsnum, row.data.num]).toEqual([-5, -5, -5])
})

test('only the way in that belongs to a bill is fixed', async () => {
  const wayIn = async (module: ModuleDefinition) => {
    const field = (await open(module)).page.head.findFormField('instoretype')
    return [field?.value, field?.is_readonly]
  }
  // The third module sets no way in by itself, hence undefined, and the user may choose one.
  const ways = await Promise.all([purchase, inboundBills.other, inboundBills.saleBack].map(wayIn))
  expect(ways).toEqual([
    ['1', true],
    ['6', false],
    [undefined, false],
  ])
})

/** Two users have the same receipt open, whose goods all lie in place 101 of warehouse 1. */
async function receiveForTwo(order: number) {
  const first = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder, order) })
  enter(first.page.head, { storageid: '1' })
  for (const row of first.rows) await fillPlace(first, row, { locationid: '101' })
  await first.page.save()
  const id = first.savedId()
  // Both are opened after the save, so the two users start from the same stored state.
  return { mine: await open(purchase, id), theirs: await open(purchase, id) }
}

test('two who receive the same goods at once are told what no longer fits', async () => {
  const { mine, theirs } = await receiveForTwo(-2)
  // Loaded before the colleague saves, so this user works with places that are out of date by the
  // time of his own save.
  await mine.places.load()

  const add = async (opened: Opened, locationid: string, stocknum: number) => {
    const [row] = opened.rows
    if (!row) throw new Error('no goods')
    await opened.places.load()
    await fillPlace(opened, row, { locationid, stocknum })
    return Number(row.data.num)
  }
  const quantity = await add(theirs, '102', 5)
  await theirs.page.save()
  await add(mine, '103', 7)
  await mine.page.save()
  // Both places are there, and the quantity is the one that the user has entered.
  const [row] = mine.page.bill.goods?.recordsOf() ?? []
  // With 10 stored, the colleague reaches 15 and this user 17, which is the 2 more. The places
  // hold 10, 5 and 7, so 22 stands against 17, and the message says so.
  expect(row?.num).toBe(quantity + 2)
  expect(overlay.snackBar).toBe(`${row?.goodscode} warehouse.quantity_does_not_match`)
})

test('who corrects the quantity in a place is asked by its name if a colleague has done so, too', async () => {
  const { mine, theirs } = await receiveForTwo(-8)
  const correct = async (opened: Opened, stocknum: number) => {
    const [row] = opened.rows
    if (!row) throw new Error('no goods')
    await opened.places.load()
    return fillPlace(opened, row, { stocknum }, placesOf(opened.places, row)[0])
  }
  // Both start from the same quantity in the same place, and the two new values, 5 and 7,
  // contradict each other.
  await correct(theirs, 5)
  const place = await correct(mine, 7)
  await theirs.page.save()
  // Watches from here on, so the captions of the colleague's save are not among the calls.
  const captions = vi.spyOn(translations, 'translateKey')
  await mine.page.save()
  const name = place.findFormField('locationid')?.text
  // The description of the spot has to begin with the name of the place as the field shows it,
  // followed by a comma.
  const where = expect.stringMatching(`^${name}, `)
  expect(captions).toHaveBeenCalledWith('common.others_wrote', where, '5.00', '7.00')
  captions.mockRestore()
})

test('nobody puts goods into a place of the warehouse that a colleague has moved them out of', async () => {
  const { mine, theirs } = await receiveForTwo(-5)
  const choose = async (opened: Opened, locationid: string, instorageid?: string) => {
    const [row] = opened.rows
    if (!row) throw new Error('no goods')
    await opened.places.load()
    if (instorageid) enter(row, { instorageid })
    // A changed warehouse also changes the places below the goods, so they are looked up after the
    // row has settled.
    await row.settle()
    await fillPlace(opened, row, { locationid }, placesOf(opened.places, row)[0])
    await opened.page.save()
  }
  await choose(theirs, '203', '2')
  expect(overlay.snackBar).toBe('')
  // Location 102 fits warehouse 1, which this user still sees. On the server the goods are in
  // warehouse 2 by now, so the save must be refused.
  await choose(mine, '102')
  expect(overlay.snackBar).toBe('warehouse.location_elsewhere')
})

test('nobody moves goods to another warehouse while a colleague puts some into a place of the former one', async () => {
  const { mine, theirs } = await receiveForTwo(-4)
  const [[row], [same]] = [mine.rows, theirs.rows]
  if (!row || !same) throw new Error('no goods')
  enter(row, { instorageid: '2' })
  await row.settle()
  // The same conflict from the other side: this user moves the goods to warehouse 2, while the
  // colleague, who saves first, adds a place in warehouse 1.
  await fillPlace(mine, row, { locationid: '203' }, placesOf(mine.places, row)[0])
  await theirs.places.load()
  await fillPlace(theirs, same, { locationid: '104', stocknum: 5 })
  await theirs.page.save()
  expect(overlay.snackBar).toBe('')
  await mine.page.save()
  expect(overlay.snackBar).toBe('warehouse.location_elsewhere')
})

test('goods go into places that only the server knows', async () => {
  const dictionary = await dictionaryCache().loadDictionary('Dict_Location')
  if (!dictionary) throw new Error('no places')
  const { items } = dictionary
  // Empties the cached dictionary and marks it as one whose entries have to be asked for. The old
  // list is kept in `items` and not changed, because a new array takes its place.
  Object.assign(dictionary, { usesSystemNumbers: true, items: [] })
  const opened = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder, -7) })
  enter(opened.page.head, { storageid: '1' })
  for (const row of opened.rows) await fillPlace(opened, row, { locationid: '101' })
  const result = await purchase.checkBeforeSave?.(opened.page.bill)
  // Put back before the expectation, so that a failure doesn't leave later tests with an empty
  // dictionary.
  Object.assign(dictionary, { usesSystemNumbers: false, items })
  expect(result).toBe(true)
})

test('goods that a colleague adds meanwhile follow a corrected warehouse, too', async () => {
  const first = await open(purchase, -1, { source: fromNewest(631228, purchaseOrder, -6) })
  enter(first.page.head, { storageid: '1' })
  for (const row of first.rows) await fillPlace(first, row, { locationid: '101' })
  await first.page.save()
  const mine = await open(purchase, first.savedId())
  const theirs = await open(purchase, first.savedId())
  enter(mine.page.head, { storageid: '3' })
  for (const row of mine.rows) {
    await row.settle()
    await fillPlace(mine, row, { locationid: '301' }, placesOf(mine.places, row)[0])
  }
  // The added goods are a copy of the first row without its identity and its warehouse. They count
  // as new, and the warehouse comes from the head, which is still 1 for the colleague.
  const guid = { recguid: undefined, instorageid: undefined }
  const added = theirs.goods.addRecord({ ...theirs.rows[0]?.data, ...guid })
  if (!added) throw new Error('no goods')
  await theirs.page.edited.prepareRow(theirs.goods, added)
  expect(added.data.instorageid).toBe('1')
  await fillPlace(theirs, added, { locationid: '101' })
  await theirs.page.save()
  expect([overlay.snackBar, overlay.content?.text]).toEqual(['', 'common.save_success'])
  await mine.page.save()
  // Reads the goods of the bill at each call, so that rows brought in by the save are counted too.
  const warehouses = () => mine.page.bill.goods?.recordsOf().map(({ instorageid }) => instorageid)
  // The added row came from the server with warehouse 1 and has moved to 3. Its place 101 doesn't
  // fit there, which is why the message asks for a required value.
  expect(warehouses()).toEqual([...mine.rows, added].map(() => '3'))
  expect(overlay.snackBar).toContain('common.table_field_value_required')
  // What has followed once still does.
  enter(mine.page.head, { storageid: '2' })
  expect(warehouses()).toEqual([...mine.rows, added].map(() => '2'))
})

test('a choice is still saved when its row is opened again after a save that had to be repeated', async () => {
  const [mine, theirs] = [await open(purchase, draftId()), await open(purchase, draftId())]
  // This choice has to survive everything below: a colleague's save, a failed save, reopening the
  // row and a second save.
  enter(mine.rows[0], { isgift: '1' })
  enter(theirs.page.head, { remark: 'theirs' })
  await theirs.page.save()
  // The colleague has changed the bill, and now the request to save fails as well, so the choice
  // is still unsaved.
  server.disturb('purchaseInstore/save', { status: 503 })
  await mine.page.save()
  server.disturb('purchaseInstore/save')
  const { goods } = mine.page.bill
  // The row is taken from the bill again, as a user would find it now, not from those collected
  // when the bill was opened.
  const [row] = goods?.table.rows.values() ?? []
  if (goods && row) await mine.page.edited.prepareRow(goods, row)
  await mine.page.save()
  const { rows } = await open(purchase, draftId())
  expect(rows[0]?.data.isgift).toBe('1')
})

test('goods that change their warehouse leave their places, and a quick second choice counts alone', async () => {
  const opened = await open(produce, -1, { source: fromNewest(631101, production) })
  const { rows, places, page } = opened
  const [row] = rows
  if (!row) throw new Error('nothing was made')
  // Only the third warehouse has a single place.
  enter(row, { instorageid: '3' })
  enter(row, { instorageid: '1' })
  // Three choices without waiting in between. The last one counts, so there must be one place,
  // 301, and nothing left over from the others.
  enter(row, { instorageid: '3' })
  await row.runBeforeSaveHooks()
  expect(places.recordsOf(row.data)).toMatchObject([{ locationid: '301', stocknum: row.data.num }])

  enter(row, { instorageid: '1' })
  await row.runBeforeSaveHooks()
  // Warehouse 1 has several places, so none is chosen for the user. The record stays without a
  // location, and the save asks for it.
  expect(places.recordsOf(row.data)).toMatchObject([{ locationid: undefined, instorageid: '1' }])
  await page.save()
  expect(overlay.snackBar).toContain('common.table_field_value_required')
})

test('goods that an import brings into a warehouse with a single place go there', async () => {
  const source = fromNewest(631101, production)
  // The warehouse is given along with the import, so the rows have it from the start and nobody
  // has to enter it.
  const { rows, places } = await open(produce, -1, { source, values: { storageid: '3' } })
  expect(rows.length).toBeGreaterThan(0)
  for (const row of rows) {
    await row.settle()
    const { instorageid, num } = row.data
    expect(instorageid).toBe('3')
    expect(places.recordsOf(row.data)).toMatchObject([{ locationid: '301', stocknum: num }])
  }
})

test('goods of several production orders name all of them', async () => {
  const { all } = server.store.recordsOf(production)
  // The last two running orders. The first one comes in when the bill is opened, the other through
  // a later import into the same bill.
  const running = all.filter(({ execstatus }) => execstatus === '1').slice(-2)
  const [first, second] = running.map(({ id }) => `${id}`)
  const source = { importKind: 631101, ids: [first ?? ''] }
  const { page } = await open(produce, -1, { source })
  await page.edited.imports.importRecords(631101, { ids: [second ?? ''] })
  // `join` puts a comma between the numbers, so the head must hold both in the order in which they
  // were imported.
  expect(page.head.data.produceno).toBe(running.map(({ produceno }) => produceno).join())
})

test('goods whose places nobody could look up do not change their warehouse without them', async () => {
  server.disturb('purchaseInstore/location', { status: 500, body: '{}' })
  const { rows } = await open(purchase, 1)
  // Picks whichever of warehouses 1 and 2 the row is not in, so that the value really changes.
  enter(rows[0], { instorageid: Number(rows[0]?.data.instorageid) === 1 ? '2' : '1' })
  await rows[0]?.settle()
  server.disturb('purchaseInstore/location')
  // The row keeps neither the new warehouse nor the old one: the field is emptied, as nobody knows
  // what lies where.
  expect(rows[0]?.data.instorageid).toBeUndefined()
})

test('goods that are approved stay as they are: no other bill adds to them', async () => {
  const { page, goods } = await open(purchase)
  const { imports } = page.edited
  // The offers have to be loaded first, or the menu would be empty for that reason alone.
  await imports.offers.load(page.bill)
  const isOffered = () => [goods.mayAddRecords, imports.buildImportMenuItems(page.bill).length > 0]
  expect(isOffered()).toEqual([true, true])
  const [approved] = page.bill.model.boxes.filter(({ box_type }) => box_type === 'bmExec')
  if (!approved) throw new Error('no such box')
  // Both are needed for the second expectation: the state in the head and a box of type bmAudit.
  // The box gets its type back at the end.
  enter(page.head, { approvestatus: '2', execstatus: '1' })
  approved.box_type = 'bmAudit'
  expect(isOffered()).toEqual([false, false])
  approved.box_type = 'bmExec'
})

test('goods that are in stay in their places, and what is added to them can still be put somewhere', async () => {
  const { all } = server.store.recordsOf(purchaseInbound)
  const bill = all.find(
    ({ status, approvestatus, execstatus }) =>
      status === '0' && approvestatus === '2' && execstatus === '1',
  )
  const { page, goods, places, rows } = await open(purchase, Number(bill?.id))
  const mayPlace = (row: RecordRowModel | undefined) =>
    effectScope().run(() => new DetailRows(page.edited, places, row))?.mayAdd
  // The stored row takes no more places, while a row that was just added does, within the same
  // bill.
  expect([mayPlace(rows[0]), mayPlace(goods.addRecord())]).toEqual([false, true])
  // Also by an import.
  expect(findBlock([goods], places.catalog_id)).toBe(places)
})

test('no way into the warehouse is offered before the company has told which one it uses', async () => {
  const { page } = await open(purchase)
  const findOffer = async () => purchase.head?.imports?.({ bill: page.bill })
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { status: 500 })
  // A failed request must reach the caller as an error, not as a list of offers that might be
  // wrong.
  await expect(findOffer()).rejects.toThrow()
  server.disturb('store/parameter')
  // The cache isn't cleared in between, so this also shows that the failure was not kept as an
  // answer.
  expect(await findOffer()).toBeTypeOf('function')
})

test('what only some companies use is hidden once the company is known to do without it', async () => {
  const { page } = await open(purchase)
  const locks = [hiddenUnlessOn(warehouseParams.lots, 'storageid')]
  const showsAfter = async (answer: Parameters<typeof server.disturb>[1]) => {
    currentSession().cache.forgetCachedValue('StoreConfig')
    server.disturb('store/parameter', answer)
    await applyLocks(page.head, { locks }, { bill: page.bill })
    server.disturb('store/parameter')
    return page.head.findFormField('storageid')?.is_visible
  }
  // The order matters: a failure says nothing about the company, so the field stays visible. An
  // empty answer is an answer, and hides it.
  expect(await showsAfter({ status: 500 })).toBe(true)
  expect(await showsAfter({ body: '{"err_code":0,"result":[]}' })).toBe(false)
  currentSession().cache.forgetCachedValue('StoreConfig')
})

test('a notice is completed by hand, opened again, and stays as long as it is in use', async () => {
  const page = new BillListPage(inboundNotice, { boxType: 'bmOperator' })
  await page.start()
  await page.reload()
  const { rows } = page
  const notice = rows.list.rows.find(({ leftnum, status }) => Number(leftnum) && status === '0')
  const id = Number(notice?.id)
  // Finds the row by its id at each call, because the list may replace it after an action.
  const shown = () => rows.list.findRow(id) ?? {}
  const entries = () => rows.buildRowMoreActions(shown())
  const offered = async () => (await entries()).map(({ title }) => title)
  // The second entry is completion for an open notice and its undoing for a completed one, so one
  // helper serves both ways.
  const run = async () => (await entries())[1]?.action?.()
  const left = shown().leftnum
  expect(await offered()).toEqual([
    'product.generate_reports',
    'warehouse.manual_complete',
    'module.warehouse_inbound_purchase',
    'module.warehouse_inspection',
  ])

  await run()
  await vi.waitFor(() => expect(openPage).toHaveBeenCalledOnce())
  expect(openPage.mock.lastCall?.[0]).toBe('/warehouse/in_notify/view')
  expect(shown().leftnum).toBe(0)
  expect(await offered()).toEqual(['product.generate_reports', 'warehouse.undo_manual_complete'])
  await run()
  await vi.waitFor(() => expect(shown().leftnum).toBe(left))
  // Nobody could tell how much is left: the list finds out by itself.
  await run()
  await vi.waitFor(() => expect(shown().leftnum).toBe(0))
  // The question of what is left fails this time, yet the former number must come back.
  server.disturb('notify/left-num', { status: 500 })
  await run()
  await vi.waitFor(() => expect(shown().leftnum).toBe(left))
  server.disturb('notify/left-num')

  // Its goods came in long ago.
  expect(await rows.removeRow({ id: 501, status: '0' })).toBe(false)
  expect(overlay.snackBar || overlay.content?.text).toContain('warehouse.used_by_warehousing_bill')
  const question = 'warehouse.confirm_manual_completepublic.question_mark'
  expect(vi.mocked(showConfirmDialog)).toHaveBeenCalledWith(question)
})

test('a notice tells what is left of it once a bill that was made from it is saved', async () => {
  const list = new BillListPage(inboundNotice, { boxType: 'bmOperator' })
  await list.start()
  await list.reload()
  const { rows } = list
  const notice = rows.list.rows.find(({ leftnum, status }) => Number(leftnum) && status === '0')
  const entries = await rows.buildRowMoreActions(notice ?? {})
  pages.routes['/warehouse/inbound/purchase/edit'] = { page: vi.fn() }
  entries.find(({ title }) => title === 'module.warehouse_inbound_purchase')?.action?.()
  await vi.waitFor(() => expect(openPage).toHaveBeenCalledOnce())
  // The follow-on action hands its arguments to the mocked push. The edit page is built from them
  // by hand, so its callbacks still lead back to the list of notices.
  const args = openPage.mock.lastCall?.[1]
  if (!(args instanceof BillEditRouteArgs)) throw new Error('no bill')
  const page = new BillEditPage(inboundBills.purchase, args, vi.fn())
  await page.start()
  // Warehouse 99 has no places, so the receipt can be saved without filling in any.
  page.head.findFormField('storageid')?.setFormFieldValue('99')
  await page.save()
  // The receipt takes all that was left of the notice, so its row in the list has to drop to 0
  // without a reload by the test.
  await vi.waitFor(() => expect(rows.list.findRow(Number(notice?.id))?.leftnum).toBe(0))
})
