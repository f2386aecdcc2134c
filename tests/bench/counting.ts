// How fast a long stocktake is.
import type { Page } from '@playwright/test'
import { counting } from '../../sample-server/data/modules/counting.ts'
import type { SampleServer } from '../../sample-server/server.ts'
import { fillLogin, loginButton, openSlowPage, showPhotographs, startApp } from './slow-browser.ts'

/**
 * Enough goods that the cost of each row shows in the times.
 */
const ROWS = 2000

/** A stocktake of so many articles, which nobody has approved yet. */
function makeStocktake({ store }: SampleServer) {
  const records = store.recordsOf(counting)
  const bill = records.all.findLast((row) => row.status === '0' && row.approvestatus === '0')
  // The first goods row of the last open stocktake serves as the pattern; a bill without goods
  // ends the run just like no bill at all.
  const [goods] = bill ? records.rowsOf('product', bill) : []
  if (!bill || !goods) throw new Error('no stocktake')
  // Copies share all values of the pattern except those that tell rows apart: ids run from 1 to
  // 2000, while `recguid` and `specno` count from 0.
  const rows = Array.from({ length: ROWS }, (_, index) => ({
    ...goods,
    id: index + 1,
    checkproductid: index + 1,
    recguid: `counted-${index}`,
    specno: `S-${index}`,
  }))
  // The goods are replaced in the store itself, so this has to happen before the page opens the
  // bill.
  records.putRows('product', bill, rows)
  return `${bill.checkno}`
}

const timeOf = async (work: () => Promise<unknown>) => {
  // The clock runs until the promise of `work` is settled, so each `work` must end with a wait for
  // what the user would see.
  const started = Date.now()
  await work()
  return Date.now() - started
}

/** Opens the goods of the stocktake, enters what was counted of one, and saves. */
export async function measureCounting(erp: SampleServer, port: number) {
  const number = makeStocktake(erp)
  const { context, page } = await openSlowPage()
  await showPhotographs(context)
  await startApp(page, port)
  await fillLogin(page, 'boss')
  await loginButton(page).click()
  await page.getByRole('tab', { name: '模块' }).click()
  await page.getByRole('button', { name: '库存盘点', exact: true }).click()
  await page.getByRole('button', { name: '搜索', exact: true }).click()
  const search = page.getByRole('combobox', { name: '搜索' })
  await search.fill(number)
  await search.press('Enter')
  // A locator is looked up anew at each use, so `top` means whichever page is last at that moment.
  const top = page.locator('.page-holder').last()
  await top.locator('.bill-row-card').click()
  const button = (name: string) => top.getByRole('button', { name, exact: true })
  const opened = await timeOf(async () => {
    await button('编辑').click()
    await top.getByRole('tab', { name: '产品', exact: true }).click()
    await rowsOf(top).first().waitFor()
  })
  await rowsOf(top).first().click()
  const counted = top.locator('[data-field=actamount] input')
  await counted.waitFor()
  const difference = top.locator('[data-field=caluamount] input')
  // Read before anything is entered, since the loop below only knows that the difference has
  // changed by comparing with this text.
  const before = await difference.inputValue()
  const entered = await timeOf(async () => {
    await counted.fill('90000')
    // Looks every 5 ms, which is also how exact the result is. The quantity entered must lead to
    // another difference than before, or the loop would not end.
    while ((await difference.inputValue()) === before) await page.waitForTimeout(5)
  })
  await button('完成').click()
  const saved = await timeOf(async () => {
    // The edit button is back once the bill is no longer being edited, which counts as saved.
    await button('保存').click()
    await button('编辑').waitFor()
  })
  await context.close()
  return { opened, entered, saved }
}

const rowsOf = (top: ReturnType<Page['locator']>) => top.locator('.row-card')
