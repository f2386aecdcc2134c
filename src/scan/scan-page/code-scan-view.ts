import { markRaw } from 'vue'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { CodeReader } from '@/platform/codes'
import { showCenteredToast, showErrorToast } from '@/ui/overlay'
import { ScanTabView } from '../camera/scan-tab-view'
import type { ScanResult } from '../open'

/** In milliseconds: a code that wasn't seen for so long is shown anew. */
const outOfSight = 2000

export class CodeScanView extends ScanTabView {
  protected readonly pictureWidth = 1920
  private readonly reader = markRaw(new CodeReader())

  override close() {
    super.close()
    this.reader.close()
  }

  /** Hands over the first code that the camera shows. */
  async watch(video: HTMLVideoElement) {
    let last = { text: '', seenAt: 0 }
    try {
      for await (const text of this.reader.readFilm(video)) {
        if (!this.camera) continue
        // Still in sight when its handler has failed, it would fail again and again.
        const isNew = text !== last.text || Date.now() - last.seenAt > outOfSight
        if (isNew) await this.handOver({ code: { text } })
        last = { text, seenAt: Date.now() }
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
