/*
 * Takes one parcel through its whole life on a phone-sized screen: it is made from the menu of its
 * tile, found by a part of its number, given a weight and deleted. All steps belong to one test,
 * as each needs the parcel that the steps before it have left.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

test.use({ hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } })

const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const field = (page: Page, name: string) =>
  top(page).locator('.field-row', { has: page.getByText(name, { exact: true }) })

/**
 * Picks an entry in the sheet that a field opens. The search narrows the entries, the exact text
 * avoids longer names, and the wait at the end keeps the next tap from meeting the sheet.
 */
async function choose(page: Page, name: string, text: string) {
  await field(page, name).getByRole('combobox').tap()
  const sheet = dialogs(page)
  await sheet.getByRole('searchbox').fill(text)
  await sheet.getByText(text, { exact: true }).last().tap()
  await expect(sheet).toHaveCount(0)
}

test('a parcel is made, found, changed and deleted', async ({ page, address }) => {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, 'xuhan')
  await page.getByRole('tab', { name: 'Modules' }).tap()
  const parcel = page.getByRole('button', { name: 'Parcel', exact: true })
  // The right click opens the menu of the tile, while the plain tap further down opens the list.
  await parcel.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New' }).tap()
  await field(page, 'Parcel no.').getByRole('textbox').fill('SF-777')
  await choose(page, 'Recipient', 'Istafield Garden LLC')
  await choose(page, 'Sender', 'Hannah Xu')
  await button(page, 'Save').tap()
  await expect(top(page).locator('.head-card h2')).toHaveText('SF-777')
  await button(page, 'Back').tap()

  await parcel.tap()
  await button(page, 'Search').tap()
  await page.getByRole('combobox', { name: 'Search' }).fill('777')
  await page.getByRole('combobox', { name: 'Search' }).press('Enter')
  await top(page).getByText('SF-777').last().tap()
  await button(page, 'Edit').tap()
  await field(page, 'Weight').getByRole('textbox').fill('2.5')
  await button(page, 'Save').tap()
  // Entered as 2.5 and shown with three decimals, so the page gives the stored weight and not the
  // typed text.
  await expect(top(page).getByText('2.500')).toBeVisible()

  await button(page, 'Delete').tap()
  const question = dialogs(page)
  await question.getByRole('button', { name: /Yes|OK/ }).tap()
  // The check fails if there are several cards, so the search result must still hold this parcel
  // alone, now marked as void.
  await expect(top(page).locator('.bill-row-card')).toContainText('Void')
})
