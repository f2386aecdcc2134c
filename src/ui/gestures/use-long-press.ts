import { onUnmounted } from 'vue'

const holdTime = 500
/** A finger that moves farther scrolls. */
const holdDistance = 10

/**
 * Listeners for a long press; a right click and the keyboard's menu key count as one. When `hold` answers false, it was a
 * slow tap.
 */
export function useLongPress(hold: () => unknown) {
  let holding: ReturnType<typeof setTimeout> | undefined
  let start = { clientX: 0, clientY: 0 }
  let held = false

  function press() {
    stop()
    // Some phones tell about a long press too.
    if (!held) held = hold() !== false
  }

  function stop() {
    clearTimeout(holding)
  }
  onUnmounted(stop)

  return {
    pointerdown(event: PointerEvent) {
      stop()
      held = false
      start = event
      if (event.isPrimary && !event.button) holding = setTimeout(press, holdTime)
    },
    pointermove({ clientX, clientY }: PointerEvent) {
      if (Math.hypot(clientX - start.clientX, clientY - start.clientY) > holdDistance) stop()
    },
    pointerup: stop,
    pointercancel: stop,
    pointerleave: stop,
    /** Lifting the finger is no tap, neither here nor on what now lies under it. */
    touchend(event: TouchEvent) {
      if (held) event.preventDefault()
    },
    /** Nor is letting go of the mouse. */
    clickCapture(event: Event) {
      if (!held) return
      event.stopPropagation()
      event.preventDefault()
    },
    contextmenu(event: Event) {
      event.preventDefault()
      press()
    },
    keydown() {
      held = false
    },
  }
}
