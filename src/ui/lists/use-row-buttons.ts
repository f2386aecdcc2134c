import { computed, ref, watch, type Ref } from 'vue'
import type { SwipeAction } from './swipe-row'

const leastQuestionWidth = 160
/** A tap that follows sooner is the second one of a double tap. */
const askTime = 300

/** The buttons behind a row: the room they take, and the question of one that asks before it acts. */
export function useRowButtons(buttons: Readonly<Ref<HTMLElement | null>>, isOpen: Ref<boolean>) {
  /** Without a question; large texts need more room. */
  const usualWidth = ref(0)
  /** The title of the action that is asked about: a renewed row brings new actions. */
  const confirming = ref<string>()
  let askedAt = 0

  const buttonsWidth = computed(() =>
    confirming.value ? Math.max(usualWidth.value, leastQuestionWidth) : usualWidth.value,
  )

  function measureButtons() {
    if (!confirming.value) usualWidth.value = buttons.value?.offsetWidth ?? 0
  }

  /** Whether a tap on its button runs the action. */
  function isConfirmed({ title, confirmText }: SwipeAction, { timeStamp }: MouseEvent) {
    if (confirmText && confirming.value !== title) {
      confirming.value = title
      askedAt = timeStamp
      return false
    }
    return !confirming.value || timeStamp - askedAt >= askTime
  }

  watch(isOpen, (isNow) => {
    if (isNow) measureButtons()
    else confirming.value = undefined
  })

  return { buttonsWidth, confirming, measureButtons, isConfirmed }
}
