/*
 * Takes bills through approval and rejection in the browser and compares the counts on tabs and
 * home page before and after. Helpers look only at the topmost page, since the pages below stay in
 * the document. Starting counts are read from the app, and later checks subtract from them. Some
 * tests also reach into the sample server, to change a bill behind the page's back or to hold an
 * answer until release is called.
 */
import type { Page } from '@playwright/test'
import { billModules } from '../sample-server/data/modules/index.ts'
import { formatDateTime } from '../sample-server/texts.ts'
import type { SampleServer } from '../sample-server/server.ts'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

/**
 * Pages are stacked in document order, so the last is on top. The locator is evaluated at each use
 * and follows whenever a page opens or closes.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const tab = (page: Page, name: string) => top(page).getByRole('tab', { name })
/**
 * Items that are in the document but not shown are left out, or first() could pick one that can't
 * be clicked.
 */
const rows = (page: Page) => top(page).getByRole('listitem').filter({ visible: true })
const toolbar = (page: Page, name: string) =>
  top(page).getByRole('toolbar').getByRole('button', { name, exact: true })
const todo = (page: Page) =>
  page.getByRole('button', { name: 'Contracts to approve' }).locator('.count-badge')
/**
 * Waits for the badge to exist, then reads it once; expectCount below retries until the number
 * fits.
 */
const countOn = async (page: Page, name: string) =>
  Number(await tab(page, name).locator('.count-badge').textContent())
const expectCount = (page: Page, name: string, count: number) =>
  expect(tab(page, name).locator('.count-badge')).toHaveText(`${count}`)

async function openHome(page: Page, address: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  await expect(todo(page)).toBeVisible()
}

const openCentre = (page: Page) =>
  page.getByRole('navigation').getByRole('button', { name: 'Approval' }).click()

/**
 * Waits until one page fewer is open. Without that, top could still find the page that is closing.
 */
async function goBack(page: Page) {
  const open = page.locator('.page-holder')
  const count = await open.count()
  await top(page).getByRole('button', { name: 'Back' }).click()
  await expect(open).toHaveCount(count - 1)
}

async function confirm(page: Page, comment: string) {
  await dialogs(page).getByRole('textbox').fill(comment)
  await dialogs(page).getByRole('button', { name: 'OK' }).click()
}

/** Chooses the first bill of a module, and answers its number. */
async function chooseFirst(page: Page, module: string) {
  await tab(page, module).click()
  const row = rows(page).first()
  await row.click()
  // Chosen rows are counted later, so the tick has to be there before the test goes on.
  await expect(row.getByRole('checkbox')).toBeChecked()
  return row.locator('strong').innerText()
}

/** A colleague wants to change his contract once more. */
function takeBack({ store }: SampleServer, number: string) {
  // Works on the store directly, within the test's own process, so the open page doesn't learn of
  // the change.
  const module = billModules.find(({ moduleId }) => moduleId === 1700)
  const records = module && store.recordsOf(module)
  const row = records?.all.find((other) => other[module?.numberField ?? ''] === number)
  if (!records || !row) throw new Error(`no contract ${number}`)
  // A changed copy replaces the record. The log entry added next supplies the name and the words
  // that the result dialog shows for the refusal.
  records.put({ ...row, approvestatus: '0' })
  store.approvalLog.push({
    id: 1,
    approval_type: 170001,
    bill_id: records.idOf(row),
    operation_type: 6,
    operation_name: 'Taken back',
    operation_time: formatDateTime(Date.now()),
    op_code: 'xuhan',
    op_name: 'Hannah',
    note: '',
  })
}

test('bills of three modules are passed in one go, but for one that was taken back', async ({
  page,
  address,
  erp,
}) => {
  await page.setViewportSize({ width: 375, height: 812 })
  await openHome(page, address)
  const contracts = Number(await todo(page).textContent())
  await openCentre(page)
  // The to-do on the home page and the tab in the approval centre have to agree on the number.
  await expectCount(page, 'Sales contract', contracts)
  const quotations = await countOn(page, 'Quotation')

  // The button is held down until the toolbar appears, which starts the choosing. This press adds
  // no bill of its own: the dialog counts just the three chosen below.
  await rows(page).first().hover()
  await page.mouse.down()
  await expect(toolbar(page, 'Select all')).toBeVisible()
  await page.mouse.up()
  const parcel = await chooseFirst(page, 'Parcel')
  const quotation = await chooseFirst(page, 'Quotation')
  const contract = await chooseFirst(page, 'Sales contract')
  await toolbar(page, 'Approve').click()
  await expect(dialogs(page)).toContainText('Approve (3)')
  await expect(dialogs(page)).toContainText('Parcel: 1, Quotation: 1, Sales contract: 1')
  // Has to come between opening the dialog and confirming it: the page still offers the contract,
  // and only the server can refuse it.
  takeBack(erp, contract)
  await confirm(page, 'Well done')

  await expect(dialogs(page).getByRole('heading', { level: 3 })).toHaveText([
    'Refused (1)',
    'Done (2)',
  ])
  // The refused contract comes first, then the passed bills in the order of the summary.
  await expect(dialogs(page).getByRole('listitem')).toContainText([
    `${contract} Sales contract`,
    parcel,
    quotation,
  ])
  await expect(dialogs(page)).toContainText('Hannah -- Taken back')
  await dialogs(page).getByRole('button', { name: 'Close' }).click()
  await expectCount(page, 'Quotation', quotations - 1)
  // One fewer although refused, because a contract taken back no longer waits for approval. With 6
  // at first, 5 are left here and 4 after the next one.
  await expectCount(page, 'Sales contract', contracts - 1)

  // What is passed on its own page leaves the list, too.
  const next = await rows(page).first().locator('strong').innerText()
  await rows(page).first().click()
  await top(page).getByRole('toolbar').getByRole('button', { name: 'Actions' }).click()
  await dialogs(page).getByRole('button', { name: 'Approve', exact: true }).click()
  // An approval needs no comment.
  await confirm(page, '')
  await expect(top(page).locator('.head-card')).toContainText('Approved')
  await goBack(page)
  await expectCount(page, 'Sales contract', contracts - 2)
  await expect(rows(page).filter({ hasText: next })).toHaveCount(0)
  await goBack(page)
  // The home page was open underneath all the time, so its badge has to be brought up to date.
  await expect(todo(page)).toHaveText(`${contracts - 2}`)

  // The to-do leads to the same contracts.
  await page.getByRole('button', { name: 'Contracts to approve' }).click()
  await expect(top(page).getByRole('heading', { level: 1 })).toHaveText('Contracts to approve')
  await expect(rows(page)).toHaveCount(contracts - 2)
})

test('on a tablet bills are turned down in a table, and found among the decided ones', async ({
  page,
  address,
}) => {
  await page.setViewportSize({ width: 1024, height: 768 })
  await openHome(page, address)
  await openCentre(page)
  await tab(page, 'Quotation').click()
  const table = top(page).getByRole('table').filter({ visible: true })
  // Row 0 holds the column headings. The locator starts from the topmost page, so after the switch
  // to the decided bills the same constant means the first row there.
  const row = table.getByRole('row').nth(1)
  const number = (await row.getByRole('cell').first().innerText()).trim()
  await row.getByRole('checkbox').click()
  await toolbar(page, 'Reject').click()
  await confirm(page, 'Too cheap')
  await expect(table).not.toContainText(number)

  await top(page).getByRole('button', { name: 'More' }).click()
  await dialogs(page).getByRole('button', { name: 'Approved' }).click()
  await expect(top(page).getByRole('heading', { level: 1 })).toHaveText('Approvals (Approved)')
  await expect(row).toContainText(number)
  // The rejected bill is listed among the decided ones, yet stands as a draft again.
  await expect(row).toContainText('Draft')
  await row.getByRole('button', { name: 'Actions' }).click()
  // An array demands exactly these entries: for a decided bill the log is all that is offered.
  await expect(page.getByRole('menuitem')).toHaveText(['Log'])
  await page.getByRole('menuitem', { name: 'Log' }).click()
  await expect(top(page)).toContainText('Too cheap')
})

test('who looks for a module is not thrown back when the numbers of bills come', async ({
  page,
  address,
  erp,
}) => {
  await openHome(page, address)
  // Set before the centre opens, so that its request for the counts is caught.
  const release = erp.hold('approval/get-count')
  await openCentre(page)
  const strip = top(page).getByRole('tablist')
  const place = () => strip.evaluate(({ scrollLeft }) => scrollLeft)
  await strip.hover()
  await page.mouse.wheel(300, 0)
  // The wheel call returns before the scrolling is done, hence the poll.
  await expect.poll(place).toBe(300)
  release()
  // The badge proves that the counts have come; a reading taken earlier would prove nothing. It
  // need not be in view, as the strip is scrolled.
  await expect(strip.locator('.count-badge').last()).toBeAttached()
  expect(await place()).toBe(300)
})

test('the English names of the modules may come later than their bills', async ({
  page,
  address,
  erp,
}) => {
  // Held before the app opens, so no early request for the names gets through.
  const release = erp.hold('system/language-pack')
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  await openCentre(page)
  // Until the names arrive the tab bears its Chinese one, and the bills don't wait for them.
  await expect(tab(page, '快递')).toBeVisible()
  release()
  await expect(tab(page, 'Parcel')).toBeVisible()
})
