import { Preferences } from '@capacitor/preferences'

/** Small texts that outlive the app's process, each under its key. */
export const preferences = {
  async get(key: string): Promise<string | undefined> {
    return (await Preferences.get({ key })).value ?? undefined
  },
  async set(key: string, value: string) {
    await Preferences.set({ key, value })
  },
  async remove(key: string) {
    await Preferences.remove({ key })
  },
  async keys(): Promise<string[]> {
    return (await Preferences.keys()).keys
  },
  /** Runs when another page of the browser has changed the text; `before`: what it was until then. */
  onOtherPage(key: string, listener: (text: string, before: string) => void) {
    // Unit tests have no other pages.
    globalThis.window?.addEventListener('storage', (event) => {
      if (event.key !== `CapacitorStorage.${key}`) return
      listener(event.newValue ?? '', event.oldValue ?? '')
    })
  },
}
