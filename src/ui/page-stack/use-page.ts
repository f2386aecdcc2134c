import { inject, onUnmounted, type InjectionKey } from 'vue'
import { pages, type LeaveGuard, type OpenPage } from './pages'

export const openPageKey: InjectionKey<OpenPage> = Symbol('open page')

/** What a page's component may do with the page it is; on the root screen closing does nothing. */
export function usePage() {
  const page = inject(openPageKey, undefined)
  return {
    canClose: page !== undefined,
    /** No other page covers it. */
    get isOnTop() {
      return pages.open.at(-1) === page
    },
    /** Closes the page at once and answers its opener. */
    close: (result?: unknown) => page && pages.close(page, result),
    /** Closes the page as the back key does: its guard may refuse. */
    leave: () => page && pages.leave(page),
    /** Before it closes or reloads the app a browser asks by itself, if there is something to lose. */
    beforeLeave(guard: LeaveGuard, isModified?: () => boolean) {
      if (!page) return
      const askToStay = (event: Event) => isModified?.() && event.preventDefault()
      page.guard = guard
      window.addEventListener('beforeunload', askToStay)
      onUnmounted(() => {
        page.guard = undefined
        window.removeEventListener('beforeunload', askToStay)
      })
    },
  }
}
