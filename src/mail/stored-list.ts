import { listMaps, parseJsonMap, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { preferences } from '@/platform/preferences'

/** A short list that outlives the app's process. What can't be read any more is empty. */
export class StoredList {
  /** What a full device did not take: as long as the app runs, it is known here. */
  private unsaved: string | undefined

  constructor(private readonly key: string) {}

  async load(): Promise<JsonMap[]> {
    const list = parseJsonMap(this.unsaved ?? (await preferences.get(this.key)) ?? '')?.list
    return listMaps(list)
  }

  /** A full device is no reason to give up what one keeps the list for. */
  async save(list: readonly object[]) {
    const text = JSON.stringify({ list })
    try {
      await preferences.set(this.key, text)
      this.unsaved = undefined
    } catch (error) {
      debugLog(error)
      this.unsaved = text
    }
  }
}
