/*
 * Feeds each size straight into a new ScreenSize, without the browser's own measures, and checks
 * the kind and the values derived from it.
 */
import { describe, expect, test } from 'vitest'
import { ScreenSize } from './screen-size'

describe('the screen decides kind, shape and scale', () => {
  // A viewport width needs sides in a ratio above 1.6: 800 / 500 is exactly that and gets none,
  // 805 / 500 does. Turned, 800 x 400 gives 375 * 800 / 400 = 750.
  test.each([
    { width: 375, height: 812, touch: true, kind: 'mobile', viewport: 375 },
    { width: 320, height: 568, touch: true, kind: 'mobile', viewport: 375 },
    { width: 800, height: 400, touch: true, kind: 'mobile', viewport: 750 },
    { width: 500, height: 800, touch: true, kind: 'mobile', viewport: undefined },
    { width: 500, height: 805, touch: true, kind: 'mobile', viewport: 375 },
    { width: 280, height: 600, touch: true, kind: 'watch', viewport: 375 },
    { width: 600, height: 1024, touch: true, kind: 'tablet', viewport: undefined },
    { width: 1400, height: 1000, touch: true, kind: 'tablet', viewport: undefined },
    { width: 1400, height: 1000, touch: false, kind: 'desktop', viewport: undefined },
  ])('$width x $height, touch $touch: $kind', ({ width, height, touch, kind, viewport }) => {
    const screen = new ScreenSize()
    screen.detectDeviceKind({ width, height, touch })
    expect(screen.deviceKind).toBe(kind)
    // A watch counts as a phone too, so only the short side decides.
    expect(screen.isPhone).toBe(Math.min(width, height) < 600)
    expect(screen.viewportWidth).toBe(viewport)
  })
})
