// What a browser, the dialler, the mail app or the app store opens; above all no script.
const openable = /^(https?|tel|mailto|sms|itms-apps):/i

/** Hands the address to the app that the system has for it. */
export async function openLink(address: string): Promise<void> {
  if (!openable.test(address)) throw new Error(`Could not launch ${address}`)
  window.open(address, '_blank', 'noopener')
}
