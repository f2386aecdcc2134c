import { debugLog } from '@/core/log'
import { clearShownPictures } from '@/platform/device'
import { files } from '@/platform/files'

/** What the app has downloaded or keeps for speed, directly in its storage folder. */
const cacheEntries = ['download', 'cache']

/** Bytes that the cache takes. */
export async function computeCacheSize() {
  return sizeOf('', (name) => cacheEntries.includes(name))
}

/** False when something could not be removed. */
export async function clearCache() {
  try {
    for (const name of cacheEntries) await files.remove('storage', name)
    await clearShownPictures()
    return true
  } catch (error) {
    debugLog('clear cache: ', error)
    return false
  }
}

/** A folder that cannot be read counts as empty. */
async function sizeOf(folder: string, counts: (name: string) => boolean = () => true) {
  let total = 0
  try {
    for (const { name, kind, size } of await files.list('storage', folder)) {
      if (!counts(name)) continue
      total += kind === 'file' ? size : await sizeOf(folder ? `${folder}/${name}` : name)
    }
  } catch (error) {
    debugLog('cache size: ', error)
    return 0
  }
  return total
}
