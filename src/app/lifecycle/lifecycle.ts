import { fireAppEvent } from '@/core/events'
import { debugLog } from '@/core/log'
import { onAppStateChange, onBackKey, sendAppToBackground } from '@/platform/app-state'
import { backStack } from '@/ui/page-stack/back-stack'

const longPause = 300_000

/** Tells the open pages when the app comes back after a long absence. */
export class AppLifecycleWatch {
  private pausedAt: number | undefined

  onAppLifecycleChanged(state: 'paused' | 'resumed') {
    if (state === 'paused') this.pausedAt = Date.now()
    else if (this.pauseExceededThreshold()) fireAppEvent('appLifecycleStateResumed')
  }

  private pauseExceededThreshold() {
    return this.pausedAt !== undefined && Date.now() - this.pausedAt > longPause
  }
}

export function startLifecycle() {
  const watch = new AppLifecycleWatch()
  onAppStateChange((state) => watch.onAppLifecycleChanged(state))
  onBackKey(() => void backStack.back())
  // The root screen never closes: back leaves it to the phone's desktop.
  backStack.onRootBack = async () => {
    if (await sendAppToBackground()) debugLog('返回到桌面')
  }
}
