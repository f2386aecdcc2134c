import { platformName } from './runtime'

// What a browser, the dialler, the mail app or the app store opens; above all no script.
const openable = /^(https?|tel|mailto|sms|itms-apps):/i

/** Hands the address to the app that the system has for it. */
export async function openLink(address: string): Promise<void> {
  // Android would show what has the app's own host in place of the app.
  const isOwn = platformName === 'android' && new URL(address).hostname === location.hostname
  if (!openable.test(address) || isOwn) throw new Error(`Could not launch ${address}`)
  window.open(address, '_blank', 'noopener')
}

/** Shows a page of the web in the browser, on an iPhone in the system's browser view over the app. */
export async function openInBrowser(address: string): Promise<void> {
  // Android's view needs a task that all of the app's activities share, which other apps could slip into.
  if (platformName !== 'ios') return openLink(address)
  const { Browser } = await import('@capacitor/browser')
  // On an iPhone the other style opens a window of its own, which stays invisible.
  const { width, height } = screen
  await Browser.open({ url: address, presentationStyle: 'popover', width, height })
}

/** Takes away the browser view that lies over the app, if there is one. */
export async function closeBrowserView(): Promise<void> {
  if (platformName !== 'ios') return
  const { Browser } = await import('@capacitor/browser')
  // It refuses where none is open.
  await Browser.close().catch(() => {})
}
