import { nativeDevice } from './device'
import { files } from './files'
import { platformName } from './runtime'

/** How a newer version of the app gets onto this device; a browser always shows what its host serves. */
export const updateWay = ({ android: 'package', ios: 'store', web: 'none' } as const)[platformName]

/** Whether a package in the storage folder is this app, from the same maker. Anything may come from a server. */
export async function isOwnPackage(path: string): Promise<boolean> {
  const { value } = await nativeDevice.isUpgrade({ path: await files.systemPath('storage', path) })
  return value
}
