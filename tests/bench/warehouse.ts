// How fast long bills of the warehouse are.
import type { Page } from '@playwright/test'
import { counting } from '../../sample-server/data/modules/counting.ts'
import type { BillModule, Row } from '../../sample-server/data/modules/module.ts'
import { movement } from '../../sample-server/data/modules/movement.ts'
import type { SampleServer } from '../../sample-server/server.ts'
import {
  fillLogin,
  loginButton,
  openSlowPage,
  seen,
  showPhotographs,
  startApp,
} from './slow-browser.ts'

/**
 * Sets how many goods rows the stocktake holds while its opening, entering and saving are timed.
 */
const ROWS = 2000
/**
 * Used for three things that must agree: the number of places made, the amount of the article, and
 * the quantity typed in. With 500 of each, every place ends up with one piece.
 */
const PLACES = 500

/** One that nobody has approved yet, with the first of its goods. */
function findDraft({ store }: SampleServer, module: BillModule) {
  const records = store.recordsOf(module)
  // Takes the last draft in the store's order; both status fields have to be '0', or the bill is
  // passed over.
  const bill = records.all.findLast((row) => row.status === '0' && row.approvestatus === '0')
  const [goods] = bill ? records.rowsOf('product', bill) : []
  if (!bill || !goods) throw new Error('no draft')
  return { records, bill, goods }
}

const repeat = (count: number, make: (index: number) => Row) =>
  Array.from({ length: count }, (_, index) => make(index))

function makeStocktake(erp: SampleServer) {
  const { records, bill, goods } = findDraft(erp, counting)
  // Copies the first of the goods, so what isn't overwritten stays as it was. The ids run from 1
  // to 2000, while recguid and specno end in 0 to 1999, which keeps the rows apart.
  const makeRow = (index: number) => ({
    ...goods,
    id: index + 1,
    checkproductid: index + 1,
    recguid: `${goods.recguid}-${index}`,
    specno: `S-${index}`,
  })
  records.putRows('product', bill, repeat(ROWS, makeRow))
  return `${bill.checkno}`
}

/** An article that lies in many places, one piece in each. */
function makeMovement(erp: SampleServer) {
  const { records, bill, goods } = findDraft(erp, movement)
  const [place] = records.rowsOf('detail', bill)
  // The sourceguid ties each place to the one article. The places start with num 0 and allow 1, so
  // a share that has arrived can be told from the starting value.
  const makePlace = (index: number) => ({
    ...place,
    id: index + 1,
    recguid: `place-${index}`,
    sourceguid: goods.recguid,
    stocknum: 0,
    num: 0,
    allownum: 1,
  })
  // The article allows 500, the sum of what its 500 places allow at 1 each.
  records.putRows('product', bill, [{ ...goods, num: 0, amount: PLACES, allownum: PLACES }])
  records.putRows('detail', bill, repeat(PLACES, makePlace))
  return `${bill.transferno}`
}

/**
 * Takes a function rather than a promise, so that the clock starts before the work does. If the
 * work fails, its error goes on to the caller and there is no time.
 */
const timeOf = async (work: () => Promise<unknown>) => {
  const started = Date.now()
  await work()
  return Date.now() - started
}

/**
 * Opened pages lie in the document one after another, and the last is in front. The locator looks
 * anew at each use, so it follows when a page opens or closes.
 */
const topOf = (page: Page) => page.locator('.page-holder').last()
const buttonOf = (page: Page, name: string) =>
  topOf(page).getByRole('button', { name, exact: true })

/** Opens a bill to change it, and then the first of its goods. */
async function openGoods(page: Page, port: number, module: string, number: string) {
  // Has to come before the app starts, or the first pictures could be fetched from the sample
  // server.
  await showPhotographs(page.context())
  await startApp(page, port)
  await fillLogin(page, 'boss')
  await loginButton(page).click()
  await page.getByRole('tab', { name: '模块' }).click()
  await page.getByRole('button', { name: module, exact: true }).click()
  await page.getByRole('button', { name: '搜索', exact: true }).click()
  const search = page.getByRole('combobox', { name: '搜索' })
  await search.fill(number)
  await search.press('Enter')
  await topOf(page).locator('.bill-row-card').click()
  const goods = topOf(page).locator('.row-card').first()
  // Starting, signing in and searching stay outside the clock. It runs from the tap on the edit
  // button until the first card of the goods shows.
  const opened = await timeOf(async () => {
    await buttonOf(page, '编辑').click()
    await topOf(page).getByRole('tab', { name: '货品', exact: true }).click()
    await seen(goods)
  })
  await goods.click()
  return opened
}

/**
 * The edit button belongs to the page that shows a bill, so its return marks the end of saving.
 */
const save = (page: Page) =>
  timeOf(async () => {
    await buttonOf(page, '保存').click()
    await seen(buttonOf(page, '编辑'))
  })

/** Enters what was counted of one article, and saves. */
export async function measureCounting(erp: SampleServer, port: number) {
  const { context, page } = await openSlowPage()
  // The argument is worked out before the call, so the 2000 rows are in the store before the app
  // loads.
  const opened = await openGoods(page, port, '库存盘点', makeStocktake(erp))
  const counted = topOf(page).locator('[data-field=actamount] input')
  await seen(counted)
  const difference = topOf(page).locator('[data-field=caluamount] input')
  // Read before anything is entered, because the loop below ends when the field shows something
  // else. The count of 90000 must therefore lead to a new difference.
  const before = await difference.inputValue()
  const entered = await timeOf(async () => {
    await counted.fill('90000')
    while ((await difference.inputValue()) === before) await page.waitForTimeout(5)
  })
  await buttonOf(page, '完成').click()
  const saved = await save(page)
  await context.close()
  return { opened, entered, saved }
}

/** Enters how much of an article moves, which its places then share. */
export async function measureMovement(erp: SampleServer, port: number) {
  const { context, page } = await openSlowPage()
  await openGoods(page, port, '库存调拨', makeMovement(erp))
  const quantity = topOf(page).locator('[data-field=num] input')
  await seen(quantity)
  const spread = await timeOf(async () => {
    await quantity.fill(`${PLACES}`)
    await topOf(page).getByRole('tab', { name: '货位明细' }).click()
    const card = topOf(page).locator('.row-card').first()
    // The pattern lets no digit stand between the label and the 1, so a card still at 0 doesn't
    // match. Sharing 500 among 500 places gives 1.
    await seen(card.filter({ hasText: /调拨数量\D*1/ }))
  })
  await buttonOf(page, '完成').click()
  const saved = await save(page)
  // Closes just this context; the browser is shared with the other measurements.
  await context.close()
  return { spread, saved }
}
