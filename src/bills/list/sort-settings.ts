import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { perSession, type UserSession } from '@/core/session'
import { preferences } from '@/platform/preferences'

/** How a user wants a list to be sorted and shown; an empty field leaves it to the list. */
export interface SortSettings {
  sort_field: string
  sort_asc: boolean
  /** The field that the list's date range is about. */
  date_field: string
  show_mode: 'list' | 'grid'
}

/** The settings of all lists of a user, which the preferences keep together. Other tabs of the browser write there, too. */
class SortSettingsStore {
  private readonly key: string
  private writing: Promise<void> = Promise.resolve()

  constructor(session: UserSession) {
    this.key = session.preferenceKey('sort-setting')
    debugLog('kSortSetting -- ', this.key)
  }

  async read(listKey: string): Promise<SortSettings> {
    await this.writing.catch(debugLog)
    const stored = (await this.readAll())[listKey]
    const map = isJsonMap(stored) ? stored : {}
    const sort_field = textOf(map.sort_field)
    return {
      sort_field,
      sort_asc: !!sort_field && map.sort_asc === true,
      date_field: textOf(map.date_field),
      show_mode: map.show_mode === 1 ? 'grid' : 'list',
    }
  }

  write(listKey: string, { show_mode, ...settings }: SortSettings) {
    const own = { ...settings, show_mode: show_mode === 'grid' ? 1 : 0 }
    const write = async () => {
      const all = await this.readAll()
      await preferences.set(this.key, JSON.stringify({ ...all, [listKey]: own }))
    }
    return (this.writing = this.writing.then(write, write))
  }

  private async readAll(): Promise<JsonMap> {
    return parseJsonMap((await preferences.get(this.key)) ?? '') ?? {}
  }
}

export const sortSettings = perSession((session) => new SortSettingsStore(session))
