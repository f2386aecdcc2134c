import { App, type AppInfo } from '@capacitor/app'
import { isNative } from './runtime'

/** The app as it is installed. */
export async function getPackageInfo(): Promise<AppInfo> {
  return isNative ? App.getInfo() : __APP_INFO__
}
