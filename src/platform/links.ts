/** Whether the address is one for the browser, the dialler, the mail app or the app store, and not a script. */
export async function canOpenLink(address: string): Promise<boolean> {
  return /^(https?|tel|mailto|sms|itms-apps):/i.test(address)
}

/** Hands the address to the app that the system has for it. */
export async function openLink(address: string): Promise<void> {
  if (!(await canOpenLink(address))) throw new Error(`Could not launch ${address}`)
  window.open(address, '_blank', 'noopener')
}
