import { AppShortcuts } from '@capawesome/capacitor-app-shortcuts'
import { isNative } from './runtime'

/** An entry of the menu that a long press on the app's icon opens. */
export interface AppShortcut {
  id: string
  title: string
  androidIcon: string
  iosIcon: string
}

/** Puts them in place of those that were there; a browser has none. */
export async function setAppShortcuts(shortcuts: AppShortcut[]): Promise<void> {
  if (!isNative) return
  if (shortcuts.length) await AppShortcuts.set({ shortcuts })
  else await AppShortcuts.clear()
}

/** Also tells of the one that has started the app. */
export async function onAppShortcut(listener: (id: string) => void): Promise<void> {
  if (isNative) await AppShortcuts.addListener('click', ({ shortcutId }) => listener(shortcutId))
}
