import type { Page } from '@playwright/test'

interface Point {
  x: number
  y: number
}

/** Puts a finger on the screen, draws it along a line and lifts it after a while. */
export async function touch(page: Page, from: Point, to: Point, { rest = 0 } = {}) {
  const session = await page.context().newCDPSession(page)
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Point[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
  await send('touchStart', from)
  for (const part of [0.25, 0.5, 0.75, 1]) {
    await send('touchMove', {
      x: from.x + (to.x - from.x) * part,
      y: from.y + (to.y - from.y) * part,
    })
  }
  await page.waitForTimeout(rest)
  await send('touchEnd')
}
