/*
 * Adds a file in a new folder, a picture and an inspection to a draft, saves them together and
 * lets a second user look for each. The contract is picked straight from the sample server's
 * store, then opened through the app by both. Tabs slide and stay in the document while hidden, so
 * the helpers wait for a tab to come to rest and look for buttons within it. Each part has to be
 * opened before something is added to it.
 */
import type { Page } from '@playwright/test'
import { sale } from '../sample-server/data/modules/sale.ts'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

const phone = { hasTouch: true, isMobile: true, viewport: { width: 375, height: 812 } }
test.use(phone)

const top = (page: Page) => page.locator('.page-holder').last()
const button = (page: Page, name: string) => top(page).getByRole('button', { name, exact: true })
/** What stands in the tab in front. */
const part = (page: Page) => top(page).locator('.tab-page:not([inert])')
const tab = (page: Page, name: string) => top(page).getByRole('tab', { name, exact: true })

async function openContract(page: Page, address: string, user: string, number: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page, user)
  await page.getByRole('tab', { name: 'Modules' }).tap()
  await page.getByRole('button', { name: 'Sales contract', exact: true }).tap()
  await button(page, 'Search').tap()
  await page.getByRole('combobox', { name: 'Search' }).fill(number)
  await page.getByRole('combobox', { name: 'Search' }).press('Enter')
  await top(page).getByText(number).last().tap()
  await expect(page.getByRole('heading', { name: 'Sales contract details' })).toBeVisible()
}

async function openEditor(page: Page) {
  await button(page, 'Edit').tap()
  await expect(page.getByRole('heading', { name: 'Edit Sales contract' })).toBeVisible()
}

/**
 * Several tabs can have such a button at once, so it is looked for in the tab in front alone.
 */
const addButton = (page: Page) => part(page).getByRole('button', { name: 'Add', exact: true })

/** It slides in. */
async function openPart(page: Page, name: string) {
  await tab(page, name).tap()
  await expect(tab(page, name)).toHaveAttribute('aria-selected', 'true')
  // The selected mark comes before the movement ends. The left edge at 0 means that the tab has
  // arrived.
  const place = () => part(page).evaluate((pane) => pane.getBoundingClientRect().x)
  await expect.poll(place).toBe(0)
}

async function addFile(page: Page, source: string, name: string, buffer: Buffer) {
  // Reaching for what still slides in would turn the tabs around it.
  await expect(page.locator('.panel-frame')).toHaveCount(0)
  // A button partly outside the screen may still be moving, so it has to be in view as a whole.
  await expect(addButton(page)).toBeInViewport({ ratio: 1 })
  // Listens before the taps, because the chooser opens during the second one and would be missed
  // by a later wait.
  const choosing = page.waitForEvent('filechooser')
  await addButton(page).tap()
  await page.getByRole('button', { name: source, exact: true }).tap()
  await (await choosing).setFiles({ name, mimeType: '', buffer })
  // The name showing as a button tells that the file was taken in, so the next step may leave the
  // tab.
  await expect(button(page, name)).toBeVisible()
}

test('a colleague finds the file in its folder, the picture and the inspection', async ({
  page,
  address,
  erp,
  browser,
}) => {
  // Two people start the app, one after the other.
  test.slow()
  const contracts = erp.store.recordsOf(sale).all
  // It must be this user's own contract, neither sent for approval nor completed, so that it can
  // be edited. The last match in the store is taken.
  const draft = contracts.findLast(
    ({ opcode, approvestatus, status }) =>
      opcode === 'xuhan' && approvestatus === '0' && status === '0',
  )
  // If no draft matched, this would read "undefined" and the search that follows would find no
  // contract.
  const number = `${draft?.contractno}`
  await openContract(page, address, 'xuhan', number)
  await openEditor(page)

  await openPart(page, 'Attachments')
  await button(page, 'New folder').tap()
  await page.getByRole('menuitem', { name: 'New folder' }).tap()
  const sheet = dialogs(page, { name: 'Folder name' })
  await sheet.getByRole('textbox').fill('Drawings')
  await sheet.getByRole('button', { name: 'OK' }).tap()
  // A new folder becomes the selected tab by itself. The file below is added to whatever is in
  // front, so this has to hold first.
  await expect(tab(page, 'Drawings')).toHaveAttribute('aria-selected', 'true')
  await addFile(page, 'Choose file', 'Pan.pdf', Buffer.from('a drawing'))

  await openPart(page, 'Pictures')
  // A screenshot supplies a real PNG, which the gallery can draw later; the PDF above is mere
  // text, as it is just looked up by name.
  await addFile(page, 'Choose photo', 'wall.png', await page.screenshot())

  await openPart(page, 'Inspections')
  await addButton(page).tap()
  const place = top(page).locator('.field-row', { hasText: 'Place' })
  await place.getByRole('textbox').fill('Hall 7')
  await button(page, 'Done').tap()
  await expect(top(page).getByText('Hall 7')).toBeVisible()
  // One save stores all three parts; until then the colleague couldn't find them.
  await button(page, 'Save').tap()
  await expect(page.getByRole('heading', { name: 'Sales contract details' })).toBeVisible()

  const colleague = await (await browser.newContext(phone)).newPage()
  await openContract(colleague, address, 'boss', number)
  await tab(colleague, 'Attachments').tap()
  // The page that shows a contract offers no adding, in contrast to the one that edits.
  await expect(addButton(colleague)).toHaveCount(0)
  await tab(colleague, 'Drawings').tap()
  await expect(button(colleague, 'Pan.pdf')).toBeVisible()
  // A file from outside the new folder mustn't show up once that folder is opened.
  await expect(top(colleague).getByText('Packing instructions.txt')).toHaveCount(0)
  await tab(colleague, 'Inspections').tap()
  await expect(top(colleague).getByText('Hall 7')).toBeVisible()

  // Pictures show on the page that edits.
  await openEditor(colleague)
  // Waits for the slide to end, so that the tap on the picture doesn't miss it.
  await openPart(colleague, 'Pictures')
  await button(colleague, 'wall.png').tap()
  // The gallery is looked for in the whole document, not within the page in front.
  await expect(colleague.locator('.image-gallery img')).toBeVisible()
  await colleague.context().close()
})
