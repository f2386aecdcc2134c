/*
 * Puts the scanning of goods into warehouse bills through its paces against a sample server, with
 * the camera and four dialogs mocked. A typical test stores a notice with makeNotice, opens a bill
 * and a ScanImport on its goods with startScanning, and feeds codes through read. Then
 * runScanImport or goOn moves what was found into the goods rows and the places below them, and
 * the test compares rows, places, messages and often the stored bill. One server and one session
 * serve all tests, so a path changed with server.disturb stays changed until the same call without
 * an answer lifts it. The cached StoreConfig likewise has to be forgotten by hand before other
 * warehouse parameters can take effect.
 */
import { setTimeout } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { sumDecimals } from '@/core/decimals'
import { listMaps, type JsonMap } from '@/core/json'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import { checkBeforeSave } from '@/bills/edit/checks'
import type { BillModule } from '@/bills/model/module'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { scanCodeText } from '@/scan/open'
import { showBottomSheetPanel, showConfirmDialog, showTextInputSheet } from '@/ui/dialogs'
import { overlay } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { goingIn, goingOut, placesBelow, sumOf } from '@/warehouse/places'
import { ScanImport, type ScanWay } from '@/warehouse/scanning/scan-import'
import { inboundNotice } from '../../../sample-server/data/modules/inbound-notice.ts'
import { purchaseInbound } from '../../../sample-server/data/modules/inbound.ts'
import type { BillModule as SampleModule } from '../../../sample-server/data/modules/module.ts'
import { outboundNotice } from '../../../sample-server/data/modules/outbound.ts'
import { choose } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import counting from './counting'
import { inboundBills } from './inbound'
import inspection from './inspection'
import movement from './movement'
import { outboundBills } from './outbound'

// Vitest hoists vi.mock above the imports, so the bill modules imported higher up get this mock,
// too. It answers undefined until a test queues a code.
vi.mock('@/scan/open', () => ({ scanCodeText: vi.fn() }))
// The real module is spread first, so the dialogs that are not named here keep working. The four
// mocks resolve to nothing by default, which the code under test gets to see as a sheet that was
// closed without a choice.
vi.mock('@/ui/dialogs', async (load) => ({
  ...(await load<object>()),
  showTextInputSheet: vi.fn(),
  showBottomSheetPanel: vi.fn(),
  showConfirmDialog: vi.fn(),
}))

/**
 * Runs once, while the module loads and before the first test starts. Bills that one test stores
 * are therefore still there for the next, which is why makeNotice takes a fresh id each time.
 */
const server = await connectSampleServer()
await startSignedInSession(await login('demo123', 'boss'))

/**
 * Opens a bill as its page does; the default id of -1 means a new one. The keys that the page
 * reports after saving are collected in saved, so saved[0] is what a test needs to open the stored
 * bill again. The array is filled later than it is returned: read it after page.save().
 */
async function openBill(module: BillModule, id = -1) {
  const saved: number[] = []
  const opener = { onRowsChanged: vi.fn(), onRecordSaved: (key: number) => void saved.push(key) }
  const page = new BillEditPage(module, new BillEditRouteArgs(id, opener), vi.fn())
  await page.start()
  // A start that went wrong is told by loadError. Checked here, it stops the test at its cause and
  // not at some later step that misses its goods.
  expect(page.loadError).toBe('')
  const goods = page.bill.blocks.find(({ name }) => name === 'product')
  if (!goods) throw new Error('no goods')
  return { page, goods, saved, places: placesBelow(goods) }
}

/** As the sheet gets it that the goods open. */
async function findWay({ page, goods }: Awaited<ReturnType<typeof openBill>>) {
  // The wait below is content with any call so far. Without clearing, the panel of an earlier
  // sheet would satisfy it at once, and lastCall would hand back the way of that other bill.
  vi.mocked(showBottomSheetPanel).mockClear()
  // The action is started without waiting for its end, as a tap would do it. That the panel was
  // asked for is the sign that its properties can be read.
  goods.kind.scans?.(page.edited, goods)[0]?.action?.()
  await vi.waitFor(() => expect(showBottomSheetPanel).toHaveBeenCalled())
  const props = vi.mocked(showBottomSheetPanel).mock.lastCall?.[1] as { way: ScanWay } | undefined
  if (!props) throw new Error('nothing to scan')
  return props.way
}

/**
 * With a given way, the test decides itself how codes are looked up and the goods' own scan action
 * stays untouched; without one, findWay takes the way that the bill offers. The scan is started
 * before it is returned, so callers can read codes at once.
 */
async function startScanning(module: BillModule, given?: ScanWay, id?: number) {
  const bill = await openBill(module, id)
  const way = given ?? (await findWay(bill))
  const scan = new ScanImport(bill.page.edited, bill.goods, way)
  await scan.start()
  expect(scan.loadError).toBe('')
  // Queues one code and runs the step that asks for it. The answer holds for a single call: if the
  // step doesn't get as far as the camera, the code stays queued and the next step that scans
  // would receive it.
  const read = async (code: string, step: 'scanDocumentNumber' | 'scanImportBarcode') => {
    vi.mocked(scanCodeText).mockResolvedValueOnce(code)
    await scan[step]()
  }
  return { ...bill, scan, read }
}

// Opening another page resolves at once and shows nothing, so code that waits for a page to close
// goes straight on.
vi.spyOn(pages, 'push').mockResolvedValue(undefined)
// Drops codes that the test before has queued and not used up. The dialog mocks are not reset
// here: a test that counts their calls or sets a lasting answer has to clear them itself.
beforeEach(() => void vi.mocked(scanCodeText).mockReset())

/**
 * Throws with the name of the field where optional chaining would let a typed value vanish without
 * a sound, and the test would fail much later or not at all.
 */
const fieldOf = (row: RecordRowModel | undefined, name: string): FormField => {
  const field = row?.findFormField(name)
  if (!field) throw new Error(`no ${name}`)
  return field
}

/** A new notice of several articles, each of which it names once: of the older ones the goods have been dealt with. */
function makeNotice(module: SampleModule, values: JsonMap = {}) {
  const records = server.store.recordsOf(module)
  // Two or more rows, and as many different specno values as rows: three rows with two codes give
  // a set of size 2 and don't fit. Tests rely on this to find exactly one row by codeOf.
  const isFit = (bill: JsonMap) => {
    const rows = records.rowsOf('product', bill)
    return rows.length > 1 && new Set(rows.map(({ specno }) => specno)).size === rows.length
  }
  const model = records.all.findLast(isFit) ?? {}
  const id = records.nextId
  const state = { status: '0', approvestatus: '2', execstatus: '1', isfinish: 0 }
  // The order of the spreads decides: the given values win over the fixed state, and the state
  // over the copied bill. The id and the number come last and can't be overridden, so each notice
  // is found by its own number, made of the copied one and the new id.
  const bill: JsonMap = {
    ...model,
    ...state,
    ...values,
    id,
    scheduleno: `${model.scheduleno}-${id}`,
  }
  // Each row counts in single pieces, so its quantity and its stdnum are the same and can be
  // compared without converting. The recguid is what the goods of a bill later carry as their
  // sourceguid. With id 57, the second row gets the key 57001 and the guid notice-57-1.
  const rows = records.rowsOf('product', model).map((row, index): JsonMap => ({
    ...row,
    goodsunit: 'PC',
    unitrate: 1,
    stdnum: row.goodsnum,
    scheduleid: id,
    scheduleproductid: id * 1000 + index,
    recguid: `notice-${id}-${index}`,
  }))
  records.put(bill)
  records.putRows('product', bill, rows)
  return { bill, rows }
}

/**
 * Another place of the same warehouse, as the last two digits number the places within it: 101
 * leaves 1 and becomes 102, while 104 leaves 4 and becomes 103. Going down where possible avoids
 * running past the last place.
 */
const otherPlace = (row?: RecordRowModel) => {
  const place = Number(row?.data.locationid)
  return place % 100 > 1 ? place - 1 : place + 1
}

/**
 * Notices and stock are looked up by specno here. A missing row gives the text "undefined" and no
 * exception, so a wrong setup shows as a product that isn't found.
 */
const codeOf = ({ specno }: JsonMap = {}) => `${specno}`

test('boxes are scanned into an inbound bill one after the other', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const [first, second] = rows
  const way = { side: goingIn }
  const { page, goods, places, scan, read, saved } = await startScanning(inboundBills.purchase, way)

  // An unknown number leaves the scan without a bill, and only the message tells. The right number
  // right after it must still be taken.
  await read('4711', 'scanDocumentNumber')
  expect([scan.bill, overlay.content?.text]).toEqual([undefined, 'public.please_configure_first'])
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  expect(scan.bill?.number).toBe(notice.scheduleno)

  await read(codeOf(first), 'scanImportBarcode')
  // With nothing booked yet, the whole announced quantity is proposed, and the proposed places
  // share it out without a remainder.
  expect(scan.found?.quantity).toBe(first?.goodsnum)
  expect(
    sumOf(
      scan.places.map(({ data }) => data),
      'quantity',
    ),
  ).toBe(first?.goodsnum)

  // A wrong code changes nothing.
  await read('4711', 'scanImportBarcode')
  expect([scan.found?.code, overlay.content?.text]).toEqual([
    codeOf(first),
    'public.product_not_found',
  ])

  // Nor does another number, before somebody says that the goods may go.
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('no')
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  expect(scan.found?.code).toBe(codeOf(first))
  // The refused step may have left its number in the queue. Unless it is dropped, goOn would read
  // the number of the notice in place of the second code.
  vi.mocked(scanCodeText).mockReset()

  // One tap puts the goods in and goes on to the next box.
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(second))
  // One call does two things in order: it puts the first goods into the bill, then reads the next
  // code. So last tells about the first article while found is already the second.
  await scan.goOn()
  expect(scan.last?.quantity).toBe(`${first?.goodsnum} 个`)
  expect(scan.found?.code).toBe(codeOf(second))
  fieldOf(page.head, 'remark').enterText('by truck')
  expect(await scan.runScanImport()).toBe(true)
  expect(goods.recordsOf().map(({ specno, num }) => [specno, num])).toEqual([
    [first?.specno, first?.goodsnum],
    [second?.specno, second?.goodsnum],
  ])
  expect(page.head.data.remark).toBe('by truck')

  // The same box once more is told before it counts, and then adds up.
  await read(codeOf(first), 'scanImportBarcode')
  // Nothing is left of these goods, so the next step offered is to scan on, and not to import. A
  // typed quantity is what makes the same box count again.
  expect([scan.booked, scan.nextStep]).toEqual([first?.goodsnum, 'warehouse.scan_next'])
  fieldOf(scan.places[0], 'quantity').enterText('5')
  // The five go to a different place than the first ones. The row still grows to the announced
  // quantity plus 5, and the sum of its places has to follow, though they are now two.
  fieldOf(scan.places[0], 'locationid').setFormFieldValue(`${otherPlace(scan.places[0])}`)
  expect(await scan.runScanImport()).toBe(true)
  const [row] = goods.recordsOf()
  expect(row?.num).toBe(Number(first?.goodsnum) + 5)
  expect(sumOf(places?.recordsOf(row) ?? [], 'stocknum')).toBe(row?.num)

  await page.save()
  expect([overlay.snackBar, overlay.content?.text]).toEqual(['', 'common.save_success'])
  // Reads the bill back from the server under the key that the save has reported; the open page
  // alone would not prove what was stored.
  const stored = await openBill(inboundBills.purchase, saved[0])
  expect(stored.goods.recordsOf().map(({ num }) => num)).toEqual([row?.num, second?.goodsnum])

  // A colleague with a box of the same goods goes on to the next one, unless there are more of them than announced.
  const other = await startScanning(inboundBills.purchase, way)
  await other.read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await other.read(codeOf(second), 'scanImportBarcode')
  // This is a new bill, but the stored one has used up the notice. The found quantity is therefore
  // 0, and even a typed 5 is turned down by the import below.
  expect([other.scan.found?.quantity, other.scan.nextStep]).toEqual([0, 'warehouse.scan_next'])
  // No new goods can come from a notice that has nothing left.
  expect(overlay.content?.text).toBe('common.import_nothing')
  // The message that follows is the same text as the one on show. Hidden first, it can only be
  // there again because runScanImport has raised it.
  overlay.hide()
  fieldOf(other.scan.form, 'quantity').enterText('5')
  expect(other.scan.nextStep).toBe('warehouse.import_and_scan')
  expect(await other.scan.runScanImport()).toBe(false)
  expect(overlay.content?.text).toBe('common.import_nothing')
})

test('the rest of a delivery goes into the stored bill with one tap, and once', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const [code, quantity] = [codeOf(rows[0]), Number(rows[0]?.goodsnum)]
  const way = { side: goingIn }
  const first = await startScanning(inboundBills.purchase, way)
  await first.read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await first.read(code, 'scanImportBarcode')
  fieldOf(first.scan.form, 'quantity').enterText('5')
  expect(await first.scan.runScanImport()).toBe(true)
  await first.page.save()

  const { goods, scan, read } = await startScanning(inboundBills.purchase, way, first.saved[0])
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(code, 'scanImportBarcode')
  // The stored bill counts as well as the open one: 5 are booked, so of 30 announced pieces 25
  // would be proposed. goOn books those and reads the same code again, which then must find
  // nothing more to take.
  expect([scan.booked, scan.found?.quantity]).toEqual([5, quantity - 5])
  vi.mocked(scanCodeText).mockResolvedValueOnce(code)
  await scan.goOn()
  expect(goods.recordsOf().map(({ num }) => num)).toEqual([quantity])
  expect(scan.nextStep).toBe('warehouse.scan_next')
})

test.each([{ loseAnswer: true }, { status: 503 }])(
  'the rest is still expected after a first save that had no answer: %o',
  async (disturbance) => {
    const { bill: notice, rows } = makeNotice(inboundNotice)
    const quantity = Number(rows[0]?.goodsnum)
    const { page, scan, read } = await startScanning(inboundBills.purchase)
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    // Each round takes 5 and the next must expect 5 less: with 30 announced, that is 30, 25 and
    // 20. If the goods of the unanswered save were counted both as stored and as still open, the
    // second round would expect too few.
    for (const expected of [quantity, quantity - 5, quantity - 10]) {
      await read(codeOf(rows[0]), 'scanImportBarcode')
      expect(scan.found?.quantity).toBe(expected)
      fieldOf(scan.form, 'quantity').enterText('5')
      expect(await scan.runScanImport()).toBe(true)
      // Only the first round expects the full quantity, so only that one goes on to the disturbed
      // save. The later two scan into a page that doesn't know whether its bill was stored.
      if (expected < quantity) continue
      server.disturb('purchaseInstore/save', disturbance)
      await page.save()
      server.disturb('purchaseInstore/save')
    }
  },
)

test('what was scanned still counts after a save that failed while a colleague had changed the bill', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const way = { side: goingIn }
  const first = await startScanning(inboundBills.purchase, way)
  await first.read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await first.read(codeOf(rows[0]), 'scanImportBarcode')
  expect(await first.scan.runScanImport()).toBe(true)
  await first.page.save()
  // Both pages are opened before either changes anything, so each starts from the same stored
  // state and the later save meets a bill that has changed underneath.
  const [{ page }, theirs] = [
    await openBill(inboundBills.purchase, first.saved[0]),
    await openBill(inboundBills.purchase, first.saved[0]),
  ]
  // Takes edited and bill from the page at each call and builds a new scan on them. After the
  // failed save the page may hold other goods than before, and a scan made earlier would write
  // into the former ones.
  const scanFive = async () => {
    const { edited, bill } = page
    if (!bill.goods) throw new Error('no goods')
    const scan = new ScanImport(edited, bill.goods, way)
    await scan.start()
    vi.mocked(scanCodeText).mockResolvedValueOnce(`${notice.scheduleno}`)
    await scan.scanDocumentNumber()
    vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(rows[1]))
    await scan.scanImportBarcode()
    fieldOf(scan.form, 'quantity').enterText('5')
    expect(await scan.runScanImport()).toBe(true)
    return bill.goods.recordsOf().at(-1)?.num
  }
  expect(await scanFive()).toBe(5)
  fieldOf(theirs.page.head, 'remark').enterText('theirs')
  await theirs.page.save()
  server.disturb('purchaseInstore/save', { status: 503 })
  // The colleague's bill is stored by now, and this save fails after that. The page has taken over
  // the colleague's remark, yet the 5 scanned before must still be in the goods: the next 5 make
  // 10.
  await page.save()
  server.disturb('purchaseInstore/save')
  expect(page.head.data.remark).toBe('theirs')
  expect(await scanFive()).toBe(10)
})

/** The same goods in another unit. */
async function countIn(
  row: RecordRowModel | undefined,
  unit: string,
  pieces: string,
  quantity = goingIn.quantity,
) {
  // The pieces are worked out before the unit changes, since both factors are overwritten below.
  // For 24 single pieces packed by 12 that is 24 * 1 = 24, and then 24 / 12 = 2 cartons. The
  // quantity is entered after the pieces per unit, so that no rule of the unit has the last word
  // on it.
  const all = Number(row?.data[quantity]) * Number(row?.data.unitrate)
  fieldOf(row, 'goodsunit').enterText(unit)
  fieldOf(row, 'goodsunit').finishInput()
  fieldOf(row, 'unitrate').enterText(pieces)
  fieldOf(row, quantity).enterText(`${all / Number(pieces)}`)
  await row?.settle()
}

/**
 * What work needs for each way in: the bill to scan into, the kind of notice to make, and the
 * number for its import. The product way has no import, and none of the cases below asks for one
 * there.
 */
const ways = {
  notice: { module: inboundBills.purchase, notices: inboundNotice, importKind: 631222 },
  product: { module: inboundBills.other, notices: inboundNotice },
  shipment: { module: outboundBills.sale, notices: outboundNotice, importKind: 633136 },
}

/** The warehouse that the goods are scanned in. */
const sites = {
  'with places': '1',
  'in a warehouse without places': '99',
  'in a company without places': '1',
}

/** The steps of a keeper, some with the number that he types: how many of the goods the bill has after each of them. */
async function work(way: keyof typeof ways, site: keyof typeof sites, steps: string) {
  // The 0 stands first and is overwritten by the entry's own importKind. It only serves the way
  // that has none, so that the property exists for every entry.
  const { module, notices, importKind } = { importKind: 0, ...ways[way] }
  const { bill: notice, rows } = makeNotice(notices)
  // Each row announces 30, whatever the copied notice said, so that the expected counts in the
  // cases can be written as plain numbers.
  const announced = rows.map((row) => ({ ...row, goodsnum: 30 }))
  server.store.recordsOf(notices).putRows('product', notice, announced)
  // A server that answers 404 here knows no warehouse parameters, and that is taken as a company
  // without places. The cached answer of an earlier test has to go, too, or the path would not be
  // asked again.
  if (site === 'in a company without places') server.disturb('store/parameter', { status: 404 })
  currentSession().cache.forgetCachedValue('StoreConfig')
  // Also runs when an expectation fails halfway, so a broken case doesn't leave the following ones
  // in a company without places.
  onTestFinished(() => {
    server.disturb('store/parameter')
    currentSession().cache.forgetCachedValue('StoreConfig')
  })

  const open = async (id?: number) => {
    const opened = await startScanning(module, undefined, id)
    // The warehouse of the bill has to be there before anything is imported or scanned, as new
    // goods get theirs from it. Only ways that start from a notice ask for its number; products
    // are scanned right away.
    fieldOf(opened.page.head, 'storageid').setFormFieldValue(sites[site])
    if (opened.scan.isFromBill) await opened.read(`${notice.scheduleno}`, 'scanDocumentNumber')
    return opened
  }
  let opened = await open()
  // A function and not a value: the save step replaces opened by a freshly loaded bill, and a row
  // kept from before would belong to the closed page.
  const firstRow = () => opened.goods.table.rows.values().next().value
  const { quantity } = way === 'shipment' ? goingOut : goingIn
  // Counts pieces, not units, over all rows that come from the same source as the first. Goods
  // that lie in the bill as 2 cartons of 12 and 6 single pieces count as 2 * 12 + 6 * 1 = 30.
  const count = () => {
    const isSame = ({ sourceguid }: JsonMap) => sourceguid === firstRow()?.data.sourceguid
    const pieces = opened.goods.recordsOf().filter(isSame)
    return sumDecimals(pieces.map((row) => Number(row[quantity]) * Number(row.unitrate)))
  }

  // The first word of a step picks the entry, and the second is handed over as the typed number,
  // or as an empty text if there is none. A word without an entry changes nothing and just counts
  // again.
  const does: Record<string, (typed: string) => unknown> = {
    async import() {
      // The answer holds for as many questions as the import may ask. It is taken back right
      // after, so that later steps don't get a silent yes.
      vi.mocked(showConfirmDialog).mockResolvedValue('yes')
      await opened.page.edited.imports.importRecords(importKind, { ids: [`${notice.id}`] })
      vi.mocked(showConfirmDialog).mockReset()
    },
    async add(typed) {
      const row = opened.goods.addRecord()
      if (!row) throw new Error('no row')
      await opened.page.edited.prepareRow(opened.goods, row)
      await choose(row, 'goodscode', `${rows[0]?.goodscode}`)
      fieldOf(row, quantity).enterText(typed)
    },
    correct: (typed) => fieldOf(firstRow(), quantity).enterText(typed),
    pack: (typed) => countIn(firstRow(), 'CTN', typed, quantity),
    async save() {
      // Nobody has put away what else an import has brought.
      const [, ...others] = opened.goods.table.rows.keys()
      // Only the first row is followed by the cases. The rest of an import would have no places
      // yet and could keep the bill from being saved.
      opened.goods.removeRecords(...others)
      await opened.page.save()
      expect(overlay.snackBar).toBe('')
      // Goes on with the stored bill in a new page and a new scan, so that the steps after it
      // prove what was stored and not what the former page remembered.
      opened = await open(opened.saved[0])
    },
    async scan(typed) {
      const { scan, read } = opened
      await read(codeOf(rows[0]), 'scanImportBarcode')
      // Goods that come in are sent to the warehouse of the case. Those that go out keep the
      // proposal, since it follows from where they lie.
      if (way !== 'shipment') fieldOf(scan.form, 'storageid').setFormFieldValue(sites[site])
      if (typed) fieldOf(scan.form, 'quantity').enterText(typed)
      // Read before goOn, which goes on to the next code and may forget the current goods. Where
      // no new total is told, the quantity already booked must stay as it is.
      const told = scan.total ?? scan.booked
      // An empty code ends the scanning after the goods have been put in, so goOn counts one box
      // and not two.
      vi.mocked(scanCodeText).mockResolvedValueOnce('')
      await scan.goOn()
      // What the keeper was told before he agreed has to be what the bill has afterwards, in each
      // scan step of each case.
      expect(count()).toBe(told)
    },
  }
  const counts: number[] = []
  // "scan 5, scan" becomes the pairs scan with 5 and scan without a number; the defaults fill in
  // what is missing. Each step ends with settle, as the rules of a row can still be at work after
  // the step itself has returned.
  for (const [step = '', typed = ''] of steps.split(', ').map((text) => text.split(' '))) {
    await does[step]?.(typed)
    await firstRow()?.settle()
    counts.push(count())
  }
  return counts
}

const everywhere = [
  'with places',
  'in a warehouse without places',
  'in a company without places',
] as const
/**
 * The first entry is the site with places and the other two are those without. The order of the
 * list above therefore matters.
 */
const [withPlaces, ...without] = everywhere

/** How many of 30 announced goods the bill has after each step. */
const cases = [
  ['notice', everywhere, 'scan 5, scan, scan, scan 5, save, scan 5', [5, 30, 30, 35, 35, 40]],
  ['notice', everywhere, 'scan 5, save, scan, scan', [5, 5, 30, 30]],
  ['notice', everywhere, 'scan 14, save, correct 13, scan', [14, 14, 13, 30]],
  ['notice', [withPlaces], 'scan 14, save, correct 16, scan', [14, 14, 16, 30]],
  ['notice', everywhere, 'import, scan 10, scan 10, scan, scan 5', [30, 10, 20, 30, 35]],
  ['notice', everywhere, 'scan 14, save, import, scan 10, scan, scan 5', [14, 14, 30, 24, 30, 35]],
  ['notice', without, 'import, save, scan, scan 5', [30, 30, 30, 35]],
  ['notice', without, 'import, correct 28, scan 1, scan', [30, 28, 29, 30]],
  // What has no place yet gets one first.
  ['notice', [withPlaces], 'import, correct 28, scan, scan 1', [30, 28, 28, 29]],
  // Pieces don't become cartons.
  ['notice', everywhere, 'scan 24, pack 12, scan, scan 5', [24, 24, 30, 35]],
  ['notice', everywhere, 'scan 24, pack 12, save, scan, scan 5', [24, 24, 24, 30, 35]],
  ['product', everywhere, 'scan 24, pack 12, scan 5, scan 5', [24, 24, 29, 34]],
  ['shipment', [withPlaces], 'scan 24, pack 12, save, scan', [24, 24, 24, 30]],
  ['product', everywhere, 'scan 20, scan, scan 5, save, scan 5', [20, 20, 25, 25, 30]],
  ['product', everywhere, 'scan 20, save, correct 19, scan 5', [20, 20, 19, 24]],
  ['product', everywhere, 'add 20, scan, scan 5', [20, 20, 25]],
  ['shipment', [withPlaces], 'scan 5, save, scan, scan', [5, 5, 30, 30]],
  ['shipment', [withPlaces], 'scan 14, save, correct 13, scan', [14, 14, 13, 30]],
  ['shipment', [withPlaces], 'import, scan 10, scan 10, scan', [30, 10, 20, 30]],
  ['shipment', [withPlaces], 'scan 14, save, import, scan 10, scan', [14, 14, 30, 24, 30]],
  ['shipment', [withPlaces], 'import, save, scan, scan 5', [30, 30, 30, 35]],
] as const

// Turns each case into one test per site. The first one reads: 5 typed give 5; a scan without a
// number takes the remaining 25 and gives 30; another finds nothing left and stays at 30; 5 typed
// go beyond the notice to 35; saving changes nothing; 5 more give 40.
test.each(
  cases.flatMap(([way, where, steps, counts]) =>
    where.map((site) => [way, site, steps, counts] as const),
  ),
)('%s %s: %s', async (way, site, steps, counts) => {
  // Imported goods are a proposal until they are scanned. After "import, scan 10" the bill has 10
  // and not 40. With 14 stored, the import adds the other 16 to make 30, and a scan of 10 replaces
  // just those: 14 + 10 = 24. Once an import was saved, its 30 count as there, and further boxes
  // add to them.
  expect(await work(way, site, steps)).toEqual(counts)
})

test('a draft that other programs have stored without places gets them, and its goods count once', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const { page, saved } = await openBill(inboundBills.purchase)
  fieldOf(page.head, 'storageid').setFormFieldValue('1')
  await page.edited.imports.importRecords(631222, { ids: [`${notice.id}`] })
  // Lets a single save pass without places, which the bill's own check would otherwise have a say
  // in. Later saves use the real check again, since only one answer is queued.
  vi.spyOn(page.bill.model.module, 'checkBeforeSave').mockResolvedValueOnce(true)
  await page.save()
  expect(saved).toHaveLength(1)
  const { goods, places, scan, read } = await startScanning(
    inboundBills.purchase,
    undefined,
    saved[0],
  )
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(rows[0]))
  // The first call gives the stored goods their places and reads the queued code once more. The
  // second finds that they are complete: if it counted them again, the row would have twice the
  // announced quantity.
  await scan.goOn()
  await scan.goOn()
  const [row] = goods.recordsOf()
  expect([row?.num, sumOf(places?.recordsOf(row) ?? [], 'stocknum')]).toEqual([
    rows[0]?.goodsnum,
    rows[0]?.goodsnum,
  ])
})

test.each(['yes', 'no'] as const)(
  'goods that two keepers put into one place have it once, whoever is right: %s',
  async (answer) => {
    const { bill: notice, rows } = makeNotice(inboundNotice)
    // Opens the bill, scans the given number of the first article into it and leaves the page open
    // and unsaved, so the caller decides in which order the bills are stored.
    const put = async (quantity: string, id?: number) => {
      const opened = await startScanning(inboundBills.purchase, undefined, id)
      await opened.read(`${notice.scheduleno}`, 'scanDocumentNumber')
      await opened.read(codeOf(rows[0]), 'scanImportBarcode')
      fieldOf(opened.scan.form, 'quantity').enterText(quantity)
      expect(await opened.scan.runScanImport()).toBe(true)
      return opened
    }
    const { page, saved } = await put('14')
    await page.save()
    // Both start from the stored 14 and neither knows of the other: one page now holds 24, the
    // other 19.
    const [first, second] = [await put('10', saved[0]), await put('5', saved[0])]
    await first.page.save()
    vi.mocked(showConfirmDialog).mockResolvedValueOnce(answer)
    await second.page.save()
    expect(second.saved).toEqual(saved)
    const { goods, places } = await openBill(inboundBills.purchase, saved[0])
    await places?.load()
    // The second save meets the 24 of the first and asks. With yes, its own 14 + 5 = 19 are
    // stored; with no, the 24 stay. In neither case may they add up to 29, or the place be listed
    // twice.
    const quantity = answer === 'yes' ? 19 : 24
    expect([goods.recordsOf(), places?.recordsOf()]).toMatchObject([
      [{ num: quantity }],
      [{ stocknum: quantity }],
    ])
  },
)

test.each(['all', 'some'])(
  'whoever takes out %s of the stored goods to scan them anew hears that he has to save first',
  async (much) => {
    const { bill: notice, rows } = makeNotice(inboundNotice)
    const first = await startScanning(inboundBills.purchase)
    await first.read(`${notice.scheduleno}`, 'scanDocumentNumber')
    await first.read(codeOf(rows[0]), 'scanImportBarcode')
    await first.scan.goOn()
    await first.page.save()
    const { goods, scan, read } = await startScanning(
      inboundBills.purchase,
      undefined,
      first.saved[0],
    )
    const [row] = goods.table.rows.values()
    // Both branches leave the open bill with less than the server still has: either no goods at
    // all, or 5 in place of the stored quantity.
    if (much === 'all') goods.removeRecords(...goods.table.rows.keys())
    else fieldOf(row, 'num').enterText('5')
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    await read(codeOf(rows[0]), 'scanImportBarcode')
    fieldOf(scan.form, 'storageid').setFormFieldValue('3')
    expect(scan.nextStep).toBe('warehouse.import_and_scan')
    // More may have been stored than there ever was: only the keeper knows how many are left.
    const quantity = fieldOf(scan.form, 'quantity')
    // With all goods taken out, the announced quantity is proposed again. With a part left, no
    // number can be derived, and the field stays undefined until the keeper types one. Either way
    // the import is refused until the smaller bill was saved.
    expect(quantity.value).toBe(much === 'all' ? rows[0]?.goodsnum : undefined)
    quantity.enterText('5')
    expect(await scan.runScanImport()).toBe(false)
    expect(overlay.content?.text).toBe('common.import_after_saving')
  },
)

test.each(['company', 'warehouse'])(
  'in a %s without places the rest comes beside what is stored, row by row',
  async (kind) => {
    const { bill: notice, rows } = makeNotice(inboundNotice)
    const same = { specno: rows[0]?.specno, goodscode: 'both', goodsnum: 20 }
    // The notice names the same article in two rows of 20 each, told apart by their guids alone.
    // That is what makes the filling row by row visible.
    const twice = rows.slice(0, 2).map((row) => ({ ...row, ...same }))
    server.store.recordsOf(inboundNotice).putRows('product', notice, twice)
    if (kind === 'company') server.disturb('store/parameter', { status: 404 })
    currentSession().cache.forgetCachedValue('StoreConfig')
    const first = await openBill(inboundBills.purchase)
    fieldOf(first.page.head, 'storageid').setFormFieldValue('99')
    await first.page.edited.imports.importRecords(631222, { ids: [`${notice.id}`] })
    const [one, other] = first.goods.table.rows.values()
    // The rows are short by 15 and by 5. Without places, a scan has nothing but the rows
    // themselves to tell where the rest belongs.
    fieldOf(one, 'num').enterText('5')
    fieldOf(other, 'num').enterText('15')
    await first.page.save()

    const way = { side: goingIn }
    const { goods, scan, read } = await startScanning(inboundBills.purchase, way, first.saved[0])
    // The scan has read the parameters when it started, so the answer can be lifted here without
    // giving it places.
    server.disturb('store/parameter')
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    await read('both', 'scanImportBarcode')
    // The first goOn fills the first row from 5 to 20, the second the other from 15 to 20, and the
    // third finds both complete. A scan that took the whole rest at once, or began again, would
    // differ in the first or the last pair.
    for (const expected of [
      [20, 15],
      [20, 20],
      [20, 20],
    ]) {
      fieldOf(scan.form, 'storageid').setFormFieldValue('99')
      vi.mocked(scanCodeText).mockResolvedValueOnce('both')
      await scan.goOn()
      expect(goods.recordsOf().map(({ num }) => num)).toEqual(expected)
    }
  },
)

test('goods that an import has brought go where they are scanned to', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const { page, goods, scan, read } = await startScanning(inboundBills.purchase)
  fieldOf(page.head, 'storageid').setFormFieldValue('1')
  await page.edited.imports.importRecords(631222, { ids: [`${notice.id}`] })
  expect(goods.recordsOf()).toMatchObject(rows.map(() => ({ instorageid: '1' })))
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  fieldOf(scan.form, 'storageid').setFormFieldValue('3')

  // A place less doesn't mean fewer goods.
  scan.addSlotRow()
  const [first, second] = scan.places
  // The two places share the quantity, and then the second is removed. The form still says the
  // full number while the places hold 5 less, so the import has to refuse and not shrink the
  // goods.
  fieldOf(first, 'quantity').enterText(`${Number(rows[0]?.goodsnum) - 5}`)
  fieldOf(second, 'quantity').enterText('5')
  if (second) scan.removeSlotRow(second)
  expect(await scan.runScanImport()).toBe(false)
  expect(overlay.content?.text).toBe('public.quantity_does_not_match')
  fieldOf(first, 'quantity').enterText(`${rows[0]?.goodsnum}`)
  expect(await scan.runScanImport()).toBe(true)
  // Only the scanned row moves to warehouse 3. The others came with the same import and stay in 1,
  // where the head of the bill has sent them.
  expect(goods.recordsOf().map(({ instorageid, num }) => [instorageid, num])).toEqual(
    rows.map(({ goodsnum }, index) => [index ? '1' : '3', goodsnum]),
  )
})

test('of an article that a notice has twice, each row gets its boxes', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  // One code for all rows of the notice, while each keeps its own guid and quantity. The guid
  // alone can tell which row a box has filled.
  const twice = rows.map((row) => ({ ...row, specno: rows[0]?.specno, goodscode: 'both' }))
  server.store.recordsOf(inboundNotice).putRows('product', notice, twice)
  const { goods, scan, read } = await startScanning(inboundBills.purchase)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  for (const row of rows) {
    await read('both', 'scanImportBarcode')
    // Each reading must have moved on to a row of which nothing has come yet. A count by code
    // would already show the boxes of the rows before.
    expect(scan.booked).toBe(0)
    expect(await scan.runScanImport()).toBe(true)
    expect(goods.recordsOf().at(-1)).toMatchObject({ sourceguid: row.recguid, num: row.goodsnum })
  }
})

test('scanned cartons keep the number of their pieces', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const cartons = rows.map((row) => ({ ...row, goodsunit: 'CTN', goodsnum: 10, unitrate: 12 }))
  server.store.recordsOf(inboundNotice).putRows('product', notice, cartons)
  const { goods, scan, read } = await startScanning(inboundBills.purchase)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  fieldOf(scan.form, 'quantity').enterText('7')
  expect(await scan.runScanImport()).toBe(true)
  // The typed 7 are cartons: 7 * 12 = 84 in the standard unit.
  expect(goods.recordsOf()).toMatchObject([{ num: 7, unitrate: 12, stdnum: 84 }])

  // The rest does so, too, where somebody has counted the first ones by the piece.
  const [row] = goods.table.rows.values()
  await countIn(row, 'PC', '1')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  // The row now says 84 single pieces, but the notice counts in cartons: 84 / 12 = 7 are booked,
  // so 3 of the 10 are left. They get a row of their own, as a row has one unit and 84 pieces must
  // not turn into cartons.
  expect([scan.found?.quantity, scan.booked, scan.total]).toEqual([3, 7, 10])
  expect(await scan.runScanImport()).toBe(true)
  expect(goods.recordsOf()).toMatchObject([
    { num: 84, unitrate: 1 },
    { num: 3, unitrate: 12 },
  ])
})

test('goods that the bill expects in cartons are scanned in cartons', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const { page, goods, scan, read } = await startScanning(inboundBills.purchase)
  await page.edited.imports.importRecords(631222, { ids: [`${notice.id}`] })
  const [row] = goods.table.rows.values()
  // The imported row is turned into cartons of 10 before its code is read, so the proposal has to
  // be converted: a tenth of the announced pieces.
  await countIn(row, 'CTN', '10')
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  const cartons = Number(rows[0]?.goodsnum) / 10
  // The total equals the found quantity, and is not twice as much, because the imported goods are
  // still unscanned and give way. The same row takes them, so the number of rows stays.
  expect([scan.found?.quantity, scan.total]).toEqual([cartons, cartons])
  expect(await scan.runScanImport()).toBe(true)
  expect(goods.recordsOf().length).toBe(rows.length)
  expect(row?.data).toMatchObject({ num: cartons, unitrate: 10 })
})

test.each(['goodscode', 'specno'])(
  'goods of which another %s has come take no more of the announced ones',
  async (name) => {
    const { bill: notice, rows } = makeNotice(inboundNotice)
    const { goods, scan, read } = await startScanning(inboundBills.purchase)
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    await read(codeOf(rows[0]), 'scanImportBarcode')
    fieldOf(scan.form, 'quantity').enterText('5')
    expect(await scan.runScanImport()).toBe(true)
    const [row] = goods.table.rows.values()
    // The row keeps its link to the notice but is no longer the same article. Its 5 still count as
    // delivered, while the rest goes into a new row and leaves this one alone.
    fieldOf(row, name).setFormFieldValue('another')
    await read(codeOf(rows[0]), 'scanImportBarcode')
    expect(await scan.runScanImport()).toBe(true)
    expect(goods.recordsOf()).toMatchObject([
      { [name]: 'another', num: 5 },
      { [name]: rows[0]?.[name], num: Number(rows[0]?.goodsnum) - 5 },
    ])
  },
)

test('of several specifications with one code the user chooses', async () => {
  const { scan, read } = await startScanning(inboundBills.other)
  const data = { value: 'K1124', module_id: inboundBills.other.module_id }
  const products = listMaps((await currentSession().loadData('product/code', { data }))?.data)
  expect(products.length).toBeGreaterThan(1)
  // The user closes the first sheet and chooses index 1 in the second. After the first, nothing
  // may count as found; after the second, it must be the product at that index.
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce(undefined).mockResolvedValueOnce(1)
  await read('K1124', 'scanImportBarcode')
  expect(scan.found).toBeUndefined()
  await read('K1124', 'scanImportBarcode')
  expect(scan.found?.sourceGuid).toBe(products[1]?.recguid)
})

test('goods that have come in stay as they are, and more of the same comes beside them', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const isIn = ({ status, approvestatus, execstatus }: JsonMap) =>
    status === '0' && approvestatus === '2' && execstatus === '1'
  const id = Number(server.store.recordsOf(purchaseInbound).all.find(isIn)?.id)
  const { goods, places, scan, read } = await startScanning(inboundBills.purchase, undefined, id)
  await places?.load()
  const quantities = () =>
    goods.recordsOf().map((row) => [row.num, sumOf(places?.recordsOf(row) ?? [], 'stocknum')])
  const before = quantities()
  const [row] = goods.recordsOf()
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  // The server names the guid of a row that is already in the bill, so this is more of the same
  // goods, not something new. Only their state keeps them from being added to that row.
  const found = {
    master_id: `${rows[0]?.scheduleproductid}`,
    source_guid: row?.sourceguid,
    field_name_num: 5,
    locations: [{ instorageid: row?.instorageid, locationid: 101, amount: 1 }],
  }
  server.disturb('purchaseInstore/code', answer([found]))
  await read('any', 'scanImportBarcode')
  server.disturb('purchaseInstore/code')
  expect(scan.booked).toBe(row?.num)
  vi.mocked(showConfirmDialog).mockResolvedValueOnce('yes')
  expect(await scan.runScanImport()).toBe(true)
  // The rows and places from before are compared as a whole, followed by one new row whose 5 lie
  // in one place. Topping up the old row would change a pair at the front.
  expect(quantities()).toEqual([...before, [5, 5]])
})

test('what somebody has written about a place stays when more is scanned there', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const { goods, places, scan, read } = await startScanning(inboundBills.purchase)
  const row = goods.addRecord({ sourceguid: 'known', instorageid: '1', num: 5 })
  // The pallet is written by the user and no scan knows it. If the place were thrown away and made
  // anew, it would be lost.
  const place = { instorageid: '1', locationid: '101', stocknum: 5, goodsnum: 5, pallet: 'P7' }
  places?.addRecord(place, row)
  fieldOf(row, 'num').enterText('5')
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const found = {
    master_id: `${rows[0]?.scheduleproductid}`,
    source_guid: 'known',
    field_name_num: 8,
    locations: [{ instorageid: 1, locationid: 101, amount: 1 }],
  }
  server.disturb('purchaseInstore/code', answer([found]))
  await read('any', 'scanImportBarcode')
  server.disturb('purchaseInstore/code')
  expect(await scan.runScanImport()).toBe(true)
  // The place ends with 8 and not with 13, and it is still one record with its pallet. The answer
  // names the warehouse and the place as numbers while the record has texts, so they must match by
  // value.
  expect(places?.recordsOf(row?.data)).toMatchObject([{ ...place, stocknum: 8, goodsnum: 8 }])
})

const isDraft = ({ status, approvestatus }: JsonMap) => status === '0' && approvestatus === '0'

test.each(['stored', 'made from another notice'])(
  'a bill that was %s takes goods of another supplier only after one question, and keeps its own',
  async (kind) => {
    // Gives the customer both as a name and as a key. The name field has its key beside it with a
    // leading underscore, so the two have to agree.
    const named = (custname: string, custid: number) => ({ custname, custid, _custname: custid })
    const { bill: notice } = makeNotice(inboundNotice, { ...named('one', 901), stockno: 'A-1' })
    const other = makeNotice(inboundNotice, { ...named('another', 902), stockno: 'B-2' })
    const draft = server.store.recordsOf(purchaseInbound).all.find(isDraft)
    const id = kind === 'made from another notice' ? -1 : Number(draft?.id)
    const opened = await startScanning(inboundBills.purchase, { side: goingIn }, id)
    const { page, goods, scan, read } = opened
    if (id < 0) await page.edited.imports.importRecords(631222, { ids: [`${notice.id}`] })
    const { custname, stockno } = page.head.data
    expect(custname).toBeTruthy()
    const count = goods.recordsOf().length
    await read(`${other.bill.scheduleno}`, 'scanDocumentNumber')
    await read(codeOf(other.rows[0]), 'scanImportBarcode')
    const asked = vi.mocked(showConfirmDialog).mockClear()
    // The first attempt is declined, the second agreed to. Declining must leave the goods and the
    // counter of the scan as they were.
    asked.mockResolvedValueOnce('no').mockResolvedValueOnce('yes')
    expect([await scan.runScanImport(), goods.recordsOf().length, scan.count]).toEqual([
      false,
      count,
      0,
    ])
    expect(await scan.runScanImport()).toBe(true)
    await read(codeOf(other.rows[1]), 'scanImportBarcode')
    expect(await scan.runScanImport()).toBe(true)
    // One question per attempt makes two calls in all. The second box of the same notice comes in
    // without a third, because the user has agreed already.
    expect([asked.mock.calls.length, goods.recordsOf().length]).toEqual([2, count + 2])
    // The customer of the bill stays, while the order number of the other notice is appended with
    // a comma: both sources remain visible in the head.
    expect(page.head.data).toMatchObject({ custname, stockno: `${stockno},B-2` })
  },
)

test.each(['scanned', 'imported'])(
  'a bill whose goods were %s by mistake, and deleted, takes the supplier of those that are scanned next',
  async (way) => {
    const wrong = makeNotice(inboundNotice, { custname: 'one', stockno: 'A-1' })
    const right = makeNotice(inboundNotice, { custname: 'another', stockno: 'B-2' })
    const { page, goods, scan, read } = await startScanning(inboundBills.purchase, {
      side: goingIn,
    })
    const scanFirstOf = async ({ bill, rows }: typeof wrong) => {
      await read(`${bill.scheduleno}`, 'scanDocumentNumber')
      await read(codeOf(rows[0]), 'scanImportBarcode')
      expect(await scan.runScanImport()).toBe(true)
    }
    if (way === 'scanned') await scanFirstOf(wrong)
    else await page.edited.imports.importRecords(631222, { ids: [`${wrong.bill.id}`] })
    expect(page.head.data.custname).toBe('one')
    fieldOf(page.head, 'remark').enterText('by truck')
    // Without goods, nothing holds the bill to the first supplier any more. What the notice had
    // filled in may be replaced, but the remark was typed by the user and has to survive.
    goods.removeRecords(...goods.table.rows.keys())
    await scanFirstOf(right)
    const expected = { custname: 'another', stockno: 'B-2', remark: 'by truck' }
    expect(page.head.data).toMatchObject(expected)
  },
)

test('goods that go out are for the customer of the notice, also beside a product chosen by hand', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { page, goods, scan, read } = await startScanning(outboundBills.sale, { side: goingOut })
  const row = goods.addRecord()
  if (!row) throw new Error('no row')
  await page.edited.prepareRow(goods, row)
  await choose(row, 'goodscode', 'K1001')
  await row.settle()
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  expect(await scan.runScanImport()).toBe(true)
  // The row chosen by hand comes from no notice and brings no customer. Goods in the bill alone
  // therefore must not count as a sign that its customer is settled.
  expect(page.head.data.custname).toBe(notice.custname)
})

test.each(['new', 'stored'])(
  'what was written in a %s bill stays when its first box is scanned',
  async (kind) => {
    const { bill: notice, rows } = makeNotice(inboundNotice, { remark: 'by train' })
    const bills = server.store.recordsOf(purchaseInbound)
    // Customer and remark take different paths: the empty name is to be filled from the notice,
    // the written remark is to stay although the notice has one, too.
    const draft = { ...bills.all.find(isDraft), id: bills.nextId, custname: '', remark: 'by truck' }
    if (kind === 'stored') bills.put(draft)
    const id = kind === 'stored' ? draft.id : -1
    const { page, scan, read } = await startScanning(inboundBills.purchase, { side: goingIn }, id)
    if (id < 0) fieldOf(page.head, 'remark').enterText('by truck')
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    await read(codeOf(rows[0]), 'scanImportBarcode')
    expect(await scan.runScanImport()).toBe(true)
    expect(page.head.data).toMatchObject({ remark: 'by truck', custname: notice.custname })
  },
)

test('a customer who was chosen keeps his key, whose goods are scanned first', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { all } = server.store.recordsOf(outboundNotice)
  const other = all.find(({ custid }) => custid !== notice.custid)
  const { page, scan, read } = await startScanning(outboundBills.sale, { side: goingOut })
  await choose(page.head, 'custname', `${other?.custname}`)
  await page.head.settle()
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  expect(await scan.runScanImport()).toBe(true)
  const { custname, custid } = other ?? {}
  // Name, key and the key beside the name must all belong to the chosen customer. If scanning
  // filled just the key from the notice, the bill would show one customer and be stored for
  // another.
  expect(page.head.data).toMatchObject({ custname, custid, _custname: custid })
})

test('goods leave from where they lie, and no more than there are', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { goods, places, scan, read } = await startScanning(outboundBills.sale, { side: goingOut })
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  const [place] = scan.places
  const stock = Number(place?.data.stock)
  expect(stock).toBeGreaterThan(0)
  // One more than the proposed place has. The places can't cover it, so the import refuses and the
  // goods stay out of the bill.
  fieldOf(scan.form, 'quantity').enterText(`${stock + 1}`)
  expect(await scan.runScanImport()).toBe(false)
  expect(overlay.content?.text).toBe('public.quantity_does_not_match')
  // This time the number is typed at the place and the form follows it, so 7 are booked in the row
  // and in its places.
  fieldOf(place, 'quantity').enterText('7')
  expect(await scan.runScanImport()).toBe(true)
  const [row] = goods.recordsOf()
  expect([row?.goodsnum, sumOf(places?.recordsOf(row) ?? [], 'stocknum')]).toEqual([7, 7])
})

test('boxes of goods that lie in several places empty one after the other', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { goodscode, specno } = rows[0] ?? {}
  const announced = rows.map((row) => ({ ...row, goodscode, specno, goodsnum: 30 }))
  server.store.recordsOf(outboundNotice).putRows('product', notice, announced)
  const { goods, places, scan, read } = await startScanning(outboundBills.sale)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  // Asks the server for its true answer first and then changes only the places in it, so the guids
  // and quantities still belong to the notice.
  const data = { value: codeOf(rows[0]), id: scan.bill?.id }
  const found = await currentSession().loadDataList('saleOutstore/code', { data })
  const locations = [12, 50].map((amount, index) => ({
    goodscode,
    specno,
    instorageid: 1,
    locationid: 101 + index,
    amount,
  }))
  server.disturb('saleOutstore/code', answer(found.map((row) => ({ ...row, locations }))))
  // The first place has 12 and the second 50. Ten leave the first; ten more make 20, of which it
  // gives 12 and the second 8; the rest of 30 makes 12 and 18. The next row of the notice needs 30
  // more: the first place is empty by now, and the second has 50 - 18 = 32 left.
  for (const [typed, taken] of [
    ['10', [10]],
    ['10', [12, 8]],
    ['', [12, 18]],
    // For another contract.
    ['', [30]],
  ] as const) {
    await read(codeOf(rows[0]), 'scanImportBarcode')
    if (typed) fieldOf(scan.form, 'quantity').enterText(typed)
    expect(await scan.runScanImport()).toBe(true)
    expect(places?.recordsOf(goods.recordsOf().at(-1)).map(({ stocknum }) => stocknum)).toEqual(
      taken,
    )
  }
  server.disturb('saleOutstore/code')
})

test('the next box comes from a warehouse that still has some', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { scan, read } = await startScanning(outboundBills.sale)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const data = { value: codeOf(rows[0]), id: scan.bill?.id }
  const found = await currentSession().loadDataList('saleOutstore/code', { data })
  const locations = [1, 2].map((instorageid) => ({
    instorageid,
    locationid: instorageid * 100 + 1,
    amount: 12,
  }))
  server.disturb('saleOutstore/code', answer(found.map((row) => ({ ...row, locations }))))
  // Each warehouse has 12. Once the first 12 are booked, warehouse 1 is empty by the bill's own
  // count, though the server still answers as before, so the next proposal must be warehouse 2.
  for (const warehouse of ['1', '2']) {
    await read(codeOf(rows[0]), 'scanImportBarcode')
    expect(fieldOf(scan.form, 'storageid').value).toBe(warehouse)
    fieldOf(scan.form, 'quantity').enterText('12')
    expect(await scan.runScanImport()).toBe(true)
  }
  server.disturb('saleOutstore/code')
})

// Twenty cartons of 12 pieces are wanted, 240 in all. From 10 pieces no carton can be made, so the
// second place gives 20. From 100 come 8 whole ones, and 12 from the 180. From 126 and 114 whole
// cartons would make just 10 + 9 = 19, so both are emptied in parts: 10.5 and 9.5.
test.each([
  ['no carton from a few pieces', [10, 500], [0, 20]],
  ['as many as there are', [100, 180], [8, 12]],
  ['a part of one where there are only pieces left', [126, 114], [10.5, 9.5]],
])('cartons leave the places that have them: %s', async (_, amounts, taken) => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const cartons = rows.map((row) => ({ ...row, goodsunit: 'CTN', goodsnum: 20, unitrate: 12 }))
  server.store.recordsOf(outboundNotice).putRows('product', notice, cartons)
  const { goods, places, scan, read } = await startScanning(outboundBills.sale)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const data = { value: codeOf(rows[0]), id: scan.bill?.id }
  const [found] = await currentSession().loadDataList('saleOutstore/code', { data })
  const locations = amounts.map((amount, index) => ({
    instorageid: 1,
    locationid: 101 + index,
    amount,
  }))
  server.disturb('saleOutstore/code', answer([{ ...found, locations }]))
  await read(codeOf(rows[0]), 'scanImportBarcode')
  expect(scan.places.map((place) => place.data.quantity)).toEqual(taken)
  expect(await scan.runScanImport()).toBe(true)
  expect(goods.recordsOf()).toMatchObject([{ goodsnum: 20, stdnum: 240 }])
  const left = places?.recordsOf().map(({ stocknum }) => stocknum)
  // A place that gives nothing is shown in the sheet with 0, but it leaves no record in the bill.
  expect(left).toEqual(taken.filter(Boolean))

  // A notice that is used up no longer tells how many pieces a carton has.
  server.disturb('import/data', answer([]))
  await read(codeOf(rows[0]), 'scanImportBarcode')
  fieldOf(scan.form, 'quantity').enterText('1')
  // Without the pieces per carton, the stock can't be converted, so the typed carton is not laid
  // to any place.
  expect(scan.places[0]?.data.quantity).toBeFalsy()
  for (const path of ['saleOutstore/code', 'import/data']) server.disturb(path)
})

test('goods leave the warehouse that was scanned, and not that of the bill', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { page, goods, places, scan, read } = await startScanning(outboundBills.sale)
  fieldOf(page.head, 'storageid').setFormFieldValue('1')
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const data = { value: codeOf(rows[0]), id: scan.bill?.id }
  const [found] = await currentSession().loadDataList('saleOutstore/code', { data })
  server.disturb('saleOutstore/code', answer([{ ...found, locations: [] }]))
  await read(codeOf(rows[0]), 'scanImportBarcode')
  server.disturb('saleOutstore/code')
  fieldOf(scan.form, 'storageid').setFormFieldValue('2')
  expect(await scan.runScanImport()).toBe(true)
  const [row] = goods.table.rows.values()
  // The scan has brought no places, so the row looks for them itself, and that takes a moment.
  // Only after settle can it be said which warehouse they are from.
  await row?.settle()
  expect(row?.data.outstorageid).toBe('2')
  const warehouses = places?.recordsOf(row?.data).map(({ instorageid }) => Number(instorageid))
  // Warehouse 1 is the one in the head. It would appear here if the row had fallen back on the
  // bill after the user had chosen 2 in the sheet.
  expect(warehouses).not.toContain(1)
})

test.each(['known', 'still to come'])(
  'goods that an import has brought to go out count as they are scanned, also while their places are %s',
  async (state) => {
    const { bill: notice } = makeNotice(outboundNotice)
    const { page, goods, scan, read } = await startScanning(outboundBills.sale)
    fieldOf(page.head, 'storageid').setFormFieldValue('1')
    const place = { instorageid: 1, locationid: 101, amount: 1e6 }
    let release = () => {}
    // Holds back the answer about the stock until release is called. The executor of a promise
    // runs at once, so release is the real one before anybody can call it. The stock itself is so
    // large that it limits nothing.
    const until = new Promise<void>((resolve) => (release = resolve))
    server.disturb('store/amount', { ...answer([place]), until })
    await page.edited.imports.importRecords(633136, { ids: [`${notice.id}`] })
    const [row] = goods.table.rows.values()
    const before = Number(row?.data.goodsnum)
    if (state === 'known') {
      release()
      await row?.settle()
    }
    await read(`${notice.scheduleno}`, 'scanDocumentNumber')
    const found = { master_id: '1', source_guid: row?.data.sourceguid, field_name_num: 7 }
    server.disturb('saleOutstore/code', answer([{ ...found, locations: [place] }]))
    const reading = read('any', 'scanImportBarcode')
    // In the second state, reading the code may have to wait for the places that are still on
    // their way. The race gives it 50 ms to get that far before they arrive; waiting for the
    // reading alone could then last forever.
    await Promise.race([reading, setTimeout(50)])
    release()
    await reading
    // The imported quantity is told as booked, but the total is the scanned 7 and not the sum,
    // since unscanned goods give way. Late places must not bring the imported quantity back.
    expect([scan.booked, scan.total]).toEqual([before, 7])
    expect(await scan.runScanImport()).toBe(true)
    for (const path of ['saleOutstore/code', 'store/amount']) server.disturb(path)
    expect(row?.data.goodsnum).toBe(7)
    expect(sumOf(placesBelow(goods)?.recordsOf(row?.data) ?? [], 'stocknum')).toBe(7)
  },
)

test('goods that lie in no place of their warehouse leave from none', async () => {
  const { bill: notice } = makeNotice(outboundNotice)
  const { scan, read } = await startScanning(outboundBills.sale, { side: goingOut })
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const locations = [{ instorageid: 1, locationid: 0, amount: 5 }]
  const result = [{ master_id: '1', source_guid: 'none', field_name_num: 3, locations }]
  server.disturb('saleOutstore/code', { body: JSON.stringify({ err_code: 0, result }) })
  // The second code gets the same answer as the first. A place with the key 0 has to be offered in
  // both readings, as the stock lies in the warehouse without a place.
  for (const code of ['any', 'other']) await read(code, 'scanImportBarcode')
  server.disturb('saleOutstore/code')
  expect(scan.places.map(({ data }) => data)).toMatchObject([
    { locationid: '0', quantity: 3, stock: '5' },
  ])
  // Another place begins as one of the warehouse.
  scan.addSlotRow()
  expect(Number(scan.places[1]?.data.locationid)).toBeGreaterThan(0)
})

test('who scans goods that lie nowhere any more hears that their former quantity is replaced', async () => {
  const { bill: notice } = makeNotice(outboundNotice)
  const { page, goods, places, scan, read } = await startScanning(outboundBills.sale)
  fieldOf(page.head, 'storageid').setFormFieldValue('1')
  const typed = { sourceguid: 'left', outstorageid: '1', goodsnum: 40 }
  const row = goods.addRecord(typed)
  places?.addRecord({ instorageid: 1, locationid: 101, stocknum: 40 }, row)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const result = [{ master_id: '1', source_guid: 'left', field_name_num: 3, locations: [] }]
  server.disturb('saleOutstore/code', answer(result))
  await read('any', 'scanImportBarcode')
  server.disturb('saleOutstore/code')
  // The 40 have never been scanned, so 3 replace them. Both numbers are told before the import,
  // and the empty list of places doesn't change that.
  expect([scan.booked, scan.total]).toEqual([40, 3])
  expect(await scan.runScanImport()).toBe(true)
  expect(row?.data.goodsnum).toBe(3)
})

test('products are scanned into what follows from no other bill', async () => {
  const modules = [
    [inboundBills.other, 'num'],
    [inspection, 'goodsnum'],
  ] as const
  for (const [module, quantity] of modules) {
    const { page, goods, saved, scan, read } = await startScanning(module)
    await read('4711', 'scanImportBarcode')
    expect(scan.found).toBeUndefined()
    const [product] = await currentSession().loadDataList('storage/batch-get', {
      data: { module_id: 6371, pagesize: 1, pageindex: 1, device: 0 },
    })
    await read(codeOf(product), 'scanImportBarcode')
    fieldOf(scan.form, 'storageid').setFormFieldValue('1')
    fieldOf(scan.form, 'quantity').enterText('12')
    expect(await scan.runScanImport()).toBe(true)
    expect(goods.recordsOf()).toMatchObject([
      { specno: product?.specno, [quantity]: 12, stdnum: 12 },
    ])

    // Of the next box nobody but the user knows how many are in it.
    await read(codeOf(product), 'scanImportBarcode')
    // A product has no announced quantity, so no rest can be proposed. The typed 8 are then added
    // to the 12 that are there.
    expect(scan.nextStep).toBe('warehouse.scan_next')
    fieldOf(scan.form, 'quantity').enterText('8')
    vi.mocked(scanCodeText).mockResolvedValueOnce('')
    await scan.goOn()
    expect(goods.recordsOf()).toMatchObject([{ [quantity]: 20, stdnum: 20 }])

    await page.save()
    const stored = await startScanning(module, undefined, saved[0])
    await stored.read(codeOf(product), 'scanImportBarcode')
    // The 20 are found again in the stored bill by the product alone, without a notice that could
    // connect the two.
    expect([stored.scan.booked, stored.scan.nextStep]).toEqual([20, 'warehouse.scan_next'])
  }
})

test('goods come into a warehouse that has no places', async () => {
  const { page, scan, read } = await startScanning(inboundBills.other)
  await read(codeOf(server.store.stock.entries[0]?.row), 'scanImportBarcode')
  // Nobody is asked before he has entered something.
  expect(await scan.confirmCancel()).toBe(true)
  fieldOf(scan.form, 'storageid').setFormFieldValue('99')
  fieldOf(scan.form, 'quantity').enterText('12')
  // Evaluated from left to right: the goods are put in first, and the check before saving then has
  // to accept them without a place.
  expect([await scan.runScanImport(), await checkBeforeSave(page.edited)]).toEqual([true, true])
})

test('more of the same article adds up in the next sheet, too, and what an import proposes gives way', async () => {
  const { goods, page, scan } = await startScanning(inspection)
  const [product] = await currentSession().loadDataList('storage/batch-get', {
    data: { module_id: 6371, pagesize: 1, pageindex: 1, device: 0 },
  })
  // Scans one article with a typed quantity and returns what the sheet had told before the import,
  // followed by what the row has after it. The last two numbers have to agree.
  const put = async (sheet: ScanImport, quantity: string) => {
    vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(product))
    await sheet.scanImportBarcode()
    fieldOf(sheet.form, 'quantity').enterText(quantity)
    const told = [sheet.booked, sheet.total]
    // Nobody is asked for a warehouse: the goods are only looked at.
    expect(await sheet.runScanImport()).toBe(true)
    return [...told, goods.recordsOf()[0]?.goodsnum]
  }
  expect(fieldOf(scan.form, 'storageid').is_visible).toBe(false)
  expect(await put(scan, '10')).toEqual([0, 10, 10])
  // findWay reads the page and the goods only; the other two entries are there to complete the
  // type.
  const way = await findWay({ page, goods, saved: [], places: undefined })
  const next = new ScanImport(page.edited, goods, way)
  await next.start()
  // Some servers fill up guids with blanks.
  const data = { value: codeOf(product), module_id: 6316 }
  const known = listMaps((await currentSession().loadData('product/code', { data }))?.data)
  const found = known.map((row) => ({ ...row, recguid: `${row.recguid}  ` }))
  server.disturb('product/code', answer(found))
  // The sheet is a new one, the goods are not: 10 are booked, and 7 more make 17. The guid comes
  // with two blanks at its end and must still match the one stored in the row.
  expect(await put(next, '7')).toEqual([10, 17, 17])
  server.disturb('product/code')

  const [{ recguid: _guid, ...typed } = {}] = goods.recordsOf()
  goods.removeRecords(...goods.table.rows.keys())
  // The same goods once more, but as a record that no scan has brought. Its 40 are a proposal, so
  // the 3 replace them; the blanks are now on the side of the row.
  goods.addRecord({ ...typed, sourceguid: `${typed.sourceguid}  `, goodsnum: 40 })
  expect(await put(next, '3')).toEqual([40, 3, 3])

  // What the server doesn't name can't be brought in.
  server.disturb('product/code', answer(known.map((row) => ({ ...row, recguid: null }))))
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(product))
  await next.scanImportBarcode()
  fieldOf(next.form, 'quantity').enterText('2')
  expect(await next.runScanImport()).toBe(false)
  expect([overlay.content?.text, goods.recordsOf().length]).toEqual(['common.import_missing', 1])
  server.disturb('product/code')
})

test('goods that are scanned out keep their warehouse and places without another look at the stock', async () => {
  const { bill: notice, rows } = makeNotice(outboundNotice)
  const { goods, places, scan, read } = await startScanning(outboundBills.sale)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  const warehouse = fieldOf(scan.form, 'storageid').value
  // From here on, each question about the stock would fail. The places have been settled in the
  // sheet, and a row that asked again could lose or replace them.
  server.disturb('store/amount', { status: 500 })
  expect(await scan.runScanImport()).toBe(true)
  server.disturb('store/amount')
  const [row] = goods.recordsOf()
  expect(row?.outstorageid).toBe(warehouse)
  expect(sumOf(places?.recordsOf(row) ?? [], 'stocknum')).toBe(rows[0]?.goodsnum)
})

/**
 * The envelope of a successful answer around a given result. Tests further up use it as well:
 * their bodies run only after the whole module was loaded, so the constant is set by then.
 */
const answer = (result: unknown) => ({ body: JSON.stringify({ err_code: 0, result }) })

/** The article lies in two places: the user takes the second. */
async function scanFromSecondPlace(module: BillModule, path: string, second = 102) {
  const [stored] = server.store.stock.entries
  const value = codeOf(stored?.row)
  const data = { value, module_id: module.module_id }
  // The true article is fetched before the path is disturbed, so the made-up places carry real
  // product fields.
  const [article] = listMaps((await currentSession().loadData(path, { data }))?.data)
  const { goods, page } = await openBill(module)
  // Three places with a lot each, of which 9999 has no name. The chosen index 1 is the one given
  // as second.
  const found = [101, second, 9999].map((locationid) => ({
    ...article,
    instorageid: 1,
    locationid,
    lotno: `L${locationid}`,
  }))
  const select_fields = [{ field_name: 'specno', field_caption: 'No.' }]
  // Both answers stay in force when this function returns, because callers go on typing quantities
  // that ask for the stock. They have to lift the paths themselves.
  server.disturb(path, answer({ data: found, select_fields }))
  server.disturb('otherOutstore/storage', answer(found.map((row) => ({ ...row, amount: 50 }))))
  vi.mocked(scanCodeText).mockResolvedValueOnce(value)
  vi.mocked(showBottomSheetPanel).mockResolvedValueOnce(1)
  const opened = vi.spyOn(page.edited, 'openRow').mockResolvedValue(undefined)
  // Who can't ask for the names has the numbers to choose by.
  server.disturb('dictionary/list', { status: 500 })
  goods.kind.scans?.(page.edited, goods)[0]?.action?.()
  // The row is opened once it has been added, so this call is the sign that the goods can be read.
  await vi.waitFor(() => expect(opened).toHaveBeenCalled())
  server.disturb('dictionary/list')
  const [row] = goods.table.rows.values()
  await row?.settle()
  return { goods, row }
}

test('an article leaves the place that the user has chosen', async () => {
  const moved = await scanFromSecondPlace(movement, 'transfer/code')
  const offered = vi.mocked(showBottomSheetPanel).mock.lastCall?.[1] as Record<string, JsonMap[]>
  // Known places are shown by their names, and the one without a name falls back on its number.
  expect(offered.rows?.map(({ locationid }) => locationid)).toEqual(['A-01', 'A-02', '9999'])
  expect(offered.columns?.map(({ field }) => field)).toContain('lotno')
  expect(offered.columns?.[0]?.field).toBe('instoragename')
  const asked = server.requests.findLast(({ path }) => path === 'transfer/storage-detail')
  // The question about the stock must carry the second place, its lot and its warehouse. With the
  // first one's values, the row would look right and be moved from the wrong place.
  expect(asked?.body).toMatchObject({ location_id: 102, lot_no: 'L102', instorage_id: 1 })
  expect(moved.row?.data.lotno).toBe('L102')

  // The second time it lies in no place of its warehouse.
  for (const place of [102, 0]) {
    // With 102 and with 0, the 4 pieces leave the chosen place out of a stock of 50. The 0 is a
    // valid key here; taken as missing, it would let the goods leave another place.
    const { goods, row } = await scanFromSecondPlace(outboundBills.other, 'product/code', place)
    fieldOf(row, 'goodsnum').enterText('4')
    await row?.settle()
    expect(placesBelow(goods)?.recordsOf(row?.data)).toMatchObject([
      { locationid: `${place}`, stocknum: 4, storagenum: 50 },
    ])
  }
  for (const path of ['transfer/code', 'product/code', 'otherOutstore/storage']) {
    server.disturb(path)
  }
})

test('what lies in no place is moved from none', async () => {
  const stock = [102, 0].map((inlocationid) => ({ inlocationid, allownum: 50, locaallownum: 50 }))
  server.disturb('transfer/storage-detail', answer(stock))
  const { goods, row } = await scanFromSecondPlace(movement, 'transfer/code', 0)
  fieldOf(row, 'num').enterText('4')
  await row?.settle()
  const places = goods.childBlocks.find(({ name }) => name === 'detail')
  // Of the two places with the same stock, the one with the key 0 has to be taken, though 102
  // comes first in the answer.
  expect(places?.recordsOf(row?.data)).toMatchObject([{ inlocationid: '0', stocknum: 4 }])
  for (const path of ['transfer/code', 'otherOutstore/storage', 'transfer/storage-detail']) {
    server.disturb(path)
  }
})

test('all of the stock that has a code leaves from where it lies', async () => {
  const { goods, page, places } = await openBill(outboundBills.other)
  const codes = server.store.stock.entries
    .filter(({ quantity }) => quantity > 0)
    .map(({ row }) => codeOf(row))
  // Finds a code that the stock has at least twice: at its second occurrence, indexOf still gives
  // the first position, which is smaller. For the codes A, B, A that is the A at index 2.
  const value = codes.find((code, index) => code && codes.indexOf(code) < index) ?? ''
  const data = { value, page_size: 50, page_index: 1 }
  const path = 'otherOutstore/query-store'
  const stock = await currentSession().loadDataList(path, { data })
  // In two places of one warehouse.
  const found: JsonMap[] = stock.map((row, index) => ({
    ...row,
    instorageid: 1,
    locationid: 101 + index,
  }))
  server.disturb(path, answer(found))
  server.disturb('otherOutstore/storage', answer(found.map((row) => ({ ...row, amount: 50 }))))
  vi.mocked(scanCodeText).mockResolvedValueOnce(value)
  // The second scan action of the goods, which brings in all that have the code without asking for
  // a choice.
  goods.kind.scans?.(page.edited, goods)[1]?.action?.()
  await vi.waitFor(() => expect(places?.recordsOf()).toHaveLength(2))
  expect(places?.recordsOf()).toMatchObject(found.map(({ amount }) => ({ storagenum: amount })))
  for (const row of goods.table.rows.values()) {
    fieldOf(row, 'goodsnum').enterText('4')
    await row.settle()
  }
  // The rows are of the same code and warehouse. Each 4 must stay in the place that its row came
  // with, and not both leave the first.
  expect(places?.recordsOf()).toMatchObject([
    { locationid: '101', stocknum: 4 },
    { locationid: '102', stocknum: 4 },
  ])
  for (const disturbed of [path, 'otherOutstore/storage']) server.disturb(disturbed)
})

test('an article that is scanned out leaves the warehouse where it lies', async () => {
  const { goods, page } = await openBill(outboundBills.other)
  const [article] = server.store.stock.entries.filter(
    ({ warehouseId, quantity }) => warehouseId !== 1 && quantity > 0,
  )
  fieldOf(page.head, 'storageid').setFormFieldValue('1')
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(article?.row))
  void goods.kind.scans?.(page.edited, goods)[0]?.action?.()
  await vi.waitFor(() => expect(goods.recordsOf()).toHaveLength(1))
  const [row] = goods.table.rows.values()
  // The head says warehouse 1, but the article doesn't lie there. The value from the stock has to
  // win over the one that an empty field would take from the bill.
  await vi.waitFor(() => expect(row?.data.outstorageid).toBe(`${article?.warehouseId}`))
  fieldOf(row, 'goodsnum').setFormFieldValue(1)
  // Runs what a save would run first, which also waits for places that are still to be taken. The
  // quantity of 1 must then lie somewhere.
  await row?.runBeforeSaveHooks()
  const places = placesBelow(goods)?.recordsOf(row?.data) ?? []
  expect(sumOf(places, 'stocknum')).toBe(1)
})

test('a box counts only once it is known how many are there already', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const { scan, read } = await startScanning(inboundBills.purchase, { side: goingIn }, 1)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  server.disturb('purchaseInstore/location', { status: 500, body: '{}' })
  await read(codeOf(rows[0]), 'scanImportBarcode')
  // Without the stored places, it can't be told how much of the goods is there already, and a
  // proposal might count them twice. So nothing is found, and the same code works once the server
  // answers.
  expect(scan.found).toBeUndefined()
  expect(overlay.content?.look).toBe('error')
  server.disturb('purchaseInstore/location')
  await read(codeOf(rows[0]), 'scanImportBarcode')
  expect(scan.found?.code).toBe(codeOf(rows[0]))
})

test('nobody scans before it is known whether the warehouses have places', async () => {
  const { page, goods } = await openBill(inboundBills.purchase)
  const scan = new ScanImport(page.edited, goods, { side: goingIn })
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { status: 500 })
  await scan.start()
  // A failing server leaves the question open, which blocks scanning. A 404 is an answer, namely
  // that there are no places, and scanning can begin.
  expect(scan.loadState).toBe('failed')
  // Some servers know no parameters.
  server.disturb('store/parameter', { status: 404 })
  await scan.start()
  expect([scan.loadState, scan.hasPlaces]).toEqual(['ready', false])
  server.disturb('store/parameter')
  await scan.start()
  // The third start finds places without the cache being cleared in between, so the 404 before it
  // has not been kept as a lasting answer.
  expect([scan.loadState, scan.hasPlaces]).toEqual(['ready', true])
})

test.each([
  ['into a movement', movement, 0],
  ['out of the stock', outboundBills.other, 0],
  ['out of the stock with all that have its code', outboundBills.other, 1],
])('nor is an article scanned %s', async (_, module, way) => {
  const { goods, page } = await openBill(module)
  const article = server.store.stock.entries.find(({ quantity }) => quantity > 0)
  currentSession().cache.forgetCachedValue('StoreConfig')
  server.disturb('store/parameter', { status: 500 })
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(article?.row))
  // Takes away the message of an earlier test. Otherwise the wait below could be over before the
  // scan has even begun.
  overlay.hide()
  goods.kind.scans?.(page.edited, goods)[way]?.action?.()
  await vi.waitFor(() => expect(overlay.content?.look).toBe('error'))
  server.disturb('store/parameter')
  expect(goods.recordsOf()).toEqual([])
})

test('incoming goods are offered the place where such goods lie, also where nobody says how many come', async () => {
  const { bill: notice } = makeNotice(inboundNotice)
  const { goods, scan, read } = await startScanning(inboundBills.purchase)
  await read(`${notice.scheduleno}`, 'scanDocumentNumber')
  const path = 'purchaseInstore/code'
  const offered = async (...locations: readonly JsonMap[]) => {
    const result = { data: [{ master_id: '1', source_guid: 'none', locations }] }
    server.disturb(path, { body: JSON.stringify({ err_code: 0, result }) })
    await read('any', 'scanImportBarcode')
    server.disturb(path)
    const [{ data } = {}] = scan.places
    return [fieldOf(scan.form, 'storageid').value, data?.locationid]
  }
  const known = { instorageid: 2, locationid: 202, amount: 5 }
  // The numbers of the answer arrive in the form as texts, and the place is offered although the
  // answer names no quantity.
  expect(await offered(known)).toEqual(['2', '202'])
  // What lies nowhere yet goes where the last goods went.
  goods.addRecord({ instorageid: '2' })
  // A warehouse of 0 means that the article lies nowhere yet. The row added before went to
  // warehouse 2, and that becomes the proposal.
  const [warehouse] = await offered({ instorageid: 0, locationid: 0, amount: 0 })
  expect(warehouse).toBe('2')
})

test('the next box of the same goods goes where the last one went, also after a save', async () => {
  const { bill: notice, rows } = makeNotice(inboundNotice)
  const [code, other] = rows.map(codeOf)
  const open = async (id?: number) => {
    const opened = await startScanning(inboundBills.purchase, undefined, id)
    await opened.read(`${notice.scheduleno}`, 'scanDocumentNumber')
    return opened
  }
  // Reads another article in between, so that the proposal for the first is made anew and is not
  // just what the form still shows.
  const offered = async ({ scan, read }: Awaited<ReturnType<typeof open>>) => {
    await read(`${other}`, 'scanImportBarcode')
    await read(`${code}`, 'scanImportBarcode')
    const [{ data } = {}] = scan.places
    return [fieldOf(scan.form, 'storageid').value, data?.locationid]
  }
  const opened = await open()
  const { page, saved, scan } = opened
  const [warehouse] = await offered(opened)
  // Picks a warehouse and place that differ from the first proposal. If they were the same, the
  // test would pass without anything being remembered.
  const chosen = warehouse === '1' ? ['2', '204'] : ['1', '104']
  fieldOf(scan.form, 'storageid').setFormFieldValue(chosen[0])
  fieldOf(scan.form, 'quantity').enterText('5')
  fieldOf(scan.places[0], 'locationid').setFormFieldValue(chosen[1])
  expect(await scan.runScanImport()).toBe(true)
  expect(await offered(opened)).toEqual(chosen)
  await page.save()
  // A new page has no memory of the last sheet, so the place can only come from the stored bill.
  expect(await offered(await open(saved[0]))).toEqual(chosen)
})

test('an article of the stock is scanned into a movement with its place', async () => {
  const { goods, page } = await openBill(movement)
  const data = { module_id: 6371, pagesize: 1, pageindex: 1, device: 0 }
  const [article] = await currentSession().loadDataList('storage/batch-get', { data })
  vi.mocked(scanCodeText).mockResolvedValueOnce(codeOf(article))
  overlay.hide()
  goods.kind.scans?.(page.edited, goods)[0]?.action?.()
  // Nobody can use the page before.
  await vi.waitFor(() => expect(overlay.content?.text).toBe('public.import_successful'))
  const [row] = goods.table.rows.values()
  await row?.settle()
  fieldOf(row, 'num').enterText('5')
  await row?.settle()
  expect(await movement.checkBeforeSave?.(page.bill)).toBe(true)

  // Without an answer it has come without its place.
  const places = goods.childBlocks.find(({ name }) => name === 'detail')
  places?.removeRecords(...places.table.rows.keys())
  fieldOf(row, 'num').enterText('6')
  await row?.settle()
  expect(await movement.checkBeforeSave?.(page.bill)).toBe(true)

  // Not every server says how much lies there.
  Object.assign(row?.data ?? {}, { amount: null })
  expect(await movement.checkBeforeSave?.(page.bill)).toBe(true)
})

test('an article is counted by its code, in each of its places', async () => {
  const { goods, page } = await openBill(counting, 24)
  const [row] = goods.recordsOf()
  const scan = goods.kind.scans?.(page.edited, goods)[0]
  // The typed answer stays in force until the next call, unlike the code, which holds once. The
  // action is not awaited, so each caller waits for its effect.
  const count = async (code: unknown, answer?: string) => {
    vi.mocked(scanCodeText).mockResolvedValueOnce(`${code}`)
    vi.mocked(showTextInputSheet).mockResolvedValue(answer)
    scan?.action?.()
  }
  await count(row?.barcode, `${Number(row?.amount) - 3}`)
  // The difference is what is on the books less what was counted: three fewer counted give 3, not
  // -3.
  await vi.waitFor(() => expect(goods.recordsOf()[0]?.caluamount).toBe(3))
  const question = () => vi.mocked(showTextInputSheet).mock.lastCall?.[0]
  expect(question()).toContain('warehouse.number_of_copies')
  await count('4711')
  await vi.waitFor(() => expect(overlay.content?.text).toBe('warehouse.product_not_found'))
  await count(row?.barcode, '1.2.3')
  await vi.waitFor(() => expect(overlay.content?.text).toBe('public.wrong_input'))
  // The text that is no number was refused, so the difference of the earlier count is still there.
  expect(goods.recordsOf()[0]?.caluamount).toBe(3)
  const counted = goods.table.rows.get(Number(row?.checkproductid))
  // Some form or other doesn't tell how many decimals there can be.
  fieldOf(counted, 'actamount').redefine({ precision: 0 })
  fieldOf(counted, 'amount').is_visible = false
  await count(row?.barcode, '7.5')
  await vi.waitFor(() => expect(goods.recordsOf()[0]?.actamount).toBe(7.5))
  expect(question()).not.toContain('warehouse.number_of_copies')
  vi.stubGlobal('navigator', { language: 'de-DE' })
  const { filter } = vi.mocked(showTextInputSheet).mock.lastCall?.[1] ?? {}
  // In a language with a decimal comma, the comma, the full-width digits and stop, and the
  // ideographic full stop all end up as 7.5. Minus signs and letters are dropped, so "-7a" leaves
  // 7.
  expect(['7,5', '７．５', '7。5', '-7a'].map((typed) => filter?.(typed))).toEqual([
    '7.5',
    '7.5',
    '7.5',
    '7',
  ])
  vi.unstubAllGlobals()
})

test('who may not see what is on the books counts, and the difference stays as it is', async () => {
  const { goods, page } = await openBill(counting, 24)
  const [row] = goods.table.rows.values()
  const { amount: _, ...data } = row?.data ?? {}
  const definitions = row?.fields.map(({ definition }) => definition) ?? []
  // Rebuilds the row as a user without that right would get it: the amount is missing from the
  // fields and from the data, while a difference of 4 is there.
  row?.rebuildFormFields({
    definitions: definitions.filter(({ dataKey }) => dataKey !== 'amount'),
    data: { ...data, caluamount: 4 },
  })
  // The fields are new objects after the rebuild, so the row has to be prepared once more before
  // its rules can react to the typed count.
  if (row) await page.edited.prepareRow(goods, row)
  fieldOf(row, 'actamount').enterText('2')
  // Without the amount, no difference can be worked out. Taken as 0, it would give 0 - 2 = -2 and
  // overwrite the 4 from the server.
  expect(row?.data).toMatchObject({ actamount: 2, caluamount: 4 })
})
