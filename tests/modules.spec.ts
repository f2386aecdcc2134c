/*
 * Signs in to the app, opens the grid of modules and checks that tiles open their modules and can
 * be arranged. Changes are made between edit and save, and the page is then loaded anew to see
 * that they were kept. Tiles are found by their exact names, their order by the captions within a
 * group.
 */
import type { Page } from '@playwright/test'
import { expect, openApp, signIn, test } from './app'
import { dialogs } from './dialogs'

const tile = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** The tiles of a group, in their order. */
const tilesOf = (page: Page, group: string) =>
  page
    .locator('.group', { has: page.getByRole('heading', { name: group, exact: true }) })
    .locator('.module-tile .caption')

async function openGrid(page: Page, address: string) {
  await openApp(page, address, { locale: 'en_US' })
  await signIn(page)
  await page.getByRole('tab', { name: 'Modules' }).click()
  await expect(tile(page, 'Sales contract')).toBeVisible()
}

async function edit(page: Page) {
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
}

async function save(page: Page) {
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await dialogs(page)
    .getByRole('button', { name: /Yes|OK/ })
    .click()
  // It is saved once the editing is over.
  await expect(page.getByRole('button', { name: 'Save', exact: true })).toBeHidden()
}

async function drag(page: Page, from: string, to: string) {
  await tile(page, from).hover()
  await page.mouse.down()
  // Measured with the button already down, so that the target is where it lies once the drag has
  // begun. The move goes in 8 steps, which gives the page several mouse events instead of one
  // jump.
  const target = await tile(page, to).boundingBox()
  if (!target) throw new Error(`no ${to}`)
  await page.mouse.move(target.x + target.width / 2, target.y + target.height / 2, { steps: 8 })
  await page.mouse.up()
  // It glides into its place.
  await expect(page.locator('.copy')).toHaveCount(0)
}

test('modules open by their tiles', async ({ page, address }) => {
  await openGrid(page, address)
  await tile(page, 'Sales contract').click()
  await expect(page.locator('.page-holder h1')).toHaveText('Sales contract')
})

test('the user arranges the modules by mouse and keys, and they stay so', async ({
  page,
  address,
}) => {
  await openGrid(page, address)
  const crm = tilesOf(page, 'CRM')
  await expect(crm).toHaveText([
    'Scan card',
    'Customer',
    'Mail',
    'Product',
    'Files',
    'Parcel',
    'Approval',
    'Agenda',
    'Chat',
    'Contact record',
  ])
  await edit(page)
  await drag(page, 'Customer', 'Product')
  // Customer starts at index 1 and Product at 3. Dropped there, Customer takes index 3 while Mail
  // and Product move up by one; the left arrow then brings it back to 2.
  await expect(crm.nth(3)).toHaveText('Customer')
  await tile(page, 'Customer').press('ArrowLeft')
  await expect(crm.nth(2)).toHaveText('Customer')
  // While editing, a click takes the tile out of its group instead of opening the module.
  await tile(page, 'Parcel').click()
  await expect(tilesOf(page, 'Ungrouped')).toHaveText(['Parcel'])
  await page.getByRole('button', { name: /^Finance: / }).press('ArrowUp')
  await save(page)

  await page.reload()
  await page.getByRole('tab', { name: 'Modules' }).click()
  await expect(page.locator('.group h2')).toHaveText([
    'CRM',
    'Finance',
    'Export',
    'Warehouse',
    'Follow-ups',
    'Ungrouped',
  ])
  await expect(crm.nth(2)).toHaveText('Customer')
})
