import type { Page } from '@playwright/test'

interface Point {
  x: number
  y: number
}

/**
 * Puts a finger on the screen, draws it along a line and lifts it after a while. `duration`: the seconds that the page takes
 * it for, however busy the machine is; Chromium may take a tap right after it for a part of it then.
 */
export async function touch(
  page: Page,
  from: Point,
  to: Point,
  { rest = 0, duration }: { rest?: number; duration?: number } = {},
) {
  const session = await page.context().newCDPSession(page)
  const start = Date.now() / 1000 - (duration ?? 0)
  const send = (part: number, type: 'touchStart' | 'touchMove' | 'touchEnd') => {
    const point = { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part }
    return session.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [point],
      ...(duration && { timestamp: start + duration * part }),
    })
  }
  await send(0, 'touchStart')
  for (const part of [0.25, 0.5, 0.75, 1]) await send(part, 'touchMove')
  await page.waitForTimeout(rest)
  await send(1, 'touchEnd')
}
