import type { Page } from '@playwright/test'

interface Point {
  x: number
  y: number
}

/** Puts a finger on the screen, draws it along a line and lifts it after a while. A busy machine makes it no slower. */
export async function touch(page: Page, from: Point, to: Point, { rest = 0 } = {}) {
  const session = await page.context().newCDPSession(page)
  let timestamp = Date.now() / 1000 - 0.1
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Point[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: (timestamp += 0.01) })
  await send('touchStart', from)
  for (const part of [0.25, 0.5, 0.75, 1]) {
    await send('touchMove', {
      x: from.x + (to.x - from.x) * part,
      y: from.y + (to.y - from.y) * part,
    })
  }
  await page.waitForTimeout(rest)
  timestamp += rest / 1000
  await send('touchEnd')
}
