import { markRaw } from 'vue'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { CodeReader } from '@/platform/codes'
import { showCenteredToast, showFailure } from '@/ui/overlay'
import { ScanTabView } from '../camera/scan-tab-view'
import type { DetectedCode, ScanResult } from '../open'

/** In milliseconds: a code that wasn't seen for so long is shown anew. */
const outOfSight = 2000

export class CodeScanView extends ScanTabView {
  protected readonly pictureWidth = 1920
  private readonly reader = markRaw(new CodeReader())
  private last = { text: '', seenAt: 0 }

  override close() {
    super.close()
    this.reader.close()
  }

  /** Hands over the first code that the camera shows. */
  async watch(video: HTMLVideoElement) {
    try {
      for await (const text of this.reader.readFilm(video)) {
        if (this.camera) await this.onBarcodeDetected({ text })
      }
    } catch (error) {
      if (!this.closed) showFailure(error)
    }
  }

  private async onBarcodeDetected(code: DetectedCode) {
    // Still in sight when its handler has failed, it would fail again and again.
    const isNew = code.text !== this.last.text || Date.now() - this.last.seenAt > outOfSight
    if (isNew) await this.handOver({ code })
    this.last = { text: code.text, seenAt: Date.now() }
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
