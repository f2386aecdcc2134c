import { inject, watch } from 'vue'
import { shownKey } from '@/ui/page/use-returns'
import { backStack } from '@/ui/page-stack/back-stack'

/**
 * While something is open, the back key closes it and leaves the page where it is. What is open in another tab of the
 * root screen waits there.
 */
export function useBackToClose(isOpen: () => boolean, close: () => void) {
  const isShown = inject(shownKey, () => true)
  watch(
    () => isOpen() && isShown(),
    (open, _before, onCleanup) => {
      if (open) onCleanup(backStack.open({ leave: close }))
    },
    { immediate: true },
  )
}
