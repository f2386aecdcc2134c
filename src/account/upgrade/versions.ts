import { preferences } from '@/platform/preferences'

const declinedVersionKey = 'IgnoreUpgrade'
const versionOrder = new Intl.Collator('en', { numeric: true })

/** 1.10.0 is newer than 1.9.0. */
export function isNewerVersion(version: string, than: string) {
  return versionOrder.compare(version, than) > 0
}

/** Whether the user has already turned down this version or a later one. */
export async function isUpgradeVersionDeclined(version: string) {
  const declined = await preferences.get(declinedVersionKey)
  return declined !== undefined && !isNewerVersion(version, declined)
}

export function declineUpgradeVersion(version: string) {
  return preferences.set(declinedVersionKey, version)
}

/** The name by which the upgrade service knows this app, the same for its test and second builds. */
export function appCode({ id, name }: { id: string; name: string }) {
  const parts = id.split('.')
  if (parts.length > 1 && parts.at(-1) === 'T') parts.pop()
  return parts.at(-1)?.replace(/2$/, '') || name
}
