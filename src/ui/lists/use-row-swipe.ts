/*
 * Turns a sideways drag into the row's offset, from minus the buttons' width to 0. While the
 * finger holds the row, `dragged` decides where it lies, afterwards `isOpen` does; so a row stays
 * open only if the caller's `settle` sets `isOpen`.
 */
import { computed, ref, type Ref } from 'vue'
import { useDrag, type Drag } from '@/ui/gestures/use-drag'
import { opensOnRelease } from './swipe-row'

interface RowSwipeOptions {
  isOpen: Readonly<Ref<boolean>>
  buttonsWidth: Readonly<Ref<number>>
  /** Whether the finger may draw the row. */
  begin(): boolean
  settle(opens: boolean): void
}

/** Draws a row aside, as far as its buttons are wide. */
export function useRowSwipe({ isOpen, buttonsWidth, begin, settle }: RowSwipeOptions) {
  /** Where the finger holds the row. */
  const dragged = ref<number>()
  const offset = computed(() => dragged.value ?? (isOpen.value ? -buttonsWidth.value : 0))
  let startOffset = 0

  const { byPointer } = useDrag({
    takes(direction) {
      // `begin` isn't asked about a drag up or down.
      if (direction === 'up' || direction === 'down' || !begin()) return false
      startOffset = offset.value
      return true
    },
    onMove({ distance }) {
      dragged.value = Math.min(Math.max(startOffset + distance, -buttonsWidth.value), 0)
    },
    onRelease: settleSwipeRow,
  })

  function settleSwipeRow({ speed, cancelled }: Drag) {
    // Read before `dragged` is cleared, or it would give the resting place.
    const release = { offset: offset.value, speed, width: buttonsWidth.value }
    // A cancelled drag puts the row back as it was: open if it began left of 0.
    settle(cancelled ? startOffset < 0 : opensOnRelease(release))
    dragged.value = undefined
  }

  return { offset, isDragged: computed(() => dragged.value !== undefined), swipe: byPointer }
}
