// Prints how fast the app is. Chromium runs four times slower than this machine lets it.
import { fileURLToPath } from 'node:url'
import type { Page } from '@playwright/test'
import { startHost } from '../../host/server.ts'
import { longContractId, sale } from '../../sample-server/data/modules/sale.ts'
import { startSampleServer } from '../../sample-server/server.ts'
import { endOfLongMail, fillMailbox, longMail } from './mailbox.ts'
import type { Measurements } from './page/main.ts'
import {
  browser,
  fillLogin,
  loginButton,
  median,
  ms,
  openSlowPage as openPage,
  report,
  seen,
  showPhotographs,
  startApp as startAt,
  usable,
} from './slow-browser.ts'
import { measureCounting, measureMovement } from './warehouse.ts'

/** Only in the page of `tests/bench/page`. */
declare const measurements: Measurements

/**
 * Paths start at the root of the project, two folders above this one.
 */
const folder = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url))

/**
 * Port 0 lets the system choose a free one, so each address is known only after its server has
 * started. The app is told the port of the sample server; `bench` serves the measuring page, which
 * needs none. Both folders must have been built before.
 */
const erp = await startSampleServer()
const servers = [{ name: 'Sample', host: '127.0.0.1', port: erp.port }]
const app = await startHost({ port: 0, root: folder('dist'), servers })
const bench = await startHost({ port: 0, root: folder('.cache/tests/bench/page') })

async function openSlowPage() {
  const { context, page, devtools } = await openPage()
  // Without this the browser reports no requests, and the size of the scripts would stay 0.
  await devtools.send('Network.enable')
  const scripts = new Set<string>()
  let scriptBytes = 0
  devtools.on('Network.responseReceived', ({ requestId, type, response }) => {
    // Scripts are known either by their type or by what the server calls them, so one that was
    // fetched in another way counts as well.
    if (type === 'Script' || response.mimeType.includes('javascript')) scripts.add(requestId)
  })
  // The size is complete only when loading ends. The response of a request is reported earlier, so
  // its id is already in the set by then.
  devtools.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    if (scripts.has(requestId)) scriptBytes += encodedDataLength
  })
  /** Compressed size of the scripts that came since the last call. */
  const takeScriptSize = () => {
    // Reading sets the sum back to 0, so each call covers the stretch since the one before.
    const size = scriptBytes
    scriptBytes = 0
    return size
  }
  return { context, page, takeScriptSize }
}

const startApp = (page: Page) => startAt(page, app.port)

/** Both roads of somebody who uses the app every day: start to login page, login to home page. */
async function measureRoads() {
  const { context, page, takeScriptSize } = await openSlowPage()
  const started = Date.now()
  await startApp(page)
  const login = loginButton(page)
  await usable(login)
  const toLogin = Date.now() - started
  // The time is already taken. Scripts that still arrive now belong to the login page, and without
  // this wait they would be counted for the home page.
  await page.waitForLoadState('networkidle')
  const loginSize = takeScriptSize()

  await fillLogin(page)
  // Starts after the fields are filled, so that only the login itself is timed.
  const signedIn = Date.now()
  await login.click()
  await usable(page.getByRole('tab', { name: '我的' }))
  const toHome = Date.now() - signedIn
  await page.waitForLoadState('networkidle')
  const homeSize = takeScriptSize()
  await context.close()
  return { toLogin, toHome, loginSize, homeSize }
}

/** Scrolls through a list, so many screens a second, and tells how long one had to wait at its end for more. */
async function scrollThrough(page: Page, speed: number) {
  const list = page.locator('.page-holder .scroller')
  // The function runs inside the browser and cannot see variables from here, so the speed is
  // passed as an argument.
  const { waited, frames } = await list.evaluate(async (scroller, screens) => {
    const frames: number[] = []
    let waited = 0
    let last = performance.now()
    // Ends when the footer says that there are no more rows; reaching the bottom alone only means
    // that more have to be loaded.
    while (!scroller.querySelector('.list-footer.ended')) {
      const now = await new Promise<number>(requestAnimationFrame)
      const time = now - last
      last = now
      frames.push(time)
      // Whoever stands at the bottom during a frame has waited for all of it. One pixel of
      // tolerance is needed because scroll positions can be fractions.
      if (scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 1) waited += time
      // The distance follows the time that passed, so slow frames do not slow the user down: at 4
      // screens of 800 pixels a second, a frame of 100 ms moves 320 pixels.
      scroller.scrollBy(0, (screens * scroller.clientHeight * time) / 1000)
    }
    return { waited, frames }
  }, speed)
  return { waited, longest: Math.max(...frames) }
}

/** Opens the contracts and scrolls through them, four screens a second. */
async function measureList() {
  const { context, page } = await openSlowPage()
  await showPhotographs(context)
  await startApp(page)
  await fillLogin(page)
  await loginButton(page).click()
  await page.getByRole('tab', { name: '模块' }).click()
  const started = Date.now()
  await page.getByRole('button', { name: '销售合同', exact: true }).click()
  await seen(page.locator('.bill-row-card').first())
  // Taken as soon as the first row is seen, before the scrolling begins.
  const opened = Date.now() - started
  const scrolled = await scrollThrough(page, 4)
  await context.close()
  return { opened, ...scrolled }
}

/** Receives new mails, scrolls through a full box and opens a long mail. */
async function measureMails() {
  // The box is filled before the app starts, so none of this work falls into a measured time.
  await fillMailbox(erp, { waiting: 1000, stored: 5000, longest: 2_000_000 })
  const { context, page } = await openSlowPage()
  await startApp(page)
  await fillLogin(page)
  await loginButton(page).click()
  await page.getByRole('tab', { name: '模块' }).click()
  let started = Date.now()
  // Reads `started` when it is called, so setting that variable anew restarts the clock.
  const took = () => Date.now() - started
  await page.getByRole('button', { name: '邮件', exact: true }).click()
  const rows = page.locator('.mail-row')
  await seen(rows.first())
  const opened = took()

  const scrolled = await scrollThrough(page, 20)
  // Back to the top, so that the search for the long mail does not begin at the far end of the
  // list.
  await page.locator('.page-holder .scroller').evaluate((list) => list.scrollTo(0, 0))
  const long = rows.filter({ hasText: longMail })
  started = Date.now()
  await long.click()
  // These words end the body, so seeing them means that the whole mail has arrived and not just
  // its beginning.
  await seen(page.frameLocator('.mail-body iframe').getByText(endOfLongMail))
  const read = took()
  await page.getByRole('button', { name: '返回' }).last().click()

  await page.getByRole('button', { name: '全部文件夹' }).click()
  await page
    .getByRole('button', { name: /^全部账户/ })
    .last()
    .click()
  started = Date.now()
  await page.getByRole('button', { name: '收取全部' }).click()
  const status = page.locator('.receive-status')
  // Waits for the account's name followed by the word for a finished receipt; the status line
  // alone can be there earlier.
  await seen(status.filter({ hasText: /业务公共邮箱.*收取完成/ }))
  const received = took()
  await context.close()
  return { opened, read, received, ...scrolled }
}

/** Changes a price in a contract with 200 rows of goods. */
async function measureEditing() {
  const { context, page } = await openSlowPage()
  await showPhotographs(context)
  await startApp(page)
  await fillLogin(page)
  await loginButton(page).click()
  await page.getByRole('tab', { name: '模块' }).click()
  await page.getByRole('button', { name: '销售合同', exact: true }).click()
  await page.getByRole('button', { name: '搜索', exact: true }).click()
  const search = page.getByRole('combobox', { name: '搜索' })
  // The number is looked up in the sample data, so the search finds the contract that is known to
  // be long.
  await search.fill(`${erp.store.recordsOf(sale).find(longContractId)?.contractno}`)
  await search.press('Enter')
  const top = page.locator('.page-holder').last()
  await top.locator('.bill-row-card').click()
  const button = (name: string) => top.getByRole('button', { name, exact: true })
  const time = async (work: () => Promise<unknown>) => {
    const started = Date.now()
    await work()
    return Date.now() - started
  }
  await seen(button('编辑'))
  // Whatever the contract still loads should not run into the time for opening it to edit.
  await page.waitForLoadState('networkidle')
  const opened = await time(async () => {
    await button('编辑').click()
    await seen(button('保存'))
  })
  const goods = await time(async () => {
    await top.getByRole('tab', { name: '货品', exact: true }).click()
    await seen(top.locator('.row-card').first())
  })
  await top.locator('.row-card').first().click()
  const price = top.locator('[data-field=price] input')
  await seen(price)
  const total = top.locator('.bill-totals strong')
  // The old total is needed to notice a new one. The price entered below must lead to another sum,
  // or the wait would fail.
  const before = await total.innerText()
  const changed = await time(async () => {
    await price.fill('7')
    await seen(total.filter({ hasNotText: before }))
  })
  await button('完成').click()
  // A trial click makes all checks but does not press, so the time until the button is ready stays
  // out of `saved`.
  await button('保存').click({ trial: true })
  const saved = await time(async () => {
    await button('保存').click()
    await seen(button('编辑'))
  })
  await context.close()
  return { opened, goods, changed, saved }
}

/** What `work` answers in the page that measures. */
async function measure<Result>(work: () => Result | Promise<Result>) {
  // Each measurement gets a page of its own, so the memory of one cannot burden the next.
  const { context, page } = await openSlowPage()
  await page.goto(`http://127.0.0.1:${bench.port}`, { waitUntil: 'networkidle' })
  // `work` is sent to the page as text and loses its surroundings. It may only use globals such as
  // `measurements`, which is why the calls below write their counts into the function. Its result
  // must be serialisable.
  const result = await page.evaluate(work)
  await context.close()
  return result
}

const roads: Awaited<ReturnType<typeof measureRoads>>[] = []
for (let round = 0; round < 5; round += 1) roads.push(await measureRoads())
/**
 * Each figure has its own median, so the time and the size printed together can come from
 * different rounds.
 */
const middle = (key: keyof (typeof roads)[number]) => median(roads.map((road) => road[key]))
/**
 * Counts 1024 bytes to a kB: 204,800 bytes are printed as 200 kB.
 */
const kb = (bytes: number) => `${(bytes / 1024).toFixed(0)} kB`
report('Start to a usable login page', ms(middle('toLogin')), 'aim: 1500 ms')
report('  compressed scripts', kb(middle('loginSize')), 'aim: less than 200 kB')
report('Login to a usable home page', ms(middle('toHome')), 'aim: 1500 ms')
report('  compressed scripts', kb(middle('homeSize')))

const dictionary = await measure(() => measurements.storeDictionary(20_000))
report('20,000 dictionary rows written', ms(dictionary.written))
report('20,000 dictionary rows read', ms(dictionary.read))

const form = await measure(() => measurements.fillForm(120))
report('Form of 120 fields: its first screen', ms(form.opened))
report('  all fields', ms(form.complete))
report('  from a key to the screen', ms(form.typed))

/**
 * `openTable` answers at once and not with a promise; `measure` takes both.
 */
const table = await measure(() => measurements.openTable(500, 60))
report('500 rows of 60 fields taken up', ms(table.built), 'aim: 400 ms, 100 ms on a desktop')
report('  every field read', ms(table.read))

const entry = await measure(() => measurements.pickEntry(20_000))
report('Dictionary of 20,000 entries opened', ms(entry.opened))
report('  searched', ms(entry.searched))

const frames = await measure(() => measurements.scrollList(5000))
report('5,000 rows scrolled through: longest frame', ms(Math.max(...frames)))
// A screen with 60 frames a second allows 16.7 ms for each, so more than 20 ms means that one came
// late.
report('  frames that came late', `${frames.filter((time) => time > 20).length} / ${frames.length}`)

const list = await measureList()
report('Contracts opened for the first time', ms(list.opened))
report('  20 pages scrolled through: waited for rows', ms(list.waited))
report('  longest frame', ms(list.longest))

const editing = await measureEditing()
report('Contract with 200 rows opened to edit it', ms(editing.opened))
report('  its goods', ms(editing.goods))
report('  from a new price to the new sum', ms(editing.changed))
report('  saved', ms(editing.saved))

/**
 * The stocktake and the movement work on the same sample server as everything above, and what they
 * save stays in its store for the rest of the run.
 */
const stocktake = await measureCounting(erp, app.port)
report('Stocktake with 2,000 rows opened to count', ms(stocktake.opened))
report('  from a quantity to the difference', ms(stocktake.entered))
report('  saved', ms(stocktake.saved))

const moved = await measureMovement(erp, app.port)
report('Movement out of 500 places: from its quantity to theirs', ms(moved.spread))
report('  saved', ms(moved.saved))

/**
 * Comes last, so the thousands of mails it puts into the store are not there while the others are
 * measured.
 */
const mails = await measureMails()
// Printed in seconds with one decimal: 12,340 ms become 12.3 s.
report('1,000 mails received', `${(mails.received / 1000).toFixed(1)} s`)
report('Box of 5,000 mails opened', ms(mails.opened))
report('  scrolled through: waited at its end', ms(mails.waited))
report('  longest frame', ms(mails.longest))
report('Mail of 2 MB opened', ms(mails.read))

// The browser is closed before the servers that its pages talk to. The exit ends the process even
// if something is still open, such as the mail server started for the mails.
await browser.close()
await Promise.all([app.close(), bench.close(), erp.close()])
process.exit(0)
