/*
 * Operates the calendar of the gallery with swipes and with keys, and reads the outcome from two
 * status texts that give the shown range and the selected day. The touch test follows one finger
 * through turning, selecting and shrinking the calendar until the list below scrolls. The key test
 * moves the focus over the end of a month and then visits the first month there is.
 */
import type { Page } from '@playwright/test'
import { expect, test } from './gallery.ts'
import { touch } from './touch.ts'

// A page that slides is no place to tap.
test.use({ contextOptions: { reducedMotion: 'reduce' } })

const shownDays = (page: Page) => page.getByRole('status', { name: 'Shown' })
const selectedDay = (page: Page) => page.getByRole('status', { name: 'Selected' })
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/** The pages before and after the one in sight are there too. */
const day = (page: Page, name: string) => page.locator('.shown').getByRole('button', { name })

test.describe('with a finger', () => {
  test.use({ viewport: { width: 375, height: 740 }, hasTouch: true, isMobile: true })

  test('swipes turn the pages, change their size and leave the rest to the scroll', async ({
    page,
    gallery,
  }) => {
    await page.goto(`${gallery}#calendar`)
    await expect(shownDays(page)).toHaveText('2024-02-25 to 2024-04-06')
    // Each swipe starts at 180, 240, and negative values go left or up: right -150 ends at x 30,
    // down -100 at y 140.
    const swipe = ({ right = 0, down = 0 }) =>
      touch(page, { x: 180, y: 240 }, { x: 180 + right, y: 240 + down })

    await swipe({ right: -150 })
    // Pages hold whole weeks from Sunday to Saturday, so their length differs: March took six
    // weeks, April takes five.
    await expect(shownDays(page)).toHaveText('2024-03-31 to 2024-05-04')
    await swipe({ right: 150 })
    await expect(shownDays(page)).toHaveText('2024-02-25 to 2024-04-06')

    // April 5 lies in the last week of the March page. Selecting it must not turn the page.
    await day(page, 'Friday, April 5, 2024').tap()
    await expect(selectedDay(page)).toHaveText('2024-04-05')
    await expect(shownDays(page)).toHaveText('2024-02-25 to 2024-04-06')
    await swipe({ down: -100 })
    await expect(shownDays(page)).toHaveText('2024-03-31 to 2024-04-07')
    await expect(button(page, 'Week')).toHaveAttribute('aria-pressed', 'true')
    const list = page.locator('[data-page="/section"] main')
    // The first swipe upwards belongs to the calendar, which shrinks to a week. The list may
    // scroll from the second one on.
    expect(await list.evaluate((element) => element.scrollTop)).toBe(0)
    await swipe({ down: -100 })
    await expect.poll(() => list.evaluate((element) => element.scrollTop)).toBeGreaterThan(50)
    await expect(shownDays(page)).toHaveText('2024-03-31 to 2024-04-07')
  })
})

test('keys go from day to day, and to the end of the calendar', async ({ page, gallery }) => {
  await page.goto(`${gallery}#calendar`)
  await day(page, 'Friday, March 15, 2024').focus()
  // Each press goes on by seven days: March 15 plus 28 days is April 12, which lies on the next
  // page.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown']) {
    await page.keyboard.press(key)
  }
  await expect(day(page, 'Friday, April 12, 2024')).toBeFocused()
  await expect(shownDays(page)).toHaveText('2024-03-31 to 2024-05-04')
  await page.keyboard.press('Enter')
  await expect(selectedDay(page)).toHaveText('2024-04-12')

  // The gallery's title leads to the first month.
  await page.locator('.title').click()
  // January 1, 1901 is a Tuesday, so its first week also shows December 31, which is out of range
  // and cannot be chosen.
  await expect(day(page, 'January 1, 1901')).toBeEnabled()
  await expect(day(page, 'December 31, 1900')).toBeDisabled()
  await expect(page.locator('.turn').first()).toBeDisabled()
  await button(page, 'Today').click()
  await expect(button(page, 'Today')).toHaveAttribute('aria-pressed', 'true')
})
