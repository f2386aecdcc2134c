// Prints how long the steps of the day take with a server that is 200 ms away.
import { fileURLToPath } from 'node:url'
import { startHost } from '../../host/server.ts'
import { startSampleServer } from '../../sample-server/server.ts'
import { startDistantServer } from './distant-server.ts'
import {
  browser,
  fillLogin,
  loginButton,
  median,
  ms,
  openSlowPage,
  report,
  seen,
  showPhotographs,
  startApp,
  usable,
} from './slow-browser.ts'

/**
 * Each server needs the port of the one before: the app talks to the distant server, which passes
 * everything on to the sample server.
 */
const erp = await startSampleServer()
const distant = await startDistantServer(erp.port)
const app = await startHost({
  port: 0,
  root: fileURLToPath(new URL('../../dist', import.meta.url)),
  servers: [{ name: 'Sample', host: '127.0.0.1', port: distant.port }],
})

/** How long a user rests on a page before he goes on. */
const REST = 2000
/** How long he looks for the next thing to tap. */
const GLANCE = 1000

async function measureDay() {
  const { context, page } = await openSlowPage()
  await showPhotographs(context)
  // Runs the steps one after the other and stops the clock before the rest, so the pause is not
  // part of the result. The rest also gives work in the background time to finish before the next
  // step is timed.
  const time = async (...steps: (() => Promise<unknown>)[]) => {
    const started = Date.now()
    for (const step of steps) await step()
    const took = Date.now() - started
    await page.waitForTimeout(REST)
    return took
  }
  // Looked up at each use, so `top`, its buttons and `firstRow` follow the page that is last at
  // that moment.
  const top = page.locator('.page-holder').last()
  const button = (name: string) => top.getByRole('button', { name, exact: true })
  const home = () => usable(page.getByRole('tab', { name: '模块' }))
  const contracts = () => page.getByRole('button', { name: '销售合同', exact: true }).click()
  const firstRow = top.locator('.bill-row-card').first()

  await startApp(page, app.port)
  await fillLogin(page)
  await page.waitForTimeout(REST)
  const signedIn = await time(() => loginButton(page).click(), home)
  await page.getByRole('tab', { name: '模块' }).click()
  // The context is new, so nothing of the contracts can be left from an earlier visit.
  const firstEver = await time(contracts, () => seen(firstRow))

  // A reload empties the memory of the page but keeps what the browser has stored, such as the
  // session. Waiting only for `commit` leaves the loading to `home`, which tells when the page can
  // be used.
  const started = await time(() => page.reload({ waitUntil: 'commit' }), home)
  await page.getByRole('tab', { name: '模块' }).click()
  const first = await time(contracts, () => seen(firstRow))
  await button('返回').click()
  // The way back is not timed; the short pause stands for the user finding the button again.
  await page.waitForTimeout(GLANCE)
  const second = await time(contracts, () => seen(firstRow))
  const record = await time(
    () => firstRow.click(),
    () => seen(button('编辑')),
  )
  const edit = await time(
    () => button('编辑').click(),
    () => seen(button('保存')),
  )
  await context.close()
  return { signedIn, started, firstEver, first, second, record, edit }
}

type Day = Awaited<ReturnType<typeof measureDay>>
/**
 * The keys come from what `measureDay` returns, so a new step without a label does not compile.
 * Their order here is the order in which they are printed.
 */
const roads: Record<keyof Day, [string, string]> = {
  signedIn: ['Login to a usable home page', '1700 ms'],
  started: ['Start with a kept session to the home page', '1400 ms'],
  firstEver: ['Contracts opened for the first time ever', ''],
  first: ['Contracts opened for the first time since the start', '800 ms'],
  second: ['  once more', '600 ms'],
  record: ['A contract opened', '600 ms'],
  edit: ['  to edit it', '1200 ms'],
}

const days: Day[] = []
// The days follow each other, as two at once would slow each other down.
for (let round = 0; round < 3; round += 1) days.push(await measureDay())
console.log('\nA server 200 ms away')
for (const [road, [what, aim]] of Object.entries(roads)) {
  const times = days.map((day) => day[road as keyof Day])
  // A road without an aim passes its empty text on.
  report(what, ms(median(times)), aim && `aim: ${aim}`)
}

// The browser goes first, so that no page still asks servers that are closing. The distant server
// is still listening at the end, which would keep the process alive without the explicit exit.
await browser.close()
await Promise.all([app.close(), erp.close()])
process.exit(0)
