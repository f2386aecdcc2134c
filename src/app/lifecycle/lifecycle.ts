import { fireAppEvent } from '@/core/events'
import { debugLog } from '@/core/log'
import { onAppStateChange, onBackKey, sendAppToBackground } from '@/platform/app-state'
import { allowRestingConnections } from '@/platform/http'
import { backStack } from '@/ui/page-stack/back-stack'

const longPause = 300_000

export function startLifecycle() {
  let pausedAt = Infinity
  onAppStateChange((state) => {
    allowRestingConnections(state === 'resumed')
    if (state === 'paused') pausedAt = Date.now()
    // The open pages may show what has long changed.
    else if (Date.now() - pausedAt > longPause) {
      debugLog('didChangeAppLifecycleState ------ ')
      fireAppEvent('appLifecycleStateResumed')
    }
  })
  onBackKey(() => void backStack.back())
  backStack.onRootBack = backToDesktop
}

/** The root screen never closes: back leaves it to the phone's desktop. */
async function backToDesktop() {
  try {
    if (await sendAppToBackground()) debugLog('返回到桌面')
  } catch (error) {
    debugLog('通信失败(设置回退到安卓手机桌面:设置失败)', error)
  }
}
