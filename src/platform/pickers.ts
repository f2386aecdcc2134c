import { nativeDevice } from './device'
import { isNative, platformName } from './runtime'

/** Of the pictures that are chosen at once, a phone takes no more. */
export const mostPictures = isNative ? 9 : Infinity

/** Lets the user choose files or, with `camera`, take a picture; the list is empty when they cancel. */
export function pickFiles({
  accept = '',
  multiple = false,
  camera = false,
}: { accept?: string; multiple?: boolean; camera?: boolean } = {}): Promise<File[]> {
  const input = document.createElement('input')
  input.type = 'file'
  input.multiple = multiple
  input.accept = camera ? accept || 'image/*' : accept
  if (camera) input.setAttribute('capture', 'environment')
  input.hidden = true
  // Outside the page it could vanish before the user has chosen.
  document.body.append(input)
  return new Promise((resolve) => {
    const finish = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.addEventListener('change', finish)
    input.addEventListener('cancel', finish)
    // Older web views don't tell of a cancel, only that the user is back; a choice follows at once. He also comes back from
    // the question whether the app may use the camera, which opens only then.
    const awaitReturn = () => {
      const goOn = () => (document.hidden ? awaitReturn() : finish())
      window.addEventListener('focus', () => setTimeout(goOn, 1000), { once: true })
    }
    if (/Chrome\/11[12]\./.test(navigator.userAgent)) awaitReturn()
    input.click()
  })
}

/** Whether `pickFiles` gave no picture because the app may not use the camera: Android then answers as after a cancel. */
export async function isCameraRefused(): Promise<boolean> {
  if (platformName !== 'android') return false
  const { camera } = await nativeDevice.checkPermissions()
  return camera !== 'granted'
}
