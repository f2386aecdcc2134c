import { watch } from 'vue'
import { backStack } from '@/ui/page-stack/back-stack'

/** While something is open, the back key closes it and leaves the page where it is. */
export function useBackToClose(isOpen: () => boolean, close: () => void) {
  watch(
    isOpen,
    (open, _before, onCleanup) => {
      if (open) onCleanup(backStack.open({ leave: close }))
    },
    { immediate: true },
  )
}
