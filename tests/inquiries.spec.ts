/*
 * Follows a buyer from an inquiry to a supplier's quotation and back. A supplier is chosen, a
 * price is written into the answer and saved, and the same price then has to stand in the inquiry.
 * The helpers look only at the page on top.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'

test.use({ hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } })

/**
 * The pages beneath stay in the document, so a search of the whole page could meet the same button
 * twice.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const field = (page: Page, name: string) =>
  top(page)
    .locator('.field-row', { has: page.getByText(name, { exact: true }) })
    .getByRole('textbox')
const openTab = (page: Page, name: string) => top(page).getByRole('tab', { name }).tap()

test('what suppliers want for goods is written into their answers, and stands in the inquiry', async ({
  page,
  address,
}) => {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, 'buyer')
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Inquiry', exact: true }).tap()
  await top(page).locator('.bill-row-card').first().tap()

  const details = page.getByRole('heading', { name: 'Inquiry details' })
  await expect(details).toBeVisible()
  await button(page, 'Actions').tap()
  await page.getByRole('button', { name: 'Supplier quotation' }).tap()
  await expect(page.getByRole('heading', { name: 'Edit Supplier quotation' })).toBeVisible()
  await button(page, 'More').tap()
  const supplier = page.getByRole('menuitem').last()
  // The menu item can have several lines; the first one is the name that the field then shows.
  const [name = ''] = (await supplier.innerText()).split('\n')
  await supplier.tap()
  await expect(field(page, 'Supplier')).toHaveValue(name)

  await openTab(page, 'Supplier quotation')
  await top(page).getByText(name).first().tap()
  await field(page, 'Price').fill('7.77')
  await button(page, 'Done').tap()
  await button(page, 'Save').tap()
  // The heading of the inquiry shows that saving has closed the editor; only then is its tab
  // opened.
  await expect(details).toBeVisible()
  await openTab(page, 'Supplier quotation')
  await expect(top(page).getByText('7.77')).toBeVisible()
})
