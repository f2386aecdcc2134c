/*
 * Takes one sales contract straight from the sample server's records and searches for it in the
 * app on a phone-sized touch screen. Since the expected values come from the same store that the
 * app reads, no contract number or customer is written down here. The steps build on each other:
 * the text search opens the results, a detour into one contract must leave them in place, and the
 * advanced form then narrows them to one contract and widens them again.
 */
import { sale } from '../sample-server/data/modules/sale.ts'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

test.use({ hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } })

test('contracts are found by a text, by a field and by conditions', async ({
  page,
  address,
  erp,
}) => {
  const contracts = erp.store.recordsOf(sale).all
  const contract = contracts.at(-1) ?? {}
  const [number, customer] = [`${contract.contractno}`, `${contract.custname}`]
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Sales contract', exact: true }).tap()
  await page.getByRole('button', { name: 'Search', exact: true }).tap()

  const text = page.getByRole('combobox', { name: 'Search' })
  const heading = page.getByText('Sales contract search results')
  await expect(text).toBeFocused()
  await text.fill('nobody has this')
  await text.press('Enter')
  await expect(page.getByText('Nothing found')).toHaveCount(1)

  await text.fill('SC')
  await page.getByRole('option', { name: /in Contract no/ }).tap()
  // The cleared form at the end finds 3000 as well, so the text SC matches as many contracts as no
  // condition at all.
  await expect(heading).toContainText('(3000)')
  // The locator is looked up anew at each use: while the details are open it means their page,
  // after going back the results again.
  const results = page.locator('.page-holder').last()
  const row = results.getByText(`${contracts.at(-9)?.contractno}`)
  await row.scrollIntoViewIfNeeded()
  // Measured after scrolling and before the tap, so that the comparison below shows whether the
  // list kept its scroll position.
  const place = await row.boundingBox()
  await row.tap()
  const details = page.getByRole('heading', { name: 'Sales contract details' })
  await expect(details).toBeVisible()
  await page.goBack()
  await expect(details).toHaveCount(0)
  expect(await row.boundingBox()).toEqual(place)

  await page.getByRole('button', { name: 'Advanced' }).tap()
  const form = dialogs(page, { name: 'Sales contract search' })
  await form.getByRole('combobox', { name: 'Customer', exact: true }).tap()
  await dialogs(page, { name: 'Customer' }).getByRole('searchbox').fill(customer)
  await dialogs(page, { name: 'Customer' }).getByText(customer, { exact: true }).tap()
  await form.getByRole('combobox', { name: 'Contract date from' }).tap()
  await page.getByRole('button', { name: 'Past month' }).tap()
  // Customer, date and amount must hold together, as the heading has to count a single contract.
  await form.getByRole('textbox', { name: 'Amount' }).fill(`${contract.contractmoney}`)
  await form.getByRole('button', { name: 'Search' }).tap()
  await expect(heading).toContainText('(1)')
  await expect(results.getByText(number)).toBeVisible()

  // The form still knows what was entered.
  await page.getByRole('button', { name: `Customer: ${customer}` }).tap()
  await expect(form.getByRole('combobox', { name: 'Customer', exact: true })).toContainText(
    customer,
  )
  await form.getByRole('button', { name: 'Reset' }).tap()
  await form.getByRole('button', { name: 'Search' }).tap()
  await expect(heading).toContainText('(3000)')
})
