/*
 * Plays the approval of a sales contract between two users, and the printing of one into a file.
 * The first test keeps two signed-in pages open on the same record, so that one of them goes stale
 * when the other acts. Its steps build on each other: each change of status is what permits the
 * next operation. The helpers reach the page in front, open its menu of actions and answer the
 * dialog that follows, and the tests then check the status on screen.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

/**
 * Pages are stacked, and this finds the last one whenever it is used, so the same helper serves
 * before and after a page opens.
 */
const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
const actions = (page: Page) =>
  top(page).getByRole('toolbar').getByRole('button', { name: 'Actions' })

async function openContracts(page: Page, address: string, user: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).click()
  await page.getByRole('button', { name: 'Sales contract', exact: true }).click()
}

/** Chooses what is done with the record that is open. */
async function operate(page: Page, operation: string) {
  await actions(page).click()
  await dialogs(page).getByRole('button', { name: operation, exact: true }).click()
}

/**
 * Waits until no dialog is left, so that the next step can't hit one that is still closing. An
 * empty comment is accepted too.
 */
async function confirm(page: Page, comment: string) {
  await dialogs(page).getByRole('textbox').fill(comment)
  await dialogs(page).getByRole('button', { name: 'OK' }).click()
  await expect(dialogs(page)).toHaveCount(0)
}

test('a contract is sent for approval, turned down, sent again and approved', async ({
  page,
  address,
  browser,
}) => {
  // Two people start the app, one after the other.
  test.slow()
  await page.setViewportSize({ width: 375, height: 812 })
  await openContracts(page, address, 'xuhan')
  // Submitting needs a contract that is still a draft, so the first one marked as such is taken.
  await page.locator('.bill-row-card').filter({ hasText: 'Draft' }).first().click()
  const head = top(page).locator('.head-card')
  // Kept because the manager searches for this very contract, and the list is checked for it
  // later.
  const number = await head.locator('h2').innerText()
  await operate(page, 'Submit for approval')
  await confirm(page, 'Please be quick')
  await expect(head).toContainText('Pending')

  // She doesn't approve her own contracts.
  await actions(page).click()
  // Seeing one entry first proves that the menu is open. Otherwise the count of zero below would
  // hold simply because nothing had appeared yet.
  await expect(dialogs(page).getByRole('button', { name: 'Reject' })).toBeVisible()
  // The name matches as a part here, but "Submit for approval" doesn't contain "approve", so it
  // couldn't be mistaken for it.
  await expect(dialogs(page).getByRole('button', { name: 'Approve' })).toHaveCount(0)
  await page.keyboard.press('Escape')

  // A context of its own has its own storage, so both users stay signed in side by side.
  const manager = await (await browser.newContext()).newPage()
  await manager.setViewportSize({ width: 1024, height: 768 })
  await openContracts(manager, address, 'demo')
  await button(manager, 'Search').click()
  await manager.getByRole('combobox', { name: 'Search' }).fill(number)
  await manager.getByRole('combobox', { name: 'Search' }).press('Enter')
  // Found by its text instead of its place in the stack, so that the row still means the list once
  // a contract lies over it.
  const results = manager.locator('.page-holder').filter({ hasText: 'search results' })
  const row = results.getByRole('row').filter({ hasText: number })
  const operateRow = async (operation: string) => {
    await row.getByRole('button', { name: 'Actions' }).click()
    await dialogs(manager).getByRole('button', { name: operation, exact: true }).click()
  }
  // The salesperson's page isn't touched meanwhile and goes on showing Pending, which the stale
  // attempt below depends on.
  await operateRow('Reject')
  await confirm(manager, 'The price is too low')
  await expect(row).toContainText('Draft')

  // What she sees is old by now: she is told so, and sees how it stands.
  await operate(page, 'Reject')
  await confirm(page, '')
  await page.getByText('has changed in the meantime').last().click()
  await expect(head).toContainText('Draft')
  await top(page).getByRole('tab', { name: 'Approval log' }).click()
  // The comment given with the rejection must have reached the log; tapping it opens a dialog,
  // which has to be closed before the next operation.
  await top(page).getByText('The price is too low').click()
  await dialogs(page).getByRole('button', { name: 'Close' }).click()
  await operate(page, 'Submit for approval')
  await confirm(page, '')
  await button(page, 'Back').click()
  // The list must show the new status as well, not just the page of the contract.
  await expect(page.locator('.bill-row-card').filter({ hasText: number })).toContainText('Pending')

  // The contract was sent again since this list was loaded, so the opened page has to show Pending
  // rather than the Draft seen before.
  await row.click()
  await expect(top(manager).locator('.head-card')).toContainText('Pending')
  await operate(manager, 'Approve')
  await confirm(manager, '')
  await expect(top(manager).locator('.head-card')).toContainText('Approved')
  await button(manager, 'Back').click()
  await expect(row).toContainText('Approved')
  await manager.context().close()
})

test('a contract is printed into a file', async ({ page, address, erp }) => {
  await page.setViewportSize({ width: 375, height: 812 })
  await openContracts(page, address, 'xuhan')
  const card = page.locator('.bill-row-card').first()
  const number = await card.locator('strong').innerText()
  await card.click()
  await operate(page, 'Print report')
  await dialogs(page).getByRole('button', { name: 'English version' }).click()
  await dialogs(page).getByRole('textbox', { name: 'File name' }).fill('My contract')
  // Holds back the server's answer before the report is asked for. Without this it could be ready
  // before the message about preparing it was ever seen.
  const prepare = erp.hold('/file/report-check/1')
  await dialogs(page).getByRole('button', { name: 'OK' }).click()
  await expect(page.getByText('Preparing the report')).toBeVisible()
  prepare()
  // Starts listening before the button is pressed and is awaited afterwards, since a download that
  // begins at once would otherwise be missed.
  const download = page.waitForEvent('download')
  await dialogs(page).getByRole('button', { name: 'Open' }).click()
  const file = await download
  // The name was entered without an ending; the app adds .xls.
  expect(file.suggestedFilename()).toBe('My contract.xls')
  const content = await file.createReadStream()
  let text = ''
  for await (const piece of content) text += String(piece)
  expect(text).toContain(number)
})
