import { watch, watchEffect } from 'vue'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { settings } from '@/core/session'
import { setNavigationBarIcons, setStatusBarIcons } from '@/platform/status-bar'
import { showButtonNames } from './button-names'
import { followKeyboard } from './keyboard'
import { followScreenSize } from './screen-size'
import { followTextSize } from './text-size'
import './base.css'
import './palette.css'

type Brightness = 'light' | 'dark'

class Theme extends Model {
  systemBrightness: Brightness = 'light'
  /** How many are open. Their colour reaches up behind the status bar and is dark in both themes. */
  titleBars = 0

  get mode(): Brightness | 'system' {
    return settings.theme === 'dark' || settings.theme === 'system' ? settings.theme : 'light'
  }

  get brightness(): Brightness {
    return this.mode === 'system' ? this.systemBrightness : this.mode
  }
}

export const theme = new Theme()

/** Colours the page by the settings and fits it to the screen, from now on. */
export function startTheme() {
  const darkSystem = window.matchMedia('(prefers-color-scheme: dark)')
  const readSystem = () => {
    theme.systemBrightness = darkSystem.matches ? 'dark' : 'light'
  }
  // For its list of open apps an iPhone turns each dark and light when one leaves it; whoever comes back finds it as it was.
  const followSystem = () => document.hidden || readSystem()
  darkSystem.addEventListener('change', followSystem)
  document.addEventListener('visibilitychange', followSystem)
  readSystem()
  if (theme.mode === 'system') debugLog('Brightness: ', theme.brightness)
  watch(
    () => theme.systemBrightness,
    (brightness) => theme.mode === 'system' && debugLog('Change Brightness: ', brightness),
  )
  watchEffect(() => {
    const page = document.documentElement
    page.dataset.theme = theme.brightness
    page.classList.toggle('van-theme-dark', theme.brightness === 'dark')
    // The page of the next start reads it before anything is drawn.
    localStorage.setItem('theme', theme.mode)
    setStatusBarIcons(theme.brightness === 'dark' || theme.titleBars > 0 ? 'light' : 'dark')
    setNavigationBarIcons(theme.brightness === 'dark' ? 'light' : 'dark')
  })
  followScreenSize()
  followKeyboard()
  showButtonNames()
  // iOS shows what ":active" styles only on a page that listens to touches.
  document.addEventListener('touchstart', () => {}, { passive: true })
  followTextSize()
}
