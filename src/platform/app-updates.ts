import { nativeDevice } from './device'
import { files, type Folder } from './files'
import { platformName } from './runtime'

/** How a newer version of the app gets onto this device; a browser always shows what its host serves. */
export const updateWay = ({ android: 'package', ios: 'store', web: 'none' } as const)[platformName]

/** Whether a reload brings the app as it is now: only a browser gets it from a host, and without that it would be gone. */
export async function canReload(): Promise<boolean> {
  if (platformName !== 'web') return false
  const asking = fetch(location.href, { method: 'HEAD', cache: 'no-store' })
  return asking.then(
    ({ ok }) => ok,
    () => false,
  )
}

/** Whether a package is this app, from the same maker. Anything may come from a server. */
export async function isOwnPackage(folder: Folder, path: string): Promise<boolean> {
  const { value } = await nativeDevice.isUpgrade({ path: await files.systemPath(folder, path) })
  return value
}
