import { Capacitor } from '@capacitor/core'

/** Where the app runs. Only the folder `platform` asks; everybody else calls what it offers. */
export const platformName = Capacitor.getPlatform() as 'android' | 'ios' | 'web'

export const isNative = Capacitor.isNativePlatform()
