import { isNative } from './runtime'

// What a browser, the dialler, the mail app or the app store opens; above all no script.
const openable = /^(https?|tel|mailto|sms|itms-apps):/i

/** Hands the address to the app that the system has for it. */
export async function openLink(address: string): Promise<void> {
  if (!openable.test(address)) throw new Error(`Could not launch ${address}`)
  window.open(address, '_blank', 'noopener')
}

/** Shows a page of the web in a new tab, on a phone in the system's browser view over the app. */
export async function openInBrowser(address: string): Promise<void> {
  if (!isNative) return openLink(address)
  const { Browser } = await import('@capacitor/browser')
  // On an iPhone the other style opens a window of its own, which stays invisible.
  const { width, height } = screen
  await Browser.open({ url: address, presentationStyle: 'popover', width, height })
}
