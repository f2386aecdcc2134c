import { nativeDevice } from './device'
import { isNative, platformName } from './runtime'

/** Light icons stand on a dark page. */
export async function setStatusBarIcons(icons: 'light' | 'dark'): Promise<void> {
  if (!isNative) return
  const { StatusBar, Style } = await import('@capacitor/status-bar')
  await StatusBar.setStyle({ style: icons === 'light' ? Style.Dark : Style.Light })
}

/** The keys below the page, which only Android has. */
export async function setNavigationBarIcons(icons: 'light' | 'dark'): Promise<void> {
  if (platformName === 'android')
    await nativeDevice.setNavigationBarIcons({ light: icons === 'light' })
}
