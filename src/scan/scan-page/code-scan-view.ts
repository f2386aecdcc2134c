import { markRaw } from 'vue'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { CodeReader } from '@/platform/codes'
import { showCenteredToast, showErrorToast } from '@/ui/overlay'
import { ScanTabView } from '../camera/scan-tab-view'
import type { ScanResult } from '../open'

export class CodeScanView extends ScanTabView {
  protected readonly pictureWidth = 1920
  private readonly reader = markRaw(new CodeReader())

  override close() {
    super.close()
    this.reader.close()
  }

  /** Hands over the first code that the camera shows. */
  async watch(video: HTMLVideoElement) {
    let handled: string | undefined
    try {
      for await (const text of this.reader.readFilm(video)) {
        // Still in sight when its handler has failed, it would fail again and again.
        if (!this.camera || text === handled) continue
        handled = text
        await this.handOver({ code: { text } })
      }
    } catch (error) {
      if (!this.closed) showErrorToast(String(error))
    }
  }

  protected override async resultOf(file: File): Promise<ScanResult | undefined> {
    try {
      const text = await this.reader.readBarcodeFromFile(file)
      if (text !== undefined) return { code: { text } }
    } catch (error) {
      debugLog(error)
    }
    if (!this.closed) showCenteredToast(translateKey('common.barcode_detect_invalid'))
    return undefined
  }
}
