/*
 * Takes a sales contract through its life on a phone: made with three products, completed after a
 * refused save, saved, then found and changed by a second user. The totals are compared after each
 * entry, so the sums below depend on the quantities and prices typed before. Taps go to the page
 * in front, while choices are made in dialogs above it. A last test on a wider screen checks where
 * the focus goes when a required field is empty.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

/**
 * Tapping needs hasTouch. The object is used again for the colleague's context, so both users work
 * on the same kind of screen.
 */
const phone = { hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } }
test.use(phone)

const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
/**
 * Finds a row by its label, which must match in full: "Customer" would otherwise also find
 * "Customer's contract no." and "Contact's email" could be confused in the same way.
 */
const field = (page: Page, name: string) =>
  top(page).locator('.field-row', { has: page.getByText(name, { exact: true }) })
const total = (page: Page) => top(page).locator('.bill-totals strong')

async function openContracts(page: Page, address: string, user: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Sales contract', exact: true }).tap()
  // All of the module loads now: on a busy machine that takes its time.
  await button(page, 'Search').waitFor()
}

/**
 * The text is both what is searched for and the full name of the entry, so it has to be written
 * exactly. Ends when the sheet is gone and the form can be tapped again.
 */
async function choose(page: Page, name: string, text: string) {
  await field(page, name).getByRole('combobox').tap()
  const sheet = dialogs(page)
  await sheet.getByRole('searchbox').fill(text)
  await sheet.getByText(text, { exact: true }).tap()
  await expect(sheet).toHaveCount(0)
}

async function openGoods(page: Page) {
  await top(page).getByRole('tab', { name: 'Goods' }).tap()
  // The tab has to be in place before anything on it is tapped; the whole button in view is the
  // sign of that.
  await expect(button(page, 'Add')).toBeInViewport({ ratio: 1 })
}

/**
 * Types to whatever has the focus, so the app itself must put it on the quantity and move it to
 * the price on Enter. The price field is never tapped, which makes this a test of that order as
 * well.
 */
async function enterGoods(page: Page, quantity: string, price: string) {
  await expect(field(page, 'Quantity').getByRole('textbox')).toBeFocused()
  await page.keyboard.type(quantity)
  await page.keyboard.press('Enter')
  await page.keyboard.type(price)
}

test('a contract is made with three products, found by a colleague and changed', async ({
  page,
  address,
  browser,
}) => {
  // Two people start the app, one after the other.
  test.slow()
  await openContracts(page, address, 'xuhan')
  await button(page, 'Add').tap()
  await expect(page.getByRole('heading', { name: 'Add Sales contract' })).toBeVisible()

  await openGoods(page)
  await button(page, 'Add').tap()
  await page.getByRole('menuitem', { name: 'Import products' }).tap()
  await expect(page.getByRole('heading', { name: 'Choose products' })).toBeVisible()
  await button(page, 'Search').tap()
  const sheet = dialogs(page, { name: 'Choose products' })
  for (const code of ['K1001-1', 'K1002-1', 'K1003-1']) await sheet.getByText(code).tap()
  await sheet.getByRole('button', { name: 'OK' }).tap()
  // The number in the button confirms that all three products were taken over.
  await button(page, 'OK (3)').tap()
  await enterGoods(page, '10', '2.5')
  // 10 × 2.5 is 25.00. No currency is chosen yet, so the total stands without one.
  await expect(total(page)).toHaveText('25.00')
  await button(page, 'Next').tap()
  await enterGoods(page, '4', '100')
  await button(page, 'Next').tap()
  await enterGoods(page, '1', '0.05')
  await button(page, 'Done').tap()
  // 25.00 + 4 × 100 + 1 × 0.05 makes 425.05.
  await expect(total(page)).toHaveText('425.05')

  // The customer is still empty, so this save must be refused and the missing field named.
  await button(page, 'Save').tap()
  await expect(page.getByText('Sales contract: "Customer" is required')).toBeVisible()
  await choose(page, 'Customer', 'Istafield Garden LLC')
  // Nobody typed the address: choosing the customer fills it in.
  await expect(field(page, "Contact's email").getByRole('textbox')).toHaveValue(/@istafield/)
  // Whoever chooses anew types over the present choice.
  await field(page, 'Customer').getByRole('combobox').tap()
  await dialogs(page).getByRole('searchbox').tap()
  await page.keyboard.type('Lor')
  await expect(dialogs(page).getByRole('searchbox')).toHaveValue('Lor')
  // Leaves the sheet without a choice, so the customer chosen before stays for the save below.
  await page.keyboard.press('Escape')
  await expect(dialogs(page)).toHaveCount(0)
  await choose(page, 'Currency', 'USD')
  await button(page, 'Save').tap()
  await expect(page.getByRole('heading', { name: 'Sales contract details' })).toBeVisible()
  const number = await top(page).locator('.head-card h2').innerText()
  // The number is first read after saving: SC and eight digits. The colleague searches for it.
  expect(number).toMatch(/^SC\d{8}$/)
  await button(page, 'Back').tap()
  await expect(page.locator('.bill-row-card').first()).toContainText(number)

  const colleague = await (await browser.newContext(phone)).newPage()
  await openContracts(colleague, address, 'boss')
  await button(colleague, 'Search').tap()
  await colleague.getByRole('combobox', { name: 'Search' }).fill(number)
  await colleague.getByRole('combobox', { name: 'Search' }).press('Enter')
  await top(colleague).getByText(number).last().tap()
  await button(colleague, 'Edit').tap()
  await expect(colleague.getByRole('heading', { name: 'Edit Sales contract' })).toBeVisible()
  await openGoods(colleague)
  // Only the second product has this quantity; the others show 10 and 1.
  await top(colleague).getByText('Quantity: 4').tap()
  await field(colleague, 'Price').getByRole('textbox').fill('90')
  await button(colleague, 'Done').tap()
  // 25.00 + 4 × 90 + 0.05 makes 385.05, now with the currency that was saved.
  await expect(total(colleague)).toHaveText('USD 385.05')

  // Leaving asks, and saving from there is as good.
  await button(colleague, 'Back').tap()
  const question = dialogs(colleague)
  await question.getByRole('button', { name: 'Save', exact: true }).tap()
  await expect(top(colleague).locator('.head-card')).toContainText('385.05')
  await colleague.context().close()
})

test.describe('on a tablet', () => {
  // Replaces just the viewport. Touch stays on from the top of the file, so the helpers that tap
  // work here too.
  test.use({ viewport: { width: 1180, height: 820 } })

  test('whoever saves too early stands before the field that is missing', async ({
    page,
    address,
  }) => {
    await openContracts(page, address, 'xuhan')
    await button(page, 'Add').tap()
    await field(page, "Customer's contract no.").getByRole('textbox').fill('PO 17')
    // Puts another tab in front, so that the refused save has to lead back to the one with the
    // customer.
    await openGoods(page)
    await button(page, 'Save').tap()
    const customer = field(page, 'Customer').getByRole('combobox')
    await expect(customer).toBeFocused()
    // Having the focus isn't enough: the field must also be wholly in view.
    await expect(customer).toBeInViewport({ ratio: 1 })
  })
})
