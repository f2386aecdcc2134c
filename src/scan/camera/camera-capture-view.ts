/*
 * Adds to the shared camera tab what taking a photo needs: changing cameras, zoom, exposure, focus
 * and the shutter. A photo goes through two steps: `takePhoto` keeps it for the user to look at,
 * and `onPhotoCaptured` hands it over once accepted. A picked file skips that step and is the
 * result as it is.
 */
import { debugLog } from '@/core/log'
import { listCameras, takePhoto, type CameraSettings } from '@/platform/camera'
import { keepInGallery } from '@/platform/pictures'
import type { ScanResult } from '../open'
import { ScanTabView } from './scan-tab-view'

export class CameraCaptureView extends ScanTabView {
  /** Taken, and not yet accepted by the user. */
  photo: File | undefined
  cameraIds: string[] = []
  zoom = 1
  exposure = 0
  protected readonly pictureWidth = 4096

  override async startCamera(id?: string) {
    await super.startCamera(id)
    if (!this.camera) return
    this.zoom = this.camera.settings.zoom ?? 1
    this.exposure = 0
    this.cameraIds = await listCameras()
  }

  async switchCamera() {
    if (!this.camera || this.busy) return
    // Wraps around: after the last of three, 3 % 3 gives the first. A camera that isn't in the
    // list gives -1 + 1, also the first.
    const next = this.cameraIds.indexOf(this.camera.id) + 1
    await this.startCamera(this.cameraIds[next % this.cameraIds.length])
  }

  /** `factor`: how much further the fingers lie apart. */
  zoomBy(factor: number) {
    const range = this.camera?.abilities.zoom
    if (!range) return
    // Stays within the camera's range: at zoom 4 with a maximum of 5, a factor of 2 gives 5.
    this.zoom = Math.min(Math.max(this.zoom * factor, range.min), range.max)
    this.adjust({ zoom: this.zoom })
  }

  setExposure(exposureCompensation: number) {
    this.exposure = exposureCompensation
    this.adjust({ exposureCompensation })
  }

  /** From 0 to 1 across and down the picture. */
  focusOn(point: { x: number; y: number }) {
    if (!this.camera?.abilities.focusMode?.includes('single-shot')) return
    this.adjust({ focusMode: 'single-shot', pointsOfInterest: [point] })
  }

  async takePhoto(video: HTMLVideoElement) {
    if (!this.camera || this.busy) return
    this.busy = true
    try {
      this.photo = await takePhoto(video)
    } catch (error) {
      debugLog(error)
    }
    this.busy = false
  }

  /** The user has accepted the photo. */
  async onPhotoCaptured() {
    const file = this.photo
    // Cleared first, so that a second tap finds nothing to hand over.
    this.photo = undefined
    if (!file) return
    // Not awaited: a failure to save it must not hold up the result.
    keepInGallery(file).catch(debugLog)
    await this.handOver({ file })
  }

  protected override async resultOf(file: File): Promise<ScanResult> {
    return { file }
  }

  private adjust(settings: CameraSettings) {
    this.camera?.set(settings).catch(debugLog)
  }
}
