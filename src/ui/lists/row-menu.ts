import { showConfirmDialog } from '@/ui/dialogs'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'

/** The buttons behind a row as a menu, for tables. */
export function toRowMenu(actions: readonly SwipeAction[] = []): ActionMenuEntry[] {
  return actions.toReversed().map(({ title, dangerous = false, confirmText, action }) => ({
    title,
    dangerous,
    async action() {
      if (!confirmText || (await showConfirmDialog(confirmText)) === 'yes') await action?.()
    },
  }))
}
