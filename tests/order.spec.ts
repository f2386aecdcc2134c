/*
 * Follows one deal through the app, from a quotation over contract, purchase, inspection and
 * shipment to the receipt of the money. Each role works in a browser context of its own, and they
 * meet only in the data of the sample server. The numbers that save returns link the steps: the
 * next colleague finds or imports a record by them. The price read at the start is compared again
 * along the way.
 */
import type { Page } from '@playwright/test'
import { payIn } from '../sample-server/data/modules/pay-in.ts'
import { sale } from '../sample-server/data/modules/sale.ts'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

const phone = { hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } }

/**
 * Pages are stacked, and the last holder is the one on top. The helpers below search only there,
 * since the pages underneath may have buttons of the same name.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const head = (page: Page) => top(page).locator('.head-card')
const field = (page: Page, name: string) =>
  top(page).locator('.field-row', { has: page.getByText(name, { exact: true }) })

async function openModule(page: Page, name: string) {
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
  await button(page, 'Search').waitFor()
}

async function findRecord(page: Page, number: string) {
  await button(page, 'Search').tap()
  await page.getByRole('combobox', { name: 'Search' }).fill(number)
  await page.getByRole('combobox', { name: 'Search' }).press('Enter')
  await top(page).getByText(number).last().tap()
  await expect(head(page)).toContainText(number)
}

async function choose(page: Page, name: string, text: string) {
  await field(page, name).getByRole('combobox').tap()
  await dialogs(page).getByRole('searchbox').fill(text)
  await dialogs(page).getByRole('option').filter({ hasText: text }).first().tap()
  await expect(dialogs(page)).toHaveCount(0)
}

/** Chooses what is done with the record that is open. */
async function operate(page: Page, operation: string) {
  await top(page).getByRole('toolbar').getByRole('button', { name: 'Actions' }).tap()
  await dialogs(page).getByRole('button', { name: operation, exact: true }).tap()
}

async function confirm(page: Page) {
  // The name is only matched at its start, so a label that goes on after OK is found too.
  await dialogs(page).getByRole('button', { name: /^OK/ }).tap()
  await expect(dialogs(page)).toHaveCount(0)
}

/** Begins a new record with what another one holds. */
async function addFrom(page: Page, way: string, number: string) {
  await button(page, 'Add').tap()
  await button(page, 'Import').tap()
  await page.getByRole('menuitem', { name: way }).tap()
  await top(page).getByText(number).tap()
  await confirm(page)
}

/** Saves a new record, and answers its number. */
async function save(page: Page) {
  await button(page, 'Save').tap()
  // The record has its number only once it is saved, so the heading is read after 'Draft' has
  // appeared.
  await expect(head(page)).toContainText('Draft')
  return head(page).locator('h2').innerText()
}

test('an order goes from the quotation to the payment, each step by another colleague', async ({
  address,
  browser,
  erp,
}) => {
  // Six people start the app, one after the other.
  test.setTimeout(240_000)
  // A new context shares no cookies or storage with the others, so several users can be signed in
  // side by side.
  const startAs = async (user: string, module: string) => {
    const page = await (await browser.newContext(phone)).newPage()
    await openApp(page, address, { locale: 'en_US' })
    await signIn(page, user)
    await openModule(page, module)
    return page
  }
  /** The colleague sends for approval what he has open, and somebody passes it. */
  const approve = async (page: Page, module: string, number: string) => {
    // The manager works in a separate context that is closed afterwards. The colleague's page
    // stays open where it was, for the steps that follow.
    await operate(page, 'Submit for approval')
    await confirm(page)
    const manager = await startAs('boss', module)
    await findRecord(manager, number)
    await operate(manager, 'Approve')
    await confirm(manager)
    await expect(head(manager)).toContainText('Approved')
    await manager.context().close()
  }

  const seller = await startAs('xuhan', 'Quotation')
  await top(seller).locator('.bill-row-card').first().tap()
  // Matches three capitals, a space, then digits and points, as in 'EUR 1250.00'. The whole text
  // is kept, so later comparisons cover the currency as well as the amount.
  const price = await head(seller)
    .getByText(/^[A-Z]{3} [\d.]+$/)
    .innerText()
  await operate(seller, 'Create sales contract')
  const contract = await save(seller)
  await expect(head(seller)).toContainText(price)
  await approve(seller, 'Sales contract', contract)

  const buyer = await startAs('buyer', 'Purchase order')
  await button(buyer, 'Add').tap()
  await buyer.getByRole('menuitem', { name: 'Contracts to buy for' }).tap()
  await top(buyer).getByText(contract).tap()
  await dialogs(buyer).getByRole('button', { name: 'Select all' }).tap()
  await confirm(buyer)
  await button(buyer, 'Purchase finished goods').tap()
  await choose(buyer, 'Supplier', '有限公司')
  await choose(buyer, 'Currency', 'CNY')
  await top(buyer).getByRole('tab', { name: 'Goods' }).tap()
  // The part slides in.
  await expect(button(buyer, 'Add')).toBeInViewport({ ratio: 1 })
  await top(buyer).getByText('Quantity: ').first().tap()
  await field(buyer, 'Price').getByRole('textbox').fill('12.5')
  await button(buyer, 'Done').tap()
  const purchase = await save(buyer)
  await approve(buyer, 'Purchase order', purchase)

  const inspector = await startAs('weiqiang', 'Inspection')
  await addFrom(inspector, 'From a purchase order', purchase)
  await save(inspector)
  await expect(head(inspector)).toContainText(purchase)

  const clerk = await startAs('caijing', 'Shipment')
  await addFrom(clerk, 'From a sales contract', contract)
  const shipment = await save(clerk)
  await expect(head(clerk)).toContainText(price)
  await approve(clerk, 'Shipment', shipment)
  await button(clerk, 'Back').tap()
  // The shipment is opened again from the list, because its approval happened in the manager's
  // context and not on this page.
  await top(clerk).getByText(shipment).tap()
  await operate(clerk, 'Create customs declaration')
  await save(clerk)
  await expect(head(clerk)).toContainText(price)

  // The bank's slip is booked at a desk.
  const [receipts, contracts] = [erp.store.recordsOf(payIn), erp.store.recordsOf(sale)]
  // The record is read from the server's store rather than the page, which gives the raw amount
  // and the currency's id for the slip.
  const { contractmoney, moneykindid, custname } =
    contracts.all.find(({ contractno }) => contractno === contract) ?? {}
  // The last receipt serves as a pattern for the fields not named here. The spread has to come
  // first: placed after them, it would put the old id, amount and contract back.
  receipts.put({
    ...receipts.all.at(-1),
    id: receipts.nextId,
    bankslipno: 'RC-77120',
    contractno: contract,
    shouhuimoney: contractmoney,
    moneykind: moneykindid,
    custname,
  })
  const accountant = await startAs('accountant', 'Receipt')
  await findRecord(accountant, 'RC-77120')
  await expect(head(accountant)).toContainText(price)
  await expect(top(accountant)).toContainText(contract)
})
