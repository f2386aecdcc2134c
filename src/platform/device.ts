import { registerPlugin } from '@capacitor/core'
import { preferences } from './preferences'
import { isNative, platformName } from './runtime'

export interface DeviceInfo {
  brand: string
  device: string
  manufacturer: string
  model: string
  product: string
  versionName: string
  /** On Android only. */
  sdkLevel?: number
  deviceId: string
}

/** The phone's own side of this folder. */
export const nativeDevice = registerPlugin<{
  /** Android leaves the version's name out, iOS the SDK level. */
  getInfo(): Promise<Partial<DeviceInfo>>
  endProcess(): Promise<void>
  clearPictures(): Promise<void>
  /** `data`: a JPEG in base64. */
  keepPhoto(options: { name: string; data: string }): Promise<void>
  /** On Android only: whether the package at the "file:" address is this app, signed as this one is. */
  isUpgrade(options: { path: string }): Promise<{ value: boolean }>
  /** On Android only: "granted", or why not. */
  checkPermissions(): Promise<{ camera: string }>
  /** On Android only. */
  setNavigationBarIcons(options: { light: boolean }): Promise<void>
}>('Device')

// By SDK level, from 21 on.
const androidVersions = '5.0 5.1 6.0 7.0 7.1 8.0 8.1 9 10 11 12 12L 13 14 15 16'.split(' ')

/** Removes the copies of pictures that the page has shown; a browser looks after its own. */
export async function clearShownPictures() {
  if (isNative) await nativeDevice.clearPictures()
}

/** The operating system: "android", "ios" or, in a browser, "web". */
export const deviceType = platformName

const BROWSER_ID = 'browserId'

let deviceInfo: Promise<DeviceInfo> | undefined

export function getDeviceInfo(): Promise<DeviceInfo> {
  return (deviceInfo ??= readDeviceInfo())
}

async function readDeviceInfo(): Promise<DeviceInfo> {
  if (!isNative) return { ...sameText('Unknown'), deviceId: await browserId() }
  try {
    const info = await nativeDevice.getInfo()
    const version = androidVersions[(info.sdkLevel ?? 0) - 21] ?? '未知版本'
    return { ...sameText(''), versionName: `Android ${version}`, ...info }
  } catch (error) {
    console.warn('Failed to get platform version', error)
    return sameText('')
  }
}

/** A browser doesn't tell on which device it runs, so each stands for a device of its own. */
async function browserId() {
  const kept = await preferences.get(BROWSER_ID)
  if (kept) return kept
  const id = crypto.randomUUID()
  // One that keeps nothing is another device each time.
  await preferences.set(BROWSER_ID, id).catch(console.warn)
  return id
}

function sameText(text: string): DeviceInfo {
  return {
    brand: text,
    device: text,
    manufacturer: text,
    model: text,
    product: text,
    versionName: text,
    deviceId: text,
  }
}
