import { ref } from 'vue'

type SwipeDirection = 'left' | 'right' | 'up' | 'down'

interface SwipeOptions {
  /** Whether a swipe means something here. The browser scrolls by the others. */
  takes(direction: SwipeDirection): boolean
  onSwipe(direction: SwipeDirection): void
  /** After every touch, with a swipe or without. */
  onRelease(): void
}

/** A finger that moves less is still. */
const slop = 8
const leastDistance = 25
/** In px per ms: faster, and a short way is enough to turn a page. */
const flickSpeed = 0.3

/** Follows one finger. `dragged` tells how far it has moved to the right; whoever uses it sets it back. */
export function useSwipes({ takes, onSwipe, onRelease }: SwipeOptions) {
  const dragged = ref(0)
  let touch: { x: number; y: number; time: number; axis?: 'x' | 'y' | 'scroll' } | undefined
  let upDown: SwipeDirection | undefined

  function touchstart({ touches, timeStamp }: TouchEvent) {
    const [finger, second] = touches
    upDown = undefined
    touch =
      finger && !second ? { x: finger.clientX, y: finger.clientY, time: timeStamp } : undefined
  }

  function touchmove(event: TouchEvent) {
    const [finger] = event.touches
    if (!touch || !finger) return
    const right = finger.clientX - touch.x
    const down = finger.clientY - touch.y
    if (!touch.axis) {
      if (Math.hypot(right, down) < slop) return
      const sideways = Math.abs(right) > Math.abs(down)
      const direction = sideways ? (right < 0 ? 'left' : 'right') : down < 0 ? 'up' : 'down'
      touch.axis = !takes(direction) ? 'scroll' : sideways ? 'x' : 'y'
    }
    if (touch.axis === 'scroll') return
    event.preventDefault()
    if (touch.axis === 'x') {
      dragged.value = right
    } else if (Math.abs(down) > leastDistance) {
      // Going back in the same touch takes the swipe back.
      upDown = down < 0 ? 'up' : 'down'
      touch.y = finger.clientY
    }
  }

  function touchend({ timeStamp, currentTarget }: TouchEvent) {
    const distance = Math.abs(dragged.value)
    const width = currentTarget instanceof Element ? currentTarget.clientWidth : 0
    const speed = touch ? distance / (timeStamp - touch.time) : 0
    if (upDown) onSwipe(upDown)
    else if (distance > (speed > flickSpeed ? leastDistance : width / 4)) {
      onSwipe(dragged.value < 0 ? 'left' : 'right')
    }
    onRelease()
  }

  return { dragged, listeners: { touchstart, touchmove, touchend, touchcancel: onRelease } }
}
