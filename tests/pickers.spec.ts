/*
 * Goes through the gallery's pickers one after another in a single page, so later steps build on
 * earlier ones. Each picker opens as a dialog, and its result is read from the last `output` on
 * the page. Both locators are looked up anew at each use, so they serve for all the pickers.
 */
import { dialogs } from './dialogs.ts'
import { expect, testWithServer as test } from './gallery.ts'

test.use({
  hasTouch: true,
  viewport: { width: 1024, height: 768 },
  contextOptions: { reducedMotion: 'reduce' },
})

test('choices can be typed, corrected, kept and made the default', async ({ page, gallery }) => {
  await page.goto(gallery)
  await page.getByRole('button', { name: 'English' }).tap()
  await page.getByRole('button', { name: 'pickers' }).tap()
  const sheet = dialogs(page)
  const chosen = page.locator('output').last()
  const open = (name: string) => page.getByRole('button', { name, exact: true }).tap()

  // The sign-in comes first.
  await expect(page.getByRole('button', { name: 'Folders' })).toBeVisible({ timeout: 30_000 })
  await open('label')
  await sheet.getByRole('searchbox').fill('Late')
  await sheet.getByRole('button', { name: 'Use “Late”' }).tap()
  await expect(chosen).toHaveText('"Late"')

  await open('colour')
  const typed = sheet.getByRole('searchbox')
  // The present value stands in the search box, yet five options are still expected.
  await expect(typed).toHaveValue('Sea green')
  await expect(sheet.getByRole('option')).toHaveCount(5)
  await typed.fill('Sea blue')
  await sheet.getByRole('button', { name: 'OK' }).tap()
  await expect(chosen).toContainText('"value":"Sea blue"')

  await open('customers')
  await expect(sheet.getByText('Lorviwick Garden', { exact: true })).toBeInViewport({ ratio: 1 })
  await page.goBack()

  await open('product')
  // Quick fingers are there before the answer.
  await sheet.getByRole('searchbox').fill('K1009')
  await page.keyboard.press('ArrowDown')
  // Enter may come before the answer has, so it is pressed again until the choice shows; the 100
  // ms keep each try short.
  await expect(async () => {
    await page.keyboard.press('Enter')
    await expect(chosen).toContainText('K1009', { timeout: 100 })
  }).toPass()

  await open('recipients')
  await sheet.getByRole('searchbox').fill('xuhan')
  // Waiting for the match keeps "Select all" from acting on the list as it was before the search.
  await expect(sheet.getByRole('checkbox', { name: 'Hannah Xu' })).toBeVisible()
  await sheet.getByRole('button', { name: 'Select all' }).tap()
  await sheet.getByRole('button', { name: 'OK' }).tap()
  // The order matters: those chosen earlier stay, and the new one follows.
  await expect(chosen).toContainText(/linyue.*gone.*xuhan/)

  await open('Folders')
  await page.getByRole('button', { name: 'Customise' }).tap()
  // `nth` counts from zero, so this is the second mark.
  await page.locator('.default-mark').nth(1).tap()
  await expect(chosen).toHaveText('Cart')
})
