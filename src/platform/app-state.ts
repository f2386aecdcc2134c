import { App } from '@capacitor/app'
import { nativeDevice } from './device'
import { isNative, platformName } from './runtime'

/** Tells when the app goes out of sight and when it comes back; the answer stops that. */
export function onAppStateChange(listener: (state: 'paused' | 'resumed') => void): () => void {
  const tell = () => listener(document.visibilityState === 'hidden' ? 'paused' : 'resumed')
  document.addEventListener('visibilitychange', tell)
  return () => document.removeEventListener('visibilitychange', tell)
}

/** Browsers and Android phones lead back by themselves; on an iPhone each app must know the gesture. */
export const hasWayBack = platformName !== 'ios'

/** The back key or gesture of an Android phone; the answer stops listening. */
export function onBackKey(listener: () => void): () => void {
  if (platformName !== 'android') return () => {}
  const listening = App.addListener('backButton', listener)
  return () => void listening.then((handle) => handle.remove())
}

/** Answers whether the phone's desktop shows now: only Android lets an app do that. */
export async function sendAppToBackground(): Promise<boolean> {
  if (platformName !== 'android') return false
  await App.minimizeApp()
  return true
}

/** Ends the app. Answers false in a browser, where only the user can close the page. */
export function exitApp(): boolean {
  if (isNative) void nativeDevice.endProcess()
  return isNative
}
