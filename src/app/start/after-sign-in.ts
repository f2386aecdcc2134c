/*
 * Asks for the upgrade check at each sign-in, but starts the lasting listeners a single time, as a
 * second start would register them again and, for example, run two daily renewals side by side.
 */
import { checkForUpgradeOnce } from '@/account/upgrade'
import { followServerNames } from '@/bills/registry/server-names'
import { startDailyRenewal } from '../lifecycle/daily-renewal'
import { startReadyModules } from '../ready-modules/ready-modules'
import { startSharedContent } from '../shared-content/shared-content'

let started = false

/** What begins only when somebody can use it. */
export function afterSignIn() {
  void checkForUpgradeOnce()
  if (started) return
  started = true
  followServerNames()
  startReadyModules()
  startDailyRenewal()
  startSharedContent()
}
