import { debugLog } from '@/core/log'
import { Model } from '@/core/model'

/** Time that a camera gets to stop before the next one may start. */
const shortestStay = 1000

/** Changes tabs only when no camera is on its way: phones fail to start one while another still stops. */
export class ScanTabSwitcher extends Model {
  currentIndex = 0
  /** A tab sets it as soon as its camera runs or has failed. */
  ready = false
  private lastSwitchAt = Date.now()

  select(index: number) {
    if (index === this.currentIndex) {
      return debugLog('点击相同page时不响应该点击事件处理逻辑')
    }
    if (!this.ready) return debugLog('未创建完成或未dispose时，tab不可点击～')
    if (Date.now() - this.lastSwitchAt <= shortestStay) {
      return debugLog('时间未到时，tab不可点击～')
    }
    debugLog('tab可点击～')
    this.lastSwitchAt = Date.now()
    this.ready = false
    this.currentIndex = index
  }
}
