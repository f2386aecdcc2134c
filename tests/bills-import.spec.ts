/*
 * Makes a sales contract out of part of a quotation and checks that another user finds it with the
 * same amount. The expected sum is worked out from the sample server's own data, not written down,
 * so it follows when that data changes. For this the rows unticked on screen and the rows left out
 * of the sum have to be the same first ten.
 */
import type { Page } from '@playwright/test'
import { longQuotationId, quotation } from '../sample-server/data/modules/quotation.ts'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

const phone = { hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } }
test.use(phone)

const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const total = (page: Page) => top(page).locator('.bill-totals strong')

/** What the rows of the quotation cost from the eleventh on. */
function amountOfChosenRows() {
  // Without such a quotation or its products the lists are empty and the sum is "0.00", so the
  // comparison of totals fails instead of this function.
  const quoted = quotation.makeRecords().find(({ id }) => id === longQuotationId) ?? {}
  // Leaves out indexes 0 to 9, which are the places 1 to 10 on screen.
  const rows = quotation.tables.product?.(quoted).slice(10) ?? []
  // Rounds once at the end, to the two decimals that the page shows.
  return rows.reduce((sum, { amount }) => sum + Number(amount), 0).toFixed(2)
}

async function openModule(page: Page, address: string, user: string, name: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
  // All of the module loads now: on a busy machine that takes its time.
  await button(page, 'Search').waitFor()
}

test('a contract is made from 30 rows of a quotation and found by a colleague', async ({
  page,
  address,
  browser,
}) => {
  // Two people start the app, one after the other.
  test.slow()
  await openModule(page, address, 'xuhan', 'Sales contract')
  await button(page, 'Add').tap()
  await button(page, 'Import').tap()
  await page.getByRole('menuitem', { name: 'From a quotation' }).tap()

  // The quotation with 40 rows, found by its customer.
  await button(page, 'Search').tap()
  const search = dialogs(page)
  await search.locator('.field-row', { hasText: 'Customer' }).getByRole('combobox').tap()
  // The choice of a customer opens above the search dialog, so two are open and the last one is
  // meant.
  const customers = dialogs(page).last()
  await customers.getByRole('searchbox').fill('Aloville')
  await customers.getByText('Aloville Housewares Lda.').tap()
  await search.getByRole('button', { name: 'Search', exact: true }).tap()
  await top(page).getByText('Customer: Aloville').first().tap()

  const sheet = dialogs(page, { name: 'From a quotation' })
  // All 40 rows are ticked at first, hence the test unticks what it doesn't want.
  await expect(sheet.getByRole('button', { name: 'OK (40)' })).toBeVisible()
  // Places count from 1, unlike indexes. Unticking 1 to 10 leaves 40 − 10 = 30.
  for (let place = 1; place <= 10; place += 1) {
    await sheet.locator(`[aria-posinset="${place}"]`).getByRole('checkbox').uncheck()
  }
  await sheet.getByRole('button', { name: 'OK (30)' }).tap()

  const amount = amountOfChosenRows()
  // The currency wasn't chosen by hand; it comes over with the quotation.
  await expect(total(page)).toHaveText(`EUR ${amount}`)
  await top(page).getByRole('tab', { name: 'Goods' }).tap()
  // The header of the rows must count 30, so that a right sum can't hide a wrong number of rows.
  await expect(top(page).locator('.rows-frame header')).toContainText('30')
  await button(page, 'Save').tap()
  await expect(page.getByRole('heading', { name: 'Sales contract details' })).toBeVisible()
  const number = await top(page).locator('.head-card h2').innerText()

  // Her own context keeps her session apart from the first one, so what she sees must come from
  // the server.
  const colleague = await (await browser.newContext(phone)).newPage()
  await openModule(colleague, address, 'boss', 'Sales contract')
  await button(colleague, 'Search').tap()
  await colleague.getByRole('combobox', { name: 'Search' }).fill(number)
  await colleague.getByRole('combobox', { name: 'Search' }).press('Enter')
  await top(colleague).getByText(number).last().tap()
  await expect(top(colleague).locator('.head-card')).toContainText(amount)
  await colleague.context().close()
})
