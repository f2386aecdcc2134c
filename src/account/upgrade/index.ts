import { getRequest } from '@/core/requests'
import { debugLog } from '@/core/log'
import { isJsonMap, textOf } from '@/core/json'
import { resolveServerUrl } from '@/core/servers'
import { translateKey } from '@/core/translations'
import { getPackageInfo } from '@/platform/app-info'
import { updateWay } from '@/platform/app-updates'
import { showDialogPanel } from '@/ui/dialogs'
import { dismissLoading, showErrorToast, showInfoToast, showLoading } from '@/ui/overlay'
import { appCode, isNewerVersion, isUpgradeVersionDeclined } from './versions'

export interface UpgradeInfo {
  version: string
  description: string
  /** Absolute address of the package. */
  url: string
  fileName: string
}

/** Whoever has just started the app first gets to see it. */
const automaticDelay = 3000

/** Offers a newer version of the app. The automatic check speaks only when it has one. */
export async function checkForUpgrade({ automatic = false } = {}) {
  if (updateWay === 'none') return
  if (automatic) await new Promise((resolve) => setTimeout(resolve, automaticDelay))
  else showLoading({ closeOnTap: false })
  try {
    const upgrade = await fetchUpgradeInfo()
    if (!automatic) dismissLoading()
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

/** The version that the server offers, if it offers one that can be downloaded. */
export async function fetchUpgradeInfo(): Promise<UpgradeInfo | undefined> {
  const app = appCode(await getPackageInfo())
  const response = await getRequest('upgrade/check-version', {
    basePath: '/',
    queryParameters: { app },
  })
  const answer = response.status === 200 ? response.json() : undefined
  const { version, description, url } = isJsonMap(answer) ? answer : {}
  if (!textOf(version) || !textOf(url)) return undefined
  return {
    version: textOf(version),
    description: textOf(description),
    url: resolveServerUrl(textOf(url)),
    fileName: `zarn_${app}.apk`,
  }
}
