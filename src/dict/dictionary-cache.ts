import { shallowReactive } from 'vue'
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog, logMessage } from '@/core/log'
import { once, onceFor } from '@/core/once'
import { refusal, RENEWAL_TIMEOUT, type PageCounts } from '@/core/requests'
import { perSession, type UserSession } from '@/core/session'
import { locale } from '@/core/translations'
import { backgroundWrites, writeInBackground } from '@/core/database/background-writes'
import { DictionaryDefinition, type DictionaryItem } from './dictionary'
import { dictionaryKind } from './dictionary-kinds'
import { DictionaryStore, parseItem } from './dictionary-store'

/** What the app itself needs, loaded before the first form. */
const systemDictionaries = [
  'DictSysOption',
  'DictOrganize',
  'DictCompany',
  'DictCurrency',
  'DictUser',
  'DictBoolean',
  'DictApproveStatus',
  'DictExecStatus',
  'DictStatus',
  'DictCustType',
]

const PAGE_SIZE = 100

interface DictionaryPageQuery {
  search?: string
  /** The id of the record that the entries must belong to. */
  filterValue?: string
  extra?: string
  importDetailId?: number
  /** The first page is 1. */
  pageIndex?: number
  /** Filled by the search. */
  pageCounts?: PageCounts
  signal?: AbortSignal
}

/** The dictionaries of a session's server. Names count in any letter case. */
class DictionaryCache {
  /** By the name in lower case; undefined: the server has none of that name. */
  private readonly definitions = shallowReactive(
    new Map<string, DictionaryDefinition | undefined>(),
  )
  private readonly loads = new Map<string, Promise<void>>()
  /** What the server could not be asked about, by the names in lower case: whoever needs it asks once more. */
  private readonly unchecked = new Set<string>()
  private readonly fullLoads = new Map<DictionaryDefinition, Promise<void>>()
  private readonly store: DictionaryStore
  /** What the device keeps, without the entries, by the names in lower case. */
  private stored = new Map<string, DictionaryDefinition>()

  constructor(private readonly session: UserSession) {
    this.store = new DictionaryStore(session.databaseName)
  }

  /** Never asks the server. */
  getCachedDictionary(name: string) {
    return this.definitions.get(name.toLowerCase())
  }

  /** Takes up what the device keeps of the server's dictionaries, and fetches what has changed; once for a sign-in. */
  readonly refreshDictionaryList = once(async () => {
    try {
      await backgroundWrites()
      await this.store.followLanguage(locale.languageCode)
      const stored = await this.store.readStoredDictionaryDefinitions()
      this.stored = new Map(stored.map((entry) => [entry.dict_name.toLowerCase(), entry]))
    } catch (error) {
      // What the device keeps only saves time.
      debugLog('readStoredDictionaryDefinitions: ', error)
    }
    try {
      await this.load([...this.stored.keys(), ...systemDictionaries])
      return true
    } catch (error) {
      // Every form loads what it needs itself, and tells when that fails. The next one asks for these once more.
      debugLog('refreshDictionaryList: ', error)
      return undefined
    }
  })

  /** After a change of the language. */
  async readAnew() {
    // What is on its way comes in the language before.
    await Promise.allSettled(this.loads.values())
    if (!this.definitions.size) return
    await backgroundWrites()
    await this.store.followLanguage(locale.languageCode).catch(debugLog)
    this.stored.clear()
    for (const definition of this.definitions.values()) definition?.forgetRows()
    await this.fetchDictionaries([...this.definitions.keys()])
  }

  /** A record of the module was saved here: who next chooses from a dictionary that lists it finds it there. */
  renewRecords(moduleId: number) {
    for (const [name, definition] of this.definitions) {
      const isHeld = definition && !definition.usesSystemNumbers
      if (isHeld && dictionaryKind(name).moduleId === moduleId) definition.isOutdated = true
    }
  }

  /** `withRows`: its entries come with their whole rows. */
  async loadDictionary(name: string, { withRows = false } = {}) {
    await this.loadDictionaries([name])
    const dictionary = this.getCachedDictionary(name)
    if (dictionary && withRows) await this.loadFullDictionary(dictionary)
    return dictionary
  }

  /** Makes sure that the dictionaries are here, as far as the server has them, and those that all reckon with. */
  async loadDictionaries(names: readonly string[]) {
    await this.refreshDictionaryList()
    await this.load(names)
  }

  private async load(names: readonly string[]) {
    const wanted = new Map(names.map((name) => [name.toLowerCase(), name]))
    const due = [...wanted].filter(([key]) => key && this.isDue(key))
    const unasked = due.filter(([key]) => !this.loads.has(key))
    // What is here must not keep the others from coming.
    for (const isHere of [true, false]) {
      const group = unasked.filter(([key]) => this.definitions.has(key) === isHere)
      if (group.length) this.startLoad(group.map(([, name]) => name))
    }
    await Promise.all(due.map(([key]) => this.loads.get(key)))
  }

  private isDue(key: string) {
    if (!this.definitions.has(key)) return true
    const definition = this.definitions.get(key)
    // Whole rows have come from the server since, or are on their way: whoever asked for them finds them here.
    const isRenewed = definition && (definition.isFull || this.fullLoads.has(definition))
    return this.unchecked.has(key) && !isRenewed
  }

  /** Loads the whole rows of the entries. There may be thousands: whoever asks while they are on their way shares them. */
  async loadFullDictionary(definition: DictionaryDefinition) {
    if (definition.isFull && !definition.isOutdated) return
    const { fullLoads } = this
    const loading = onceFor(fullLoads, definition, () =>
      this.fetchRows(definition).finally(() => fullLoads.delete(definition)),
    )
    // Without an answer, the former rows still serve.
    await (definition.isFull ? loading.catch(debugLog) : loading)
  }

  private async fetchRows(definition: DictionaryDefinition) {
    const data = { dict_name: definition.dict_name }
    const answer = await this.session.loadData('dictionary/get-full', { data })
    if (!Array.isArray(answer?.data)) return
    const keyField = definition.key_field.toLowerCase()
    const valueField = definition.value_field.toLowerCase()
    const filterField = definition.filter_field.toLowerCase()
    const items = listMaps(answer.data).map((row) => ({
      key: textOf(row[keyField]),
      value: textOf(row[valueField]),
      filter: textOf(row[filterField]),
      extra: row,
    }))
    // Without any rows, the entries in short still name what records hold.
    if (!items.length && definition.items.length) return
    definition.setItems(items)
    Object.assign(definition, { isFull: true, isOutdated: false })
  }

  /** One page of what the server finds. */
  async fetchDictionaryPage(
    definition: DictionaryDefinition,
    { filterValue = '', pageCounts, signal, ...query }: DictionaryPageQuery = {},
  ): Promise<readonly DictionaryItem[]> {
    const data = {
      dict_name: definition.dict_name,
      filter: query.search ?? '',
      extra: query.extra ?? '',
      import_detail_id: query.importDetailId ?? null,
      parent_id: Number(filterValue) || 0,
      page_size: PAGE_SIZE,
      page_index: query.pageIndex ?? 1,
    }
    const path = 'dictionary/fetch-data'
    const rows = await this.session.loadDataList(path, { data, pageCounts, signal })
    const { searchColumns } = dictionaryKind(definition.dict_name)
    const [key, value] = searchColumns ?? ['id', 'name']
    // Some answer under the names that the dictionary has for them.
    const [ownKey, ownValue] = searchColumns ?? [definition.key_field, definition.value_field]
    const items = rows.map((row) => ({
      key: textOf(row[key] ?? row[ownKey.toLowerCase()]),
      value: textOf(row[value] ?? row[ownValue.toLowerCase()]),
      filter: '',
      extra: row,
    }))
    // Nothing else tells the captions of the keys that records keep.
    const isAsked = definition.usesSystemNumbers && definition.savesKeys
    for (const item of isAsked ? items : []) definition.addItem(item)
    return items
  }

  private startLoad(names: string[]) {
    const { loads } = this
    const keys = names.map((name) => name.toLowerCase())
    const load = this.fetchDictionaries(names).finally(() => {
      for (const key of keys) loads.delete(key)
    })
    for (const key of keys) loads.set(key, load)
  }

  private async fetchDictionaries(names: string[]) {
    const { definitions, store, stored } = this
    /** Answers whether the device could read them. */
    const useStored = async (definition: DictionaryDefinition) => {
      const items = await store.readDictionaryItems(definition.dict_name).catch(debugLog)
      if (!items) return false
      definition.setItems(items)
      definitions.set(definition.dict_name.toLowerCase(), definition)
      return true
    }
    try {
      const data = { dict_name: names }
      const areHere = names.every((name) => definitions.has(name.toLowerCase()))
      const timeout = areHere ? RENEWAL_TIMEOUT : undefined
      const rows = await this.session.loadDataList('dictionary/list', { data, timeout })
      // A server that knows not a single one isn't ready yet.
      if (!rows.length && !definitions.size) throw refusal('')
      const unknown = new Map(names.map((name) => [name.toLowerCase(), name]))
      const changed: ListedDictionary[] = []
      const reads = rows.map(async (row) => {
        const definition = new DictionaryDefinition(row)
        const key = definition.dict_name.toLowerCase()
        if (!key) return
        unknown.delete(key)
        if (definition.usesSystemNumbers) return void definitions.set(key, definition)
        const isCurrent = stored.get(key)?.edit_num === definition.edit_num
        if (!isCurrent || !(await useStored(definition))) changed.push({ row, definition })
      })
      await Promise.all(reads)
      if (changed.length) await this.fetchItems(changed)

      for (const key of unknown.keys()) if (!definitions.has(key)) definitions.set(key, undefined)
      if (unknown.size) {
        void logMessage('the server has no such dictionary', [...unknown.values()].join())
      }
      for (const name of names) this.unchecked.delete(name.toLowerCase())
    } catch (error) {
      for (const name of names) this.unchecked.add(name.toLowerCase())
      const missing = names.filter((name) => !definitions.has(name.toLowerCase()))
      // While the server is away, what the device keeps serves.
      const kept = missing.map((name) => {
        const definition = stored.get(name.toLowerCase())
        return definition && useStored(definition)
      })
      if (!(await Promise.all(kept)).every(Boolean)) throw error
    }
  }

  private async fetchItems(changed: ListedDictionary[]) {
    const data = { dict_name: changed.map(({ definition }) => definition.dict_name) }
    const answer = await this.session.loadData('dictionary/get', { data })
    const tables = new Map(
      Object.entries(answer ?? {}).map(([name, rows]) => [name.toLowerCase(), rows]),
    )
    for (const { row, definition } of changed) {
      const key = definition.dict_name.toLowerCase()
      const rows = tables.get(key)
      const isTold = Array.isArray(rows)
      // Entries in the former language are better than none.
      if (isTold || !this.definitions.get(key)) this.definitions.set(key, definition)
      // What the server has not told is asked for again after the next sign-in.
      if (!isTold) continue
      definition.setItems(listMaps(rows).map(parseItem))
      writeInBackground(() => this.store.storeDictionary(row, definition.items))
    }
  }
}

interface ListedDictionary {
  row: JsonMap
  definition: DictionaryDefinition
}

export function isSearchedByServer({ dict_name, usesSystemNumbers }: DictionaryDefinition) {
  return usesSystemNumbers || dictionaryKind(dict_name).searchedBy === 'server'
}

export const dictionaryCache = perSession((session) => new DictionaryCache(session))
