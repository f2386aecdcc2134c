import { isNative } from './runtime'

/** Keeps the page upright; a browser's window stays as its user has made it. */
export async function lockPortrait() {
  if (!isNative) return
  const { ScreenOrientation } = await import('@capacitor/screen-orientation')
  await ScreenOrientation.lock({ orientation: 'portrait-primary' })
}

/** The page may turn with the device again. */
export async function freeOrientation() {
  if (!isNative) return
  const { ScreenOrientation } = await import('@capacitor/screen-orientation')
  await ScreenOrientation.unlock()
}
