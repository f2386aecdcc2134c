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

/** The settings of all lists of a user, which the preferences keep together. */
class SortSettingsStore {
  private readonly key: string
  private settings: Promise<JsonMap> | undefined

  constructor(session: UserSession) {
    this.key = session.preferenceKey('sort-setting')
    debugLog('kSortSetting -- ', this.key)
  }

  async read(listKey: string): Promise<SortSettings> {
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

  async write(listKey: string, { show_mode, ...settings }: SortSettings) {
    const all = await this.readAll()
    all[listKey] = { ...settings, show_mode: show_mode === 'grid' ? 1 : 0 }
    await preferences.set(this.key, JSON.stringify(all))
  }

  private readAll() {
    this.settings ??= preferences.get(this.key).then((text) => parseJsonMap(text ?? '') ?? {})
    return this.settings
  }
}

export const sortSettings = perSession((session) => new SortSettingsStore(session))
