import { checkForUpgradeOnce } from '@/account/upgrade'
import { startQuickActions } from '../quick-actions/quick-actions'
import { startSharedContent } from '../shared-content/shared-content'

let started = false

/** What begins only when somebody can use it. */
export function afterSignIn() {
  void checkForUpgradeOnce()
  if (started) return
  started = true
  startQuickActions()
  startSharedContent()
}
