/*
 * Tries the gallery's lists, tables, conversation and nested rows with touch, mouse and keyboard.
 * open sets how many rows the sample data has before it opens a list, and returns the scroller in
 * which the tests look for rows. Only part of a long list is in the document, so loaded rows are
 * counted by aria-setsize and places are measured in the browser. The switches "Fail" and "Wait"
 * hold answers back or let them fail, which makes passing states visible.
 */
import type { Page } from '@playwright/test'
import { dialogs } from './dialogs.ts'
import { expect, test } from './gallery.ts'
import { touch } from './touch.ts'

// Long lists and tables as fingers and keys use them.

test.use({ viewport: { width: 375, height: 740 }, hasTouch: true, isMobile: true })

async function open(page: Page, gallery: string, name: string, { rows = 5000 } = {}) {
  await page.goto(`${gallery}#lists`)
  await page.getByLabel('Rows on the server').fill(String(rows))
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name, exact: true }).click()
  return page.locator('.scroller')
}

test('one row shows its buttons; rows are chosen together', async ({ page, gallery }) => {
  const scroller = await open(page, gallery, 'List')
  // The number and the customer run together in the row's text, so "SC-1Customer" can't match
  // SC-10.
  const row = (number: number) =>
    scroller.getByRole('listitem').filter({ hasText: new RegExp(`^SC-${number}Customer`) })
  const button = (number: number, name: string) => row(number).getByRole('button', { name })
  const swipe = async (number: number) => {
    const { y = 0 } = (await row(number).boundingBox()) ?? {}
    // 100 to the left and only 10 down, which counts as a swipe and not as scrolling.
    await touch(page, { x: 300, y: y + 30 }, { x: 200, y: y + 40 })
  }

  await expect(row(1)).toBeVisible()
  await swipe(1)
  await expect(button(1, 'Copy')).toBeInViewport({ ratio: 1 })
  await swipe(3)
  await expect(button(3, 'Copy')).toBeInViewport({ ratio: 1 })
  // Opening one row closes the other.
  await expect(button(1, 'Copy')).not.toBeInViewport()

  // A tap on the open row only closes it, and who scrolls doesn't swipe. A busy Chromium takes a tap right after a swipe
  // for a part of it.
  await row(3).click({ position: { x: 20, y: 20 } })
  await expect(button(3, 'Copy')).not.toBeInViewport()
  await expect(scroller.locator('.highlighted')).toHaveCount(0)
  await row(3).click({ position: { x: 20, y: 20 } })
  await expect(page.getByText('Opened 3')).toBeVisible()
  await expect(scroller.locator('.highlighted')).toContainText('SC-3')
  // 150 up and 30 to the left: mostly upright, so the list scrolls and no buttons come out.
  await touch(page, { x: 300, y: 500 }, { x: 270, y: 350 }, { rest: 200 })
  await expect.poll(() => scroller.evaluate((list) => list.scrollTop)).toBeGreaterThan(100)
  await expect(button(4, 'Copy')).not.toBeInViewport()
  await scroller.evaluate((list) => list.scrollTo(0, 0))

  await swipe(2)
  // The second of two quick taps is no answer.
  await button(2, 'Delete').click({ clickCount: 2 })
  await expect(button(2, 'Delete this?')).toBeInViewport({ ratio: 1 })
  // After this pause the tap counts as an answer and no longer as part of the double one.
  await page.waitForTimeout(400)
  await button(2, 'Delete this?').tap()
  await expect(row(2)).toHaveCount(0)
  await expect(row(3)).toBeInViewport()

  // With the keyboard the buttons come out as it reaches them.
  const content = row(3).locator('.content')
  await content.focus()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await expect(button(3, 'Copy')).toBeFocused()
  await expect(button(3, 'Copy')).toBeInViewport({ ratio: 1 })
  await page.keyboard.press('Enter')
  await expect(page.getByText('Copied 3')).toBeVisible()
  // The focus goes back to the row, as the button that had it is hidden again.
  await expect(content).toBeFocused()
  await expect(button(3, 'Copy')).not.toBeInViewport()

  const { y = 0 } = (await row(4).boundingBox()) ?? {}
  // The finger stays where it is. This starts the choosing but doesn't tick the row it rests on,
  // so row 4 still needs its own tap.
  await touch(page, { x: 200, y: y + 20 }, { x: 200, y: y + 20 }, { rest: 700 })
  const choice = (name: string) => page.getByRole('checkbox', { name })
  await expect(choice('SC-4 Customer 4')).not.toBeChecked()
  await row(4).tap()
  await choice('SC-1 Customer 1').tap()
  await page.getByRole('button', { name: 'Delete chosen' }).tap()
  await dialogs(page).getByRole('button', { name: 'Yes' }).tap()
  await expect(row(4)).toHaveCount(0)
  await expect(row(3)).toBeInViewport()
  // 5000 less row 2, deleted above, and rows 1 and 4.
  await expect(page.getByText('4997 contracts')).toBeVisible()
  await page.getByRole('button', { name: 'Select all' }).tap()
  await expect(choice('SC-5 Customer 5')).toBeChecked()
  // Ends the choosing and stays on the list.
  await page.goBack()
  await expect(choice('SC-5 Customer 5')).toHaveCount(0)
  await expect(row(5)).toBeInViewport()
})

test('a row that goes leaves no gap below the last one', async ({ page, gallery }) => {
  // One more than are drawn.
  const scroller = await open(page, gallery, 'List', { rows: 19 })
  const second = scroller.getByRole('listitem').nth(1)
  await second.click({ button: 'right' })
  await second.tap()
  await page.getByRole('button', { name: 'Delete chosen' }).tap()
  await dialogs(page).getByRole('button', { name: 'Yes' }).tap()
  await expect(page.getByText('18 contracts')).toBeVisible()
  // Padding still kept for a row that wasn't drawn would show as a gap.
  await expect(scroller.getByRole('list')).toHaveCSS('padding-bottom', '0px')
})

test('pages come in time, and a failed one on demand', async ({ page, gallery }) => {
  const scroller = await open(page, gallery, 'List', { rows: 120 })
  const fails = page.getByLabel('Fail')
  const waits = page.getByLabel('Wait')
  // The function runs in the browser and can't see variables from here, so the position is handed
  // over as an argument.
  const scrollTo = (top: number) => scroller.evaluate((list, y) => list.scrollTo(0, y), top)
  const rows = scroller.getByRole('listitem')
  // Tells how many rows are loaded, 50, then 100, then 120, however few of them are drawn.
  const setSize = () => rows.first().getAttribute('aria-setsize')

  await expect.poll(setSize).toBe('50')
  await fails.check()
  // Far beyond the end; the browser stops at the last row, where the next page is asked for.
  await scrollTo(1e6)
  await expect(scroller.getByRole('alert')).toContainText('The server cannot be reached')
  await expect(rows.filter({ hasText: 'SC-50' })).toBeInViewport()
  await fails.uncheck()
  await scroller.getByRole('button', { name: 'Tap to try again' }).tap()
  await expect.poll(setSize).toBe('100')
  // The new page must not move the rows that are being looked at.
  await expect(rows.filter({ hasText: 'SC-50' })).toBeInViewport()
  await scrollTo(1e6)
  await expect.poll(setSize).toBe('120')
  await scrollTo(1e6)
  await expect(scroller.getByText('No more data')).toBeInViewport()
  await expect(rows.filter({ hasText: 'SC-120' })).toBeInViewport()
  expect(await rows.count()).toBeLessThan(50)

  // Rows above that were never drawn differ in height from what was assumed; nothing jumps.
  const highestJump = await scroller.evaluate(async (list) => {
    const places = () =>
      new Map(
        [...list.querySelectorAll('[role=listitem]')].map((row) => [
          row.textContent,
          row.getBoundingClientRect().top,
        ]),
      )
    let highest = 0
    while (list.scrollTop > 100) {
      const before = places()
      list.scrollTop -= 100
      // The rows are measured in the first frame.
      for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame)
      for (const [row, top] of places()) {
        // A row at 250 should stand at 350 after scrolling up by 100: it moved 100, so the jump is
        // 0. A row that wasn't drawn before is taken to have moved by exactly 100.
        const moved = top - (before.get(row) ?? top - 100)
        // Only rows whose top is in view count; what shifts outside can't be seen.
        if (top > 0 && top < list.clientHeight) highest = Math.max(highest, Math.abs(moved - 100))
      }
    }
    return highest
  })
  expect(highestJump).toBeLessThan(1)

  await scrollTo(3000)
  await page.getByRole('button', { name: 'Back to top' }).tap()
  await expect(rows.filter({ hasText: 'SC-1C' })).toBeInViewport()
  await expect(page.getByRole('button', { name: 'Back to top' })).toHaveCount(0)

  // The server now has 121 contracts, but the list shows SC-121 only after a refresh.
  await page.getByRole('button', { name: 'New contract' }).tap()
  // A pull of 50 is too short to refresh; the one of 100 below is enough.
  await touch(page, { x: 200, y: 150 }, { x: 200, y: 200 })
  await expect(page.getByText('Refreshing...')).toHaveCount(0)
  // Holds the answer back, so that "Refreshing..." stays long enough to be seen.
  await waits.check()
  await touch(page, { x: 200, y: 150 }, { x: 200, y: 250 })
  await expect(page.getByText('Refreshing...')).toBeVisible()
  await waits.uncheck()
  await expect(page.getByText('Refreshed')).toBeVisible()
  await expect(page.getByText('Refreshed')).toHaveCount(0)
  // A mouse can't pull.
  await page.mouse.move(200, 300)
  await page.mouse.wheel(0, -100)
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect(page.getByText('Refreshed')).toBeVisible()
  // A refresh starts again with the first page.
  await expect.poll(setSize).toBe('50')
  await expect(rows.first()).toContainText('SC-121')

  await fails.check()
  await waits.check()
  await page.getByRole('button', { name: 'Refresh' }).press('Enter')
  await expect(page.getByText('Refreshing...')).toBeVisible()
  // The query goes on and only now meets the failure. The old rows stay, and a notice tells of it.
  await waits.uncheck()
  await expect(page.locator('.notice')).toContainText('The server cannot be reached')
  await expect(page.getByText('Refreshed')).toHaveCount(0)
  await expect(rows.first()).toBeInViewport()

  // Another question has no use for the old rows.
  await page.getByRole('button', { name: 'All customers' }).tap()
  await page.getByRole('button', { name: 'Customer 2' }).tap()
  await expect(scroller.getByRole('alert')).toContainText('The server cannot be reached')
  await expect(rows).toHaveCount(0)
})

test('a search tells when it finds nothing', async ({ page, gallery }) => {
  const scroller = await open(page, gallery, 'Search page', { rows: 3 })
  await expect(scroller.getByRole('listitem')).toHaveCount(3)
  await page.locator('header').getByRole('searchbox').fill('Nobody')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Nothing found')).toBeVisible()
})

test('a conversation opens at its end and grows upwards', async ({ page, gallery }) => {
  const scroller = await open(page, gallery, 'Conversation')
  // The space or end after the text keeps "Message 100" from matching "Message 10000".
  const message = (text: string) =>
    scroller.getByRole('listitem').filter({ hasText: new RegExp(`^${text}( |$)`) })
  await expect(message('Message 10000')).toBeInViewport()

  // Older messages come on top of those that are read, and new ones below them; nothing jumps.
  const top = (text: string) =>
    message(text).evaluate((element) => Math.round(element.getBoundingClientRect().top))
  // Goes to the oldest loaded message, which brings the page before it.
  await scroller.evaluate((list) => list.scrollBy(0, -1e6))
  await expect
    .poll(() => scroller.getByRole('listitem').first().getAttribute('aria-setsize'))
    .toBe('100')
  const seen = await scroller.evaluate((list) => {
    const rows = [...list.querySelectorAll('[role=listitem]')]
    // Takes a row well inside the view, to have one that stays visible while others are added
    // around it.
    const row = rows.find((element) => element.getBoundingClientRect().top > 300)
    return /Message \d+/.exec(row?.textContent ?? '')?.[0] ?? ''
  })
  const before = await top(seen)
  await page.getByRole('button', { name: 'Push' }).tap()
  await scroller.evaluate((list) => list.scrollBy(0, -40))
  // Scrolling up by 40 moves the row down by 40, from 310 to 350 for instance; the pushed message
  // must add nothing to that.
  await expect.poll(() => top(seen)).toBe(before + 40)
  await page.waitForTimeout(400)
  // poll() stops at the first match, so a later jump shows only in this second look.
  expect(await top(seen)).toBe(before + 40)

  // Whoever is at the end sees what comes.
  await scroller.evaluate((list) => list.scrollTo(0, 0))
  await expect(message('Pushed')).toBeInViewport()
  await page.getByRole('searchbox', { name: 'Message' }).fill('Sent')
  await page.keyboard.press('Enter')
  await expect(message('Sent')).toBeInViewport()
})

test('a row opens its own rows beside it, and back closes them', async ({ page, gallery }) => {
  await page.goto(`${gallery}#lists`)
  // Exact, because "Bill, part 2" is also the beginning of the names of its own rows.
  const row = (name: string) => page.getByRole('button', { name, exact: true })
  await row('Bill, part 2').tap()
  await row('Bill, part 2, part 1').tap()
  await expect(row('Bill, part 2, part 1, part 1')).toBeInViewport({ ratio: 1 })
  // Closes only the innermost rows. After the next one is opened, the Back button and the
  // browser's back each close one level, down to the first.
  await page.goBack()
  await row('Bill, part 2, part 2').tap()
  await page.getByRole('button', { name: 'Back' }).last().tap()
  await page.goBack()
  await expect(row('Bill, part 1')).toBeInViewport({ ratio: 1 })
  await expect(row('Bill, part 2, part 1')).toHaveCount(0)
})

test.describe('on a tablet', () => {
  test.use({ viewport: { width: 800, height: 1024 } })

  test('rows are a table whose head and first column stay', async ({ page, gallery }) => {
    const scroller = await open(page, gallery, 'List')
    const place = async (role: 'cell' | 'columnheader', name: string) => {
      const box = await page.getByRole(role, { name, exact: true }).boundingBox()
      // A cell that isn't there gives NaN, which can't pass for the 0 expected below.
      return { x: Math.round(box?.x ?? NaN), y: Math.round(box?.y ?? NaN) }
    }
    await expect(page.getByRole('cell', { name: 'SC-1', exact: true })).toBeVisible()
    const head = await place('columnheader', 'Amount')
    await scroller.evaluate((table) => table.scrollTo(120, 1000))
    // The head goes along sideways by 120 but keeps its height while the rows move up by 1000.
    await expect.poll(() => place('columnheader', 'Amount')).toEqual({ x: head.x - 120, y: head.y })
    const seen = page.getByRole('cell', { name: 'SC-25', exact: true })
    await expect(seen).toBeInViewport()
    expect((await place('cell', 'SC-25')).x).toBe(0)
    expect((await place('columnheader', 'Number')).x).toBe(0)

    await seen.tap()
    await expect(page.getByText('Opened 25')).toBeVisible()
    await expect(page.getByRole('row', { name: 'SC-25 ' })).toHaveClass(/opened/)

    const { x, y } = await place('cell', 'SC-26')
    // Starts the choosing at SC-26 without ticking it; the tap then chooses SC-25, the row to be
    // deleted.
    await touch(page, { x: x + 20, y: y + 20 }, { x: x + 20, y: y + 20 }, { rest: 700 })
    await seen.tap()
    await page.getByRole('button', { name: 'Delete chosen' }).tap()
    await dialogs(page).getByRole('button', { name: 'Yes' }).tap()
    await expect(seen).toHaveCount(0)
  })
})

test.describe('on a wide screen', () => {
  // Takes back the touch settings made for the whole file, so this is a desktop browser.
  test.use({ viewport: { width: 1400, height: 960 }, isMobile: false, hasTouch: false })

  test('the columns share what is left', async ({ page, gallery }) => {
    await open(page, gallery, 'List')
    await expect(page.getByRole('columnheader')).toHaveCount(6)
    const boxes = await page.getByRole('columnheader').all()
    const widths = await Promise.all(
      boxes.map(async (box) => (await box.boundingBox())?.width ?? 0),
    )
    // The six columns together fill 1360 of the 1400 pixels, to within half a pixel.
    expect(widths.reduce((sum, width) => sum + width)).toBeCloseTo(1360, 0)
    // The space is shared in proportion: the second column stays 200 / 110, about 1.82 times, as
    // wide as the first.
    expect((widths[1] ?? 0) / (widths[0] ?? 1)).toBeCloseTo(200 / 110)
  })

  test('rows are chosen with the keyboard', async ({ page, gallery }) => {
    await open(page, gallery, 'List')
    const row = page.getByRole('row').nth(2)
    await row.focus()
    // The key for the context menu starts the choosing as a long press does, and Enter then ticks
    // the focused row.
    await page.keyboard.press('ContextMenu')
    await expect(page.getByRole('button', { name: 'Delete chosen' })).toBeVisible()
    await page.keyboard.press('Enter')
    await expect(row.getByRole('checkbox')).toBeChecked()
  })
})
