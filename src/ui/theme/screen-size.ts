import { debugLog } from '@/core/log'
import { Model } from '@/core/model'

type DeviceKind = 'desktop' | 'tablet' | 'mobile' | 'watch'

interface ScreenMeasures {
  width: number
  height: number
  touch: boolean
}

/** Lengths in the layouts are written for a phone of this width. */
const designWidth = 375

/** The screen as the layouts see it; until it has been measured, a common phone. */
export class ScreenSize extends Model {
  deviceKind: DeviceKind = 'mobile'
  width = designWidth
  height = 812
  /** Fingers are the main way to point. */
  touch = true

  /** Runs once, at start: turning or resizing changes only the orientation. */
  detectDeviceKind({ width, height, touch }: ScreenMeasures) {
    this.width = width
    this.height = height
    this.touch = touch
    this.deviceKind = deviceKindOf(Math.min(width, height), touch)
  }

  /** Pages show what they have for phones, also on smaller screens. */
  get isPhone() {
    return this.deviceKind === 'mobile' || this.deviceKind === 'watch'
  }

  get orientation(): 'landscape' | 'portrait' {
    return this.width > this.height ? 'landscape' : 'portrait'
  }

  get isPhoneShapedScreen() {
    if (!this.isPhone) return false
    return Math.max(this.width, this.height) / Math.min(this.width, this.height) > 1.6
  }

  /** Scales all lengths on phones at once; a turned phone keeps the scale of its short side. */
  get viewportWidth() {
    if (!this.isPhoneShapedScreen) return undefined
    return Math.round((designWidth * this.width) / Math.min(this.width, this.height))
  }
}

function deviceKindOf(shortestSide: number, touch: boolean): DeviceKind {
  if (shortestSide >= 950) return touch ? 'tablet' : 'desktop'
  if (shortestSide >= 600) return 'tablet'
  return shortestSide >= 300 ? 'mobile' : 'watch'
}

/**
 * On touch devices the window shrinks under the keyboard, so there the screen itself is measured. With a mouse a window
 * may be narrow on purpose, but it is only low because of the browser's own bars.
 */
function measureScreen(): ScreenMeasures {
  const touch = window.matchMedia('(pointer: coarse)').matches
  if (!touch) return { width: window.innerWidth, height: screen.height, touch }
  const short = Math.min(screen.width, screen.height)
  const long = Math.max(screen.width, screen.height)
  return screen.orientation.type.startsWith('landscape')
    ? { width: long, height: short, touch }
    : { width: short, height: long, touch }
}

function applyViewport() {
  const width = screenSize.viewportWidth
  // iOS zooms into every text field that one taps unless the zoom is bounded.
  const bounded = CSS.supports('-webkit-touch-callout', 'none')
  const scale = Math.ceil((screenSize.width / (width ?? screenSize.width)) * 1000) / 1000
  const content = [
    width ? `width=${width}` : 'width=device-width, initial-scale=1',
    bounded && `maximum-scale=${scale}`,
    'viewport-fit=cover',
    'interactive-widget=resizes-content',
  ]
  document
    .querySelector('meta[name=viewport]')
    ?.setAttribute('content', content.filter(Boolean).join(', '))
}

export const screenSize = new ScreenSize()

export function followScreenSize() {
  screenSize.detectDeviceKind(measureScreen())
  debugLog('screenSize: ', `${screenSize.width} x ${screenSize.height}`)
  applyViewport()
  window.addEventListener('resize', () => {
    const { width, height } = measureScreen()
    if (width === screenSize.width && height === screenSize.height) return
    Object.assign(screenSize, { width, height })
    applyViewport()
  })
}
