import { markRaw } from 'vue'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { onAppStateChange } from '@/platform/app-state'
import { CameraError, openCamera, type Camera, type CameraFailure } from '@/platform/camera'
import { pickFiles } from '@/platform/pickers'
import { showCenteredToast, showFailure } from '@/ui/overlay'
import { Page } from '@/ui/page'
import type { ScanResult, ScanTab } from '../open'

/** Lets the user change tabs only while no camera is on its way. */
export interface ScanTabGate {
  ready: boolean
}

/** What both kinds of tab do: show the camera, take a file instead, and hand over what they got. */
export abstract class ScanTabView extends Page {
  camera: Camera | undefined
  /** What the camera shows; its last picture stays when the camera stops. */
  film: MediaStream | undefined
  failure: CameraFailure | undefined
  torchOn = false
  /** A file is being chosen or read, or the tab's handler works. */
  busy = false
  protected abstract readonly pictureWidth: number
  /** Off while something else than the camera has the user's attention. */
  private cameraWanted = false
  private cameraId: string | undefined
  private starting = new AbortController()
  private readonly stopListening = onAppStateChange((state) => {
    if (state === 'paused') this.releaseCamera()
    else if (this.cameraWanted) void this.startCamera()
  })

  /** `finish` closes the scan page. */
  constructor(
    protected readonly tab: ScanTab,
    private readonly gate: ScanTabGate,
    private readonly finish: (result: ScanResult) => void,
  ) {
    super()
  }

  /** Makes a result of a file that was picked; answers nothing when it is no use, and tells the user. */
  protected abstract resultOf(file: File): Promise<ScanResult | undefined>

  protected override async load() {
    await this.startCamera()
    this.gate.ready = true
  }

  override close() {
    super.close()
    this.stopListening()
    this.stopCamera()
  }

  async startCamera(id = this.cameraId) {
    this.releaseCamera()
    this.cameraWanted = true
    this.failure = undefined
    const { signal } = (this.starting = new AbortController())
    try {
      const camera = await openCamera({ id, width: this.pictureWidth, signal })
      camera.onEnd = () => {
        this.releaseCamera()
        this.failure = 'busy'
      }
      this.camera = markRaw(camera)
      this.film = camera.film
      this.cameraId = camera.id
      this.torchOn = false
    } catch (error) {
      if (signal.aborted) return
      debugLog(error)
      this.failure = error instanceof CameraError ? error.kind : 'busy'
    }
  }

  async toggleTorch() {
    const torch = !this.torchOn
    try {
      await this.camera?.set({ torch })
      this.torchOn = torch
    } catch (error) {
      debugLog(error)
    }
  }

  /** Takes the picture or the code from a file of the device. */
  async pick(accept?: string) {
    if (this.busy) return
    this.busy = true
    this.stopCamera()
    const [file] = await pickFiles({ accept })
    const result = file && (await this.onFilePicked(file))
    this.busy = false
    if (this.closed) return
    if (result) await this.handOver(result)
    else await this.startCamera()
  }

  protected async handOver(result: ScanResult) {
    this.busy = true
    this.stopCamera()
    try {
      const goOn = await this.tab.handler(result)
      if (this.closed) return
      // With this page all that lies above it closes.
      this.finish(result)
      goOn?.()
    } catch (error) {
      debugLog(error)
      if (this.closed) return
      showFailure(error)
      this.busy = false
      await this.startCamera()
    }
  }

  private async onFilePicked(file: File) {
    const start = await file
      .slice(0, 1)
      .arrayBuffer()
      .catch(() => undefined)
    if (start?.byteLength) return this.resultOf(file)
    showCenteredToast(translateKey('common.file_path_invalid'))
    return undefined
  }

  private stopCamera() {
    this.cameraWanted = false
    this.releaseCamera()
  }

  private releaseCamera() {
    this.starting.abort()
    this.camera?.close()
    this.camera = undefined
  }
}
