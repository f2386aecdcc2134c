import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { translateKey } from '@/core/translations'
import { getPackageInfo } from '@/platform/app-info'
import { updateWay } from '@/platform/app-updates'
import { showDialogPanel } from '@/ui/dialogs'
import { showErrorToast, showInfoToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { fetchUpgradeInfo, type UpgradeInfo } from './upgrade-info'
import { isNewerVersion, isUpgradeVersionDeclined } from './versions'

/** Whoever has just signed in first gets to see the app. */
const automaticDelay = 3000

let checked = false
let offering = false

/** Looks once in each run for a newer version, after somebody has signed in, and speaks only when there is one. */
export async function checkForUpgradeOnce() {
  if (checked || updateWay === 'none') return
  checked = true
  await pause(automaticDelay)
  try {
    const upgrade = await fetchUpgradeInfo()
    if (!upgrade || !(await isNewerThanInstalled(upgrade))) return
    const { version } = upgrade
    if (await isUpgradeVersionDeclined(version)) debugLog(`已忽略升级版本：${version}`)
    else await offerUpgrade(upgrade)
  } catch (error) {
    debugLog('check for upgrade: ', error)
    // Nobody was signed in any more, or the server could not be reached: the next sign-in looks again.
    checked = false
  }
}

/** Offers a newer version of the app, or tells that there is none. */
export async function checkForUpgrade() {
  try {
    const upgrade = await runJob('', fetchUpgradeInfo)
    if (!upgrade) return
    if (await isNewerThanInstalled(upgrade)) await offerUpgrade(upgrade)
    else showInfoToast(translateKey('common.version_newest'))
  } catch (error) {
    debugLog('check for upgrade: ', error)
    showErrorToast(translateKey('common.version_fetch_error'))
  }
}

async function isNewerThanInstalled({ version, url }: UpgradeInfo) {
  const installed = (await getPackageInfo()).version
  debugLog(url)
  debugLog(`本地版本: ${installed} ,最新版本: ${version}`)
  return isNewerVersion(version, installed)
}

async function offerUpgrade(upgrade: UpgradeInfo) {
  if (offering) return
  offering = true
  try {
    const { default: dialog } = await import('./NewVersionDialog.vue')
    await showDialogPanel(dialog, { upgrade }, { closeOnOutsideTap: false })
  } finally {
    offering = false
  }
}
