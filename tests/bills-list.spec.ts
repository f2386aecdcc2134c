/*
 * Works through the list of contracts as a salesperson does: filtering, sorting, turning pages,
 * opening, deleting and emptying the trash. The sample server is slowed down or made to fail on
 * purpose, and its log of requests shows what the app really asked for. All of it is one long test
 * whose steps depend on each other, since the filters, the order and the scroll position left by
 * one are where the next begins.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

const titleBar = (page: Page) => page.locator('.page-holder').last().locator('.title-bar')
const cards = (page: Page) => page.locator('.bill-row-card')
const card = (page: Page, text: string) => cards(page).filter({ hasText: text })

async function openContracts(page: Page, address: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  await page.getByRole('tab', { name: 'Modules' }).click()
  await page.getByRole('button', { name: 'Sales contract', exact: true }).click()
  await expect(cards(page).first()).toBeVisible()
}

/**
 * A filter is found by what it shows at present, so the calls form a chain: after "All bills"
 * became "Drafts", the next call has to name "Drafts".
 */
async function choose(page: Page, tab: string, option: string) {
  await page.locator('.filter-bar .tab', { hasText: tab }).click()
  await page.locator('.option-menu-list').getByRole('button', { name: option, exact: true }).click()
}

async function sortBy(page: Page, field: string) {
  await titleBar(page).getByRole('button', { name: 'More' }).click()
  await dialogs(page).getByRole('button', { name: field }).last().click()
  await expect(dialogs(page)).toHaveCount(0)
}

/**
 * Works while a single page is open; with two, the locator would find two lists and fail.
 */
const scrollToEnd = (page: Page) =>
  page.locator('.page-holder .scroller').evaluate((list) => list.scrollTo(0, list.scrollHeight))

test('a salesperson finds, deletes and opens contracts in their list', async ({
  page,
  address,
  erp,
}) => {
  await page.setViewportSize({ width: 375, height: 812 })
  await openContracts(page, address)
  // Reads the log anew at each call, so the last entry is the latest request for a page of
  // contracts.
  const asked = () =>
    erp.requests.filter(({ path }) => path === 'sale/batch-get').map(({ body }) => body)

  // Whatever comes first, the last choice shows.
  erp.disturb('sale/batch-get', { delay: 1500 })
  await choose(page, 'All bills', 'Drafts')
  // Chosen while the answer for the drafts is still held back, so that the two requests overtake
  // each other.
  await choose(page, 'Drafts', 'Completed')
  erp.disturb('sale/batch-get')
  await choose(page, 'Any time', 'Past year')
  await expect(cards(page).first()).toContainText('Completed')
  // Outlasts the delay of 1500 ms, so the late answer has come in and would have replaced the list
  // if the app let it.
  await page.waitForTimeout(2000)
  await expect(card(page, 'Draft')).toHaveCount(0)

  await sortBy(page, 'Amount')
  // Choosing the same field again turns the order round, and the request must then carry order 1.
  await sortBy(page, 'Amount')
  expect(asked().at(-1)).toMatchObject({
    box_id: 14,
    sort: [{ field_name: 'contractmoney', order: 1 }],
  })

  // The connection goes while one turns the pages.
  await expect(cards(page).first()).toBeVisible()
  await scrollToEnd(page)
  // Scrolling asks for the next page a little later, hence the polling. The failure is set up
  // after this, so that page 2 is already under way and a later one fails.
  await expect.poll(() => asked().at(-1)).toMatchObject({ page_index: 2 })
  erp.disturb('sale/batch-get', { status: 502 })
  const failure = page.getByText('Server error (502)')
  // Scrolls again with each attempt, because the list may have grown since and its end moved
  // further down.
  await expect(async () => {
    await scrollToEnd(page)
    await expect(failure).toBeVisible({ timeout: 1000 })
  }).toPass()
  // Has to be lifted before the tap, or trying again would fail as well.
  erp.disturb('sale/batch-get')
  await page.getByRole('button', { name: 'Tap to try again' }).click()
  await expect(failure).toHaveCount(0)

  // A contract that was looked at is marked, and the list lies where it lay.
  const scrolled = () =>
    page
      .locator('.page-holder .scroller')
      .first()
      .evaluate((list) => list.scrollTop)
  const seen = page.locator('.row-list .row').filter({ visible: true }).nth(8)
  await seen.scrollIntoViewIfNeeded()
  // Measured after the row was brought into view, as that may itself have moved the list.
  const place = await scrolled()
  const number = await seen.locator('strong').innerText()
  await seen.click()
  // The list stays in the document under the opened contract, which is how it can keep its
  // position.
  await expect(page.locator('.page-holder')).toHaveCount(2)
  await page.goBack()
  await expect(page.locator('.page-holder')).toHaveCount(1)
  await expect(page.locator('.highlighted strong')).toHaveText(number)
  expect(await scrolled()).toBe(place)

  await choose(page, 'Completed', 'Drafts')
  await choose(page, 'Past year', 'All')
  const draft = cards(page).first()
  await expect(draft).toContainText('Draft')
  const draftNumber = await draft.locator('strong').innerText()
  // Who marks a text with the mouse opens nothing, and finds in a menu what a finger swipes for.
  const { x = 0, y = 0 } = (await draft.locator('strong').boundingBox()) ?? {}
  // Starts one pixel inside the number and drags 59 pixels to the right in five steps, like a hand
  // would, rather than in one jump.
  await page.mouse.move(x + 1, y + 8)
  await page.mouse.down()
  await page.mouse.move(x + 60, y + 8, { steps: 5 })
  await page.mouse.up()
  const marked = await page.evaluate(() => String(getSelection()))
  expect(marked.length).toBeGreaterThan(3)
  // The marked text must come from the number, and the menu used next must still belong to the
  // list: a drag taken for a click would have opened the contract.
  expect(draftNumber).toContain(marked)
  await page.locator('.row-list').getByRole('button', { name: 'Actions' }).first().click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await dialogs(page).getByRole('button', { name: 'Yes' }).click()
  await expect(card(page, draftNumber)).toHaveCount(0)
  await choose(page, 'Drafts', 'Trash')
  // Deleting moves a contract to the trash, where it must turn up before the trash is emptied.
  await expect(card(page, draftNumber)).toBeVisible()

  await titleBar(page).getByRole('button', { name: 'Add' }).click()
  await page.getByRole('menuitem', { name: 'Empty trash' }).click()
  await dialogs(page).getByRole('button', { name: 'Yes' }).click()
  await expect(cards(page)).toHaveCount(0)
})
