import { ref } from 'vue'
import { swipeOf, useDrag, type DragDirection } from '@/ui/gestures/use-drag'

interface SwipeOptions {
  /** Whether a swipe means something here. The browser scrolls by the others. */
  takes(direction: DragDirection): boolean
  /** How far a page is drawn to turn it. */
  way(): number
  onSwipe(direction: DragDirection): void
  /** After every drag, with a swipe or without. */
  onRelease(): void
}

const leastDistance = 25

/** Sideways what is `dragged` follows the finger, as far to the right as that tells; whoever uses it sets it back. */
export function useSwipes({ takes, way, onSwipe, onRelease }: SwipeOptions) {
  const dragged = ref(0)
  /** Up and down a swipe counts from where the finger has turned. */
  let turned = 0
  let upDown: DragDirection | undefined

  const { byTouch } = useDrag({
    takes,
    onMove({ axis, distance }, event) {
      event.preventDefault()
      if (axis === 'x') {
        dragged.value = distance
      } else if (Math.abs(distance - turned) > leastDistance) {
        upDown = distance < turned ? 'up' : 'down'
        turned = distance
      }
    },
    onRelease(drag) {
      const direction = drag.axis === 'x' ? swipeOf(drag, way()) : upDown
      turned = 0
      upDown = undefined
      if (direction && !drag.cancelled) onSwipe(direction)
      onRelease()
    },
  })

  return { dragged, listeners: byTouch }
}
