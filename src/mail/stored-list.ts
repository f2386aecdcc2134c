import { isJsonMap, parseJsonMap, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { preferences } from '@/platform/preferences'

/** A short list that outlives the app's process. What can't be read any more is empty. */
export class StoredList {
  constructor(private readonly key: string) {}

  async load(): Promise<JsonMap[]> {
    const list = parseJsonMap((await preferences.get(this.key)) ?? '')?.list
    return Array.isArray(list) ? list.filter(isJsonMap) : []
  }

  /** A full device is no reason to give up what one keeps the list for. */
  async save(list: readonly object[]) {
    await preferences.set(this.key, JSON.stringify({ list })).catch(debugLog)
  }
}
