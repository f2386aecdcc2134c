/** `refused`: the user or the system does not allow it; `busy`: another app has it, or it broke down. */
export type CameraFailure = 'refused' | 'missing' | 'busy'

export class CameraError extends Error {
  constructor(
    readonly kind: CameraFailure,
    options?: ErrorOptions,
  ) {
    super(`camera ${kind}`, options)
  }
}

interface CameraRange {
  min: number
  max: number
  step: number
}

/** What a running camera can do. The view shows controls only for what its camera has. */
interface Abilities {
  torch?: boolean
  zoom?: CameraRange
  exposureCompensation?: CameraRange
  focusMode?: string[]
}

export interface CameraSettings {
  torch?: boolean
  zoom?: number
  exposureCompensation?: number
  focusMode?: string
  /** From 0 to 1 across and down the picture. */
  pointsOfInterest?: { x: number; y: number }[]
}

declare global {
  // The browsers know these; the language's own tables don't yet.
  interface MediaTrackCapabilities extends Abilities {}
  interface MediaTrackConstraintSet extends CameraSettings {}
  interface MediaTrackSettings extends CameraSettings {}
}

/** A running camera. Whoever opens it closes it: its light stays on until then. */
export class Camera {
  readonly id: string
  readonly abilities: Abilities
  /** Runs when the system takes the camera away. */
  onEnd: () => void = () => {}
  private readonly track: MediaStreamTrack

  /** `film` goes into the `srcObject` of a video element. */
  constructor(readonly film: MediaStream) {
    const [track] = film.getVideoTracks()
    if (!track) throw new CameraError('missing')
    this.track = track
    this.id = track.getSettings().deviceId ?? ''
    this.abilities = track.getCapabilities()
    track.addEventListener('ended', () => this.onEnd())
  }

  get settings(): CameraSettings {
    return this.track.getSettings()
  }

  set(settings: CameraSettings): Promise<void> {
    return this.track.applyConstraints({ advanced: [settings] })
  }

  close() {
    this.track.stop()
  }
}

/**
 * By name, the best first: cameras that change between their lenses by themselves. One with a single lens shows small
 * labels blurred, since it has to come too near to them.
 */
const severalLenses = [/triple|三/i, /dual wide|双广角|雙廣角/i, /^camera2? 0, facing back$/]

/** Known once a camera has been opened: before that the system gives no names. */
let bestCamera: string | undefined

/**
 * Starts the camera with the id, else the best one that looks away from the user. `width` is the wanted width of its
 * picture. The system asks the user for permission when it has to.
 */
export async function openCamera({
  id = bestCamera,
  width,
  signal,
}: {
  id?: string
  width: number
  signal?: AbortSignal
}): Promise<Camera> {
  if (!navigator.mediaDevices) throw new CameraError('missing')
  const choice = id ? { deviceId: { exact: id } } : { facingMode: 'environment' }
  const film = await navigator.mediaDevices
    .getUserMedia({ video: { ...choice, width: { ideal: width } } })
    .catch((error: unknown) => {
      const { name } = Object(error) as { name?: unknown }
      throw new CameraError(failures[String(name)] ?? 'busy', { cause: error })
    })
  const camera = new Camera(film)
  if (!id) bestCamera = await findBestCamera()
  const isBest = id || !bestCamera || bestCamera === camera.id
  if (isBest && !signal?.aborted) return camera
  camera.close()
  // Nobody waits for it any more.
  signal?.throwIfAborted()
  return openCamera({ width, signal })
}

async function findBestCamera() {
  const cameras = await cameraDevices()
  const found = severalLenses.map((name) => cameras.find(({ label }) => name.test(label)))
  return found.find(Boolean)?.deviceId
}

const failures: Record<string, CameraFailure> = {
  NotAllowedError: 'refused',
  SecurityError: 'refused',
  NotFoundError: 'missing',
  OverconstrainedError: 'missing',
}

/** The ids of the device's cameras; known only once one of them has been opened. */
export async function listCameras(): Promise<string[]> {
  return (await cameraDevices()).map(({ deviceId }) => deviceId)
}

async function cameraDevices() {
  const devices = await navigator.mediaDevices.enumerateDevices()
  return devices.filter(({ kind }) => kind === 'videoinput')
}

/** The picture that a film shows at this moment. */
export async function takePhoto(film: HTMLVideoElement): Promise<File> {
  // A camera that has just started has no picture yet; one that stops meanwhile will have none.
  if (film.readyState < film.HAVE_CURRENT_DATA) {
    await new Promise((resolve) => {
      for (const name of ['loadeddata', 'emptied'])
        film.addEventListener(name, resolve, { once: true })
    })
  }
  const canvas = document.createElement('canvas')
  canvas.width = film.videoWidth
  canvas.height = film.videoHeight
  canvas.getContext('2d')?.drawImage(film, 0, 0)
  const photo = await new Promise<Blob | null>((resolve) =>
    canvas.toBlob(resolve, 'image/jpeg', 0.92),
  )
  if (!photo) throw new Error('The camera gives no picture')
  return new File([photo], `${Date.now()}.jpg`, { type: photo.type })
}
