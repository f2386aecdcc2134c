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
  /** Runs when another page of the browser has changed the text. */
  onOtherPage(key: string, listener: () => void) {
    // Unit tests have no other pages.
    globalThis.window?.addEventListener('storage', (event) => {
      if (event.key === `CapacitorStorage.${key}`) listener()
    })
  },
}
