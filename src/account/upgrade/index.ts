import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { getPackageInfo } from '@/platform/app-info'
import { updateWay } from '@/platform/app-updates'
import { showDialogPanel } from '@/ui/dialogs'
import { dismissLoading, showErrorToast, showInfoToast, showLoading } from '@/ui/overlay'
import { fetchUpgradeInfo } from './upgrade-info'
import { isNewerVersion, isUpgradeVersionDeclined } from './versions'

/** Whoever has just started the app first gets to see it. */
const automaticDelay = 3000

/** Offers a newer version of the app. The automatic check speaks only when it has one. */
export async function checkForUpgrade({ automatic = false } = {}) {
  if (updateWay === 'none') return
  if (automatic) await new Promise((resolve) => setTimeout(resolve, automaticDelay))
  else showLoading({ kind: 'custom' })
  try {
    const upgrade = await fetchUpgradeInfo()
    if (!automatic) dismissLoading({ kind: 'custom' })
    if (!upgrade) return
    const { version } = await getPackageInfo()
    if (!isNewerVersion(upgrade.version, version)) {
      if (!automatic) showInfoToast(translateKey('common.version_newest'))
      return
    }
    if (automatic && (await isUpgradeVersionDeclined(upgrade.version))) return
    const { default: dialog } = await import('./NewVersionDialog.vue')
    void showDialogPanel(dialog, { upgrade }, { closeOnOutsideTap: false })
  } catch (error) {
    debugLog('check for upgrade: ', error)
    if (!automatic) showErrorToast(translateKey('common.version_fetch_error'))
  }
}
