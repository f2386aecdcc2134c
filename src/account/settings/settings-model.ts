import { currentSession } from '@/core/session'
import { inTurn } from '@/core/in-turn'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { translateKey } from '@/core/translations'
import { getPackageInfo } from '@/platform/app-info'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'
import { clearCache, computeCacheSize } from './cache'

/** What the settings page reads for itself; a value is missing until it has arrived. */
export class SettingsModel extends Model {
  installedVersion: string | undefined
  cacheSize: number | undefined
  /** Null when the server has not told it. */
  serverVersion: string | null | undefined
  /** What was measured before a clearing must not come last. */
  private readonly measureCache = inTurn(async () => {
    this.cacheSize = await computeCacheSize()
  })

  load() {
    void getPackageInfo().then(({ version }) => (this.installedVersion = version), debugLog)
    void this.measureCache()
    void loadServerSystemVersion().then((version) => (this.serverVersion = version))
  }

  async clearCache() {
    const cleared = await clearCache()
    await this.measureCache()
    if (cleared) showSuccessToast(translateKey('common.clear_ok'))
    else showErrorToast(translateKey('common.failed'))
  }
}

async function loadServerSystemVersion() {
  try {
    const answer = await currentSession().loadData('system/version')
    return [answer?.version, answer?.fix_version].map(textOf).filter(Boolean).join('.')
  } catch (error) {
    debugLog('system version: ', error)
    return null
  }
}
