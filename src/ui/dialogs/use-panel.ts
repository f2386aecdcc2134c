import { inject, onUnmounted, type InjectionKey } from 'vue'
import { translateKey } from '@/core/translations'
import type { LeaveGuard } from '@/ui/page-stack/pages'
import { showConfirmDialog } from './index'
import type { Panel } from './panels'

export const openPanelKey: InjectionKey<Panel> = Symbol('open panel')

/** What the content of a dialog or a sheet may do with it. */
export function usePanel() {
  const panel = inject(openPanelKey, undefined)

  function beforeLeave(guard: LeaveGuard) {
    if (!panel) return
    panel.guard = guard
    onUnmounted(() => (panel.guard = undefined))
  }

  return {
    /** Closes it as the back key does: its guard may refuse. */
    leave: () => panel?.leave(),
    /** Runs before the back key, Escape or a tap outside closes it; false keeps it open. */
    beforeLeave,
    /** Asks before what the user has written is given up. */
    keepWritten(isWritten: () => boolean) {
      const question = translateKey('common.cancel_confirm')
      beforeLeave(async () => !isWritten() || (await showConfirmDialog(question)) === 'yes')
    },
  }
}
