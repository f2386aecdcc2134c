/*
 * Follows one article on a phone-sized page through purchase inbound, stock transfer, sales
 * outbound and stocktake, and compares the stock that the app shows after each of them. The
 * article and the quantities to expect are taken from the sample server's store. Bills are entered
 * through the page, while their approval is written straight into the store. Each stage counts on
 * the quantities that the one before it left, so their order is fixed.
 */
import type { Page } from '@playwright/test'
import { barcodeOf } from '../sample-server/data/modules/counting.ts'
import { inboundNotice } from '../sample-server/data/modules/inbound-notice.ts'
import { moduleOf, type BillModule, type Row } from '../sample-server/data/modules/module.ts'
import { outboundNotice } from '../sample-server/data/modules/outbound.ts'
import type { SampleServer } from '../sample-server/server.ts'
import { expect, openApp, signIn, test } from './app'
import { installCamera } from './camera'
import { dialogs } from './dialogs'

test.use({ hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } })

/**
 * Several pages can be in the document at once; the last one is taken for the one in front. The
 * same goes for dialogs in `sheet`.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const sheet = (page: Page) => dialogs(page).last()
const field = (page: Page, name: string) =>
  page.locator('.field-row', { has: page.getByText(name, { exact: true }) }).last()

/** A notice of goods to come and one of goods to go that wait for the same article, which lies in the warehouse. */
function findArticle({ store }: SampleServer) {
  const rowsOf = (module: BillModule) => {
    const records = store.recordsOf(module)
    const leftOf = store.leftBy(module.remaining?.later ?? [])
    return records.all
      .filter(({ status }) => status !== '1')
      .flatMap((bill) =>
        leftOf(records.rowsOf('product', bill)).map((row) => ({
          number: `${bill.scheduleno}`,
          row,
        })),
      )
  }
  // Keyed by specification number; where several rows share one, the last is kept.
  const coming = new Map(rowsOf(inboundNotice).map((entry) => [entry.row.specno, entry]))
  const stock = new Map(store.stock.entries.map((entry) => [entry.row.specno, entry]))
  // More than 100 pieces must be left over after shipping, so that the 5 moved away before it
  // cannot make the stock run short. With 40 to go, the stock has to be above 140.
  const isThere = ({ row }: { row: Row }) =>
    coming.has(row.specno) && (stock.get(row.specno)?.quantity ?? 0) > Number(row.goodsnum) + 100
  const going = rowsOf(outboundNotice).findLast(isThere)
  // Where no article was found, `going` is undefined, and the error below is thrown whatever these
  // lookups give.
  const notice = coming.get(going?.row.specno)
  const entry = stock.get(going?.row.specno)
  if (!going || !notice || !entry) throw new Error('no article')
  return {
    code: `${going.row.specno}`,
    barcode: barcodeOf(going.row),
    stock: entry.quantity,
    otherWarehouse: entry.warehouseId === 1 ? '余姚周转仓' : '北仑成品仓',
    coming: { number: notice.number, quantity: Number(notice.row.goodsnum) },
    going: { number: going.number, quantity: Number(going.row.goodsnum) },
  }
}

/** What the manager does at his desk. */
function approveNewest({ store }: SampleServer, moduleId: number) {
  const module = moduleOf(moduleId)
  const records = module && store.recordsOf(module)
  const bill = records?.all.at(-1)
  // Takes the last record for the newest, and stores a copy of it with both states changed.
  // Without a module or a bill nothing happens here, and the stock check that follows has to show
  // it.
  if (bill) records?.put({ ...bill, approvestatus: '2', execstatus: '1' })
}

async function openModule(page: Page, name: string) {
  // Leaves the open pages one by one and counts again after each step, until no Back button is
  // left.
  while (await page.getByRole('button', { name: 'Back', exact: true }).count()) await page.goBack()
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
}

/** How much of an article lies where, as the app tells it. */
async function readStock(page: Page, code: string) {
  await openModule(page, 'Stock')
  await page.getByRole('tab', { name: 'Scan', exact: true }).tap()
  await field(page, 'Specification no.').getByRole('textbox').fill(code)
  await sheet(page).getByRole('button', { name: 'Search', exact: true }).last().tap()
  const cards = top(page).locator('.bill-row-card')
  // Reading the texts below does not wait, so the first card has to show this article before that.
  await expect(cards.first()).toContainText(code)
  const texts = await cards.allInnerTexts()
  // "In stock: 12.5" becomes 12.5, and a card without such a text becomes NaN, which equals none
  // of the expected numbers. Sorting from the largest down makes the result independent of the
  // order of the cards.
  return texts
    .map((text) => Number(/In stock:\s*([\d.]+)/.exec(text)?.[1]))
    .toSorted((a, b) => b - a)
}

/** Begins a bill of the first kind that the module has, and opens the scanner for its goods. */
async function openNewGoods(page: Page, module: string) {
  await openModule(page, module)
  await button(page, 'Add').tap()
  const kinds = page.getByRole('menuitem')
  const goods = top(page).getByRole('tab', { name: 'Goods' })
  // Some modules ask for the kind of bill first, others open it at once. Counting does not wait,
  // so one of the two has to be visible before the menu is looked for.
  await expect(kinds.or(goods).first()).toBeVisible()
  if (await kinds.count()) await kinds.first().tap()
  await goods.tap()
  // The part slides in.
  await expect(button(page, 'Add')).toBeInViewport({ ratio: 1 })
  await button(page, 'Add').tap()
  await page.getByRole('menuitem', { name: 'Scan', exact: true }).tap()
}

async function save(page: Page) {
  await button(page, 'Save').tap()
  // The head card tells that the bill is saved. Approving any earlier could catch the bill before
  // it.
  await expect(top(page).locator('.head-card')).toBeVisible()
}

test('a keeper receives, moves, ships and counts an article by its code', async ({
  page,
  address,
  erp,
}) => {
  test.slow()
  const { code, barcode, stock, coming, going, otherWarehouse } = findArticle(erp)
  // The camera has to be in place before the app is opened; `show` then sets the code that it
  // sees.
  const show = await installCamera(page)
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, 'warehouse')
  expect(await readStock(page, code)).toEqual([stock])

  /** The number of the other bill, then the box. */
  const scanGoods = async (number: string) => {
    // Each code is shown before its scan button is tapped. The number selects the notice, and the
    // article's code selects the goods within it.
    await show(number)
    await sheet(page).getByRole('button', { name: 'Scan the document number' }).last().tap()
    await expect(sheet(page)).toContainText(number)
    await show(code)
    await sheet(page).getByRole('button', { name: 'Scan the product', exact: true }).tap()
    await expect(sheet(page)).toContainText(code)
    await sheet(page).getByRole('button', { name: 'Import', exact: true }).tap()
    // The import must be confirmed before the sheet is closed; Cancel then only leaves the
    // scanner, and the imported goods stay in the bill.
    await expect(sheet(page).getByRole('status')).toContainText(code)
    await sheet(page).getByRole('button', { name: 'Cancel', exact: true }).tap()
  }

  await openNewGoods(page, 'Purchase inbound')
  await scanGoods(coming.number)
  await save(page)
  approveNewest(erp, 6312)
  // With 200 in stock and 50 coming, 250 are expected here, then 245 and 5 after the transfer, and
  // 205 and 5 once 40 have been shipped.
  const received = stock + coming.quantity
  expect(await readStock(page, code)).toEqual([received])

  // Shown first, because openNewGoods ends by opening the scanner, which then reads the code
  // without another tap.
  await show(code)
  await openNewGoods(page, 'Stock transfer')
  await top(page).getByText(code).first().tap()
  await field(page, 'To move').getByRole('textbox').fill('5')
  await field(page, 'To warehouse').getByRole('combobox').tap()
  await sheet(page).getByText(otherWarehouse).tap()
  await button(page, 'Done').tap()
  await save(page)
  approveNewest(erp, 6351)
  expect(await readStock(page, code)).toEqual([received - 5, 5])

  await openNewGoods(page, 'Sales outbound')
  await scanGoods(going.number)
  await save(page)
  approveNewest(erp, 6331)
  const left = received - 5 - going.quantity
  expect(await readStock(page, code)).toEqual([left, 5])

  // One shelf is copied and counted: there is a piece less than the books say.
  await openModule(page, 'Stocktake')
  await button(page, 'Add').tap()
  await page.getByRole('menuitem', { name: 'Copy stock' }).tap()
  await top(page).getByRole('switch', { name: 'All warehouses' }).tap()
  await button(page, 'OK').tap()
  await expect(page.getByText('Stock copied')).toBeVisible()
  await page.goBack()
  await button(page, 'Add').tap()
  await page.getByRole('menuitem', { name: 'Stock copies' }).tap()
  await expect(page.getByRole('heading', { name: 'Stock copies' })).toBeVisible()
  await top(page).locator('.bill-row-card').first().tap()
  await top(page).getByRole('toolbar').getByRole('button', { name: 'Actions' }).tap()
  await page.getByRole('button', { name: 'Create stocktake' }).tap()
  await expect(page.getByRole('heading', { name: 'Add stocktake' })).toBeVisible()
  // The tabs may still move while the page opens: whoever hits the one beside it taps again.
  const goodsTab = top(page).getByRole('tab', { name: 'Goods' })
  await expect(async () => {
    await goodsTab.tap()
    // The short timeout lets a tap that missed be repeated after a second; with the default one,
    // each failed try would wait much longer.
    await expect(goodsTab).toHaveAttribute('aria-selected', 'true', { timeout: 1000 })
  }).toPass()
  await expect(button(page, 'Scan')).toBeInViewport({ ratio: 1 })
  // This time the scanner gets the article's barcode and not its specification number.
  await show(barcode)
  // To tap it, the browser driver would scroll, and so turn to the next tab while this one still slides in.
  await button(page, 'Scan').dispatchEvent('click')
  // The article now lies in two warehouses, so one has to be chosen: the one that received the 5
  // pieces.
  await sheet(page).getByText(otherWarehouse).tap()
  await expect(sheet(page)).toContainText('In stock:5')
  await sheet(page).getByRole('textbox').fill('4')
  await sheet(page).getByRole('button', { name: 'OK', exact: true }).tap()
  await save(page)
  approveNewest(erp, 6361)
  // Counting 4 where the books say 5 takes one piece off this warehouse; the other keeps its
  // quantity.
  expect(await readStock(page, code)).toEqual([left, 4])
})
