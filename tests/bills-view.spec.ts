/*
 * Walks through the pages of a sales contract as users with different rights, in a window as
 * narrow as a phone. Each test signs in through openContracts, which stops at the modules, and
 * three of them go on with openFirst into the first contract of a given status. From there the
 * helpers for tabs, parts and buttons look at the topmost page alone, so the same call means
 * another page once one has gone forward or back.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

/**
 * Pages that were left by going forward stay in the document below the open one. Without last() a
 * button such as Back could be found on several of them.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const tab = (page: Page, name: string) => top(page).getByRole('tab', { name, exact: true })
/** What stands in the chosen tab. */
const part = (page: Page) => top(page).locator('.tab-page:not([inert])')
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })

/**
 * The size is set before the app opens, so that it starts in the narrow layout. It ends at the
 * modules and not in the list, because the last test expects no contracts button there.
 */
async function openContracts(page: Page, address: string, user: string) {
  await page.setViewportSize({ width: 375, height: 812 })
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).click()
}

/**
 * Needs the modules in sight. The wait for the Goods tab makes sure that the details are on top
 * before a test looks for something in them.
 */
async function openFirst(page: Page, status: string) {
  await page.getByRole('button', { name: 'Sales contract', exact: true }).click()
  await page.locator('.bill-row-card').filter({ hasText: status }).first().click()
  await expect(tab(page, 'Goods')).toBeVisible()
}

test('from the list into a contract, its parts and back', async ({ page, address, erp }) => {
  await openContracts(page, address, 'xuhan')
  await openFirst(page, 'Approved')
  const head = top(page).locator('.head-card')
  await expect(head).toContainText('Approved')
  await expect(part(page)).toContainText('Terms')
  // The wheel scrolls what lies under the mouse, so the mouse has to be over the part first.
  await part(page).hover()
  // A turn of the wheel does not wait for the scrolling to end. Each round turns it by 400 pixels
  // and gives the head one second to leave, then the whole block is tried again.
  await expect(async () => {
    await page.mouse.wheel(0, 400)
    // Its height is no whole number of pixels, as far as one scrolls is.
    await expect(head).not.toBeInViewport({ ratio: 0.02, timeout: 1000 })
  }).toPass()
  await expect(tab(page, 'Goods')).toBeInViewport()

  // Set before Goods is opened, so that its loading fails while Costs, another tab of the same
  // contract, must still work.
  erp.disturb('sale/product', { status: 500, body: '' })
  await tab(page, 'Goods').click()
  await expect(part(page).getByRole('alert')).toBeVisible()
  await tab(page, 'Costs').click()
  await expect(part(page)).toContainText('Net amount')
  // Without an answer to give, the call ends the disturbance. The failed tab still has to be told
  // to try again.
  erp.disturb('sale/product')
  await tab(page, 'Goods').click()
  await part(page).getByRole('button', { name: 'Tap to try again' }).click()

  const goods = part(page).locator('.record-card').first()
  // Read before the click: afterwards the same locator would search the details page.
  const name = await goods.locator('strong').innerText()
  await goods.click()
  await expect(top(page).getByRole('heading', { name: 'Goods: details' })).toBeVisible()
  await expect(part(page)).toContainText(name)
  await expect(part(page)).not.toContainText('Cost')
  await expect(part(page).locator('.picture-strip img').first()).toBeVisible()
  await button(page, 'Back').click()
  await expect(goods).toBeVisible()

  await tab(page, 'Approval log').click()
  await part(page).getByText('批准').click()
  await expect(dialogs(page)).toContainText('Comment')
  await dialogs(page).getByRole('button', { name: 'Close' }).click()
  await button(page, 'Back').click()
  await expect(page.locator('.bill-row-card').first()).toBeVisible()
})

test('a draft that is deleted leaves its page and shows so in the list', async ({
  page,
  address,
}) => {
  await openContracts(page, address, 'xuhan')
  await openFirst(page, 'Draft')
  const number = await top(page).locator('.head-card h2').innerText()
  await button(page, 'Delete').click()
  await dialogs(page)
    .getByRole('button', { name: /Yes|OK/ })
    .click()
  // The row is found by the number read before the deletion. A deleted contract stays in the list
  // and changes its status.
  const row = page.locator('.bill-row-card').filter({ hasText: number })
  await expect(row).toContainText('Void')
})

test('who only looks contracts up may change nothing', async ({ page, address }) => {
  await openContracts(page, address, 'buyer')
  await openFirst(page, 'Pending')
  // This wait gives the two checks below their worth, since a count of zero would also hold on a
  // page that is still empty.
  await expect(button(page, 'View')).toBeVisible()
  await expect(button(page, 'Edit')).toHaveCount(0)
  await expect(button(page, 'Delete')).toHaveCount(0)
})

test('who has nothing to do with contracts finds none', async ({ page, address }) => {
  await openContracts(page, address, 'hejia')
  // Once Parcel is there the modules are drawn, and the missing contracts button means something.
  await expect(page.getByRole('button', { name: 'Parcel', exact: true })).toBeVisible()
  await expect(page.getByRole('button', { name: 'Sales contract', exact: true })).toHaveCount(0)
})
