/*
 * Drives single gallery sections in a browser that acts as a small touch phone, and checks what a
 * user would see after tapping, pressing, typing or going back. Each test opens its section by the
 * address hash and then works through it in one go, so later steps rest on what earlier ones left
 * behind, such as the focus, a chosen value or the list of searches. Long presses, drags and
 * double taps go through helpers, because their timing decides the result.
 */
import type { Locator, Page } from '@playwright/test'
import { dialogs } from './dialogs.ts'
import { expect, test } from './gallery.ts'
import { touch } from './touch.ts'

// What one chooses from: menus, sheets, filters and searches, as fingers and keys use them.

test.use({ viewport: { width: 375, height: 740 }, hasTouch: true, isMobile: true })

/**
 * Waiting for the section keeps the first step from running into an empty page. Queries on the
 * result stay inside the section, while menus and dialogs are looked up on the whole page.
 */
async function open(page: Page, gallery: string, name: string) {
  await page.goto(`${gallery}#${name}`)
  const section = page.locator('[data-page="/section"]')
  await expect(section).toBeVisible()
  return section
}

/** Puts a finger on the middle of an element, moves it down by some units and lifts it after a while. */
async function press(
  page: Page,
  element: Locator,
  { moved = 0, rest = 700, duration }: { moved?: number; rest?: number; duration?: number } = {},
) {
  // Waits until it stands still.
  await element.scrollIntoViewIfNeeded()
  // Measured after scrolling, because the box is relative to the viewport. A box at 20 with a
  // width of 100 puts the finger at 20 + 100 / 2 = 70.
  const box = await element.boundingBox()
  const x = (box?.x ?? 0) + (box?.width ?? 0) / 2
  const y = (box?.y ?? 0) + (box?.height ?? 0) / 2
  await touch(page, { x, y }, { x, y: y + moved }, { rest, duration })
}

/** So quickly that nobody would notice, however busy the machine is. */
async function tapTwice(element: Locator) {
  // Waits until it can be tapped.
  await element.tap({ trial: true })
  // Runs inside the page, so only an animation frame lies between the clicks and no round trip to
  // the test. The point is taken once and stays, even if the element moves or vanishes.
  await element.evaluate(async (target) => {
    const { x, y } = target.getBoundingClientRect()
    for (let taps = 0; taps < 2; taps += 1) {
      // Looked up anew for each click: after the first one something else may lie here, such as an
      // opened menu, and the second has to hit that.
      const touched = document.elementFromPoint(x + 9, y + 9)
      touched?.dispatchEvent(new MouseEvent('click', { bubbles: true }))
      await new Promise(requestAnimationFrame)
    }
  })
}

test('popup menus and action grids', async ({ page, gallery }) => {
  const section = await open(page, gallery, 'menus')
  const add = section.getByRole('button', { name: 'Add' })
  const menu = page.getByRole('menu')
  const done = section.locator('output')

  await add.tap()
  await expect(menu.getByRole('menuitem', { name: 'Upload files' })).toBeInViewport()
  await expect(add).toHaveAttribute('aria-expanded', 'true')
  // The open menu takes the step back for itself: the section stays and the button gets its focus
  // back. The Enter key below relies on that focus.
  await page.goBack()
  await expect(menu).toBeHidden()
  await expect(section).toBeVisible()
  await expect(add).toBeFocused()

  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await expect(done).toHaveText('New folder')
  await expect(menu).toBeHidden()

  // A double tap opens it, and another one chooses once and touches nothing behind it.
  await tapTwice(add)
  // The second click lands a frame later on the same spot. If it reached the section behind, it
  // could replace 'Delete' in the output.
  await tapTwice(menu.getByRole('menuitem', { name: 'Delete' }))
  await expect(menu).toBeHidden()
  await expect(done).toHaveText('Delete')

  await section.getByRole('button', { name: 'No entry' }).tap()
  await section.getByRole('button', { name: 'Edit' }).tap()
  await expect(done).toHaveText('Only one')
  await expect(menu).toBeHidden()

  // The menu opens under the finger; lifting it neither chooses nor opens the module.
  const receipts = section.getByRole('button', { name: 'Purchase receipts' })
  // Rests for the default 700 without moving, which counts as a long press. The output must keep
  // its text, as a tap would write the button's name there.
  await press(page, receipts)
  await expect(menu).toBeVisible()
  await expect(done).toHaveText('Only one')
  await menu.getByRole('menuitem', { name: 'Search' }).tap()
  await expect(done).toHaveText('Search')
  await press(page, receipts, { moved: 30 })
  await expect(menu).toBeHidden()
  await receipts.tap()
  await expect(done).toHaveText('Purchase receipts')

  await section.getByRole('button', { name: 'Action grid', exact: true }).tap()
  await dialogs(page, { name: 'Actions' }).getByRole('button', { name: 'Share' }).tap()
  await expect(done).toHaveText('Share')
  await expect(dialogs(page)).toBeHidden()
})

test('a selection sheet with 20,000 items', async ({ page, gallery }) => {
  const section = await open(page, gallery, 'sheets')
  const opener = section.getByRole('button', { name: 'several of 20,000' })
  const sheet = dialogs(page, { name: 'Customers' })
  const options = sheet.getByRole('option')
  const ok = sheet.getByRole('button', { name: 'OK' })
  const chosen = section.locator('.setting-row', { hasText: 'Chosen' })

  await section.getByRole('button', { name: 'one of 20,000' }).tap()
  await expect(page.getByRole('option', { selected: true })).toContainText('Customer 15000,')
  await expect(page.getByRole('option', { selected: true })).toBeInViewport({ ratio: 1 })
  await page.goBack()

  await opener.tap()
  await expect(options.first()).toHaveAttribute('aria-selected', 'true')
  // count() looks once without retrying, so it needs the wait above. Fewer than 60 elements for
  // 20,000 items means that only a part of the list is rendered.
  expect(await options.count()).toBeLessThan(60)
  await sheet.getByRole('listbox').focus()
  await page.keyboard.press('End')
  // last() is the last rendered option, so it becomes this customer only once the list has moved
  // to its end. The comma closes the number: 'Customer 1' alone would also match 'Customer 10'.
  await expect(options.last()).toContainText('Customer 20000,')
  await expect(options.last()).toBeInViewport({ ratio: 0.9 })
  await page.keyboard.press('Space')
  expect(await options.count()).toBeLessThan(60)

  await sheet.getByRole('searchbox').fill('customer 777')
  await expect(options.first()).toContainText('Customer 777,')
  await options.first().tap()
  await sheet.getByRole('button', { name: 'Clear' }).tap()
  await expect(options.first()).toContainText('Customer 1,')
  await ok.tap()
  // C2 and C1 were chosen before the sheet opened, C20000 came by the space key and C777 by the
  // search. New choices go to the end, and neither searching nor clearing the search loses them.
  await expect(chosen).toContainText('C2 C1 C20000 C777')
  await expect(opener).toBeFocused()

  await expect(sheet).toBeHidden()
  await opener.tap()
  await sheet.getByRole('button', { name: 'Select all' }).tap()
  await sheet.getByRole('button', { name: 'Select none' }).tap()
  await ok.tap()
  await expect(sheet).toBeVisible()

  // It closes when it is drawn down far enough, or flicked.
  const handle = page.locator('.handle')
  // Drawn down by 70 and held, the sheet stays open. The same 70 without a rest and with a short
  // duration is a flick, which closes it and counts as cancelling.
  await press(page, handle, { moved: 70 })
  await expect(chosen).not.toContainText('cancelled')
  await press(page, handle, { moved: 70, rest: 0, duration: 0.05 })
  await expect(chosen).toContainText('cancelled')
})

test('filters that drop down over a list', async ({ page, gallery }) => {
  const section = await open(page, gallery, 'filter-bar')
  const range = section.locator('.tab').first()
  const boxes = section.locator('.tab').nth(1)

  // Two quick clicks must leave the filter open; a plain toggle would open it and close it again.
  await tapTwice(range)
  await expect(range).toHaveAttribute('aria-expanded', 'true')
  await boxes.tap()
  await expect(range).toHaveAttribute('aria-expanded', 'false')
  await section.getByRole('button', { name: 'Box 7' }).tap()
  await expect(boxes).toHaveText('Box 7')
  await expect(boxes).toHaveAttribute('aria-expanded', 'false')

  await range.tap()
  await section.getByRole('button', { name: 'Customise' }).tap()
  await section.getByRole('button', { name: 'Yesterday' }).tap()
  await expect(section.getByText('Set as default')).toHaveCount(0)
  // On the web, Capacitor's Preferences plugin keeps its values in localStorage, with the group
  // name in front of the key.
  const stored = await page.evaluate(() => localStorage.getItem('CapacitorStorage.gallery.range'))
  expect(JSON.parse(stored ?? '')).toMatchObject({ name: 'Yesterday', isDefault: true })

  await expect(range).toHaveText('Yesterday')
  await range.tap()
  await page.goBack()
  await expect(range).toHaveAttribute('aria-expanded', 'false')
  await range.tap()
  await page.touchscreen.tap(180, 700)
  await expect(range).toHaveAttribute('aria-expanded', 'false')
  await expect(section).toBeVisible()
})

test('searches by text and by field', async ({ page, gallery }) => {
  const section = await open(page, gallery, 'search-boxes')
  const searches = section.getByRole('listitem')
  const [byField, byOneField] = [0, 1].map((index) => section.getByRole('combobox').nth(index))
  // An array compares the number of entries and their order too. New searches are put in front, so
  // first() is the latest one.
  await expect(searches).toHaveText(['chips phone:138'])

  await byField?.fill('Lee')
  await page.getByRole('option', { name: 'Name' }).tap()
  await expect(searches.first()).toHaveText('chips phone:138 name:Lee')
  await section.getByRole('button', { name: 'Delete 138' }).press('Enter')
  await expect(searches).toHaveText([
    'chips name:Lee',
    'chips phone:138 name:Lee',
    'chips phone:138',
  ])
  await section.getByRole('button', { name: 'Advanced' }).first().tap()
  await page.getByRole('menuitem', { name: 'Prices' }).tap()
  await expect(searches.first()).toHaveText('advanced prices')

  await byOneField?.fill('139')
  await byOneField?.press('ArrowDown')
  await byOneField?.press('ArrowDown')
  await byOneField?.press('Enter')
  await expect(searches.first()).toHaveText('chips phone:139')
  await expect(section.locator(':focus')).toHaveCount(0)

  // Who scans has said what he looks for.
  await section.getByRole('button', { name: 'Scan' }).first().tap()
  await expect(searches.first()).toHaveText('chips *:139')
  await expect(page.getByRole('option')).toHaveCount(0)

  // After a scan without a code the text typed before is searched for.
  const scan = section.getByRole('button', { name: 'Scan' }).last()
  await scan.tap()
  await expect(searches.first()).toHaveText('text 6901234567892')
  await scan.tap()
  // Both entries have the same text, so only the count of 2 shows that the second scan searched
  // again.
  await expect(searches.filter({ hasText: 'text 6901234567892' })).toHaveCount(2)

  const typed = section.getByPlaceholder('Search', { exact: true }).last()
  await typed.fill('')
  await typed.pressSequentially('abc', { delay: 50 })
  await expect(searches.first()).toHaveText('typed abc')
  // hasText matches parts, so 'typed ab' also finds 'typed abc'. Exactly one hit means that no
  // search ran for 'ab' between the keys.
  await expect(searches.filter({ hasText: 'typed ab' })).toHaveCount(1)
})

test('a form of the app itself', async ({ page, gallery }) => {
  const section = await open(page, gallery, 'form-items')
  const told = section.locator('output')
  const problem = section.locator('.field-row p')

  await expect(problem).toHaveCount(0)
  await section.getByRole('textbox', { name: 'Number of changes' }).fill('3.5')
  await section.getByRole('button', { name: 'Save' }).tap()
  await expect(told).toHaveText('false')
  await expect(problem).toHaveText(['Please enter a whole number', 'This field is required'])
  await section.getByRole('textbox', { name: 'Number of changes' }).fill('4')
  await section.getByRole('textbox', { name: 'Reason' }).fill('Wrong price')
  await expect(problem).toHaveCount(0)
  await section.getByRole('button', { name: 'Save' }).tap()
  await expect(told).toHaveText('true')

  await section.getByRole('button', { name: /^Date/ }).press('Enter')
  const wheels = dialogs(page).getByRole('spinbutton')
  await expect(wheels).toHaveCount(3)
  const [, month, day] = await wheels.all()
  // Only the number of presses counts; the values are not used. They bring the day to 31, the last
  // of May.
  for (const _ of [10, 20, 30]) await day?.press('PageDown')
  // June lies between, and has one day less.
  for (const _ of ['June', 'July']) await month?.press('ArrowDown')
  await page.getByRole('button', { name: 'OK' }).tap()
  // On the way from May to July the month passes June with its 30 days. A wheel that kept the
  // shortened day would answer 2024-07-30.
  await expect(told).toHaveText('2024-07-31')

  await section.getByText('Locked').tap({ force: true })
  await expect(section.getByRole('checkbox', { name: 'Use as default' })).not.toBeChecked()
  await section.getByText('Use as default').tap()
  await expect(section.getByRole('checkbox', { name: 'Use as default' })).toBeChecked()

  await section.getByText('Short').tap()
  await expect(told).toHaveText('2024-07-31')
  await section.getByRole('button', { name: 'Show more' }).first().tap()
  await expect(told).toHaveText('long')
})
