import { markRaw, shallowReactive } from 'vue'
import { textOf } from '@/core/json'
import { Model } from '@/core/model'
import type { PageCounts } from '@/core/requests'
import type { DictionaryDefinition, DictionaryItem } from '../dictionary'
import { dictionaryCache, isSearchedByServer } from '../dictionary-cache'
import { loadPinyin } from '../pinyin'
import { dictionaryColumns } from './columns'

const MAX_PAGES = 1000

export interface DictionaryPickerOptions {
  dictionary: DictionaryDefinition
  /** What is chosen already. */
  selection?: readonly DictionaryItem[]
  multiple?: boolean
  /** Without a filter value there is nothing to choose from. */
  filterRequired?: boolean
  filterValue?: string
  /** The filter value holds several values joined by ";". */
  multiValueFilter?: boolean
  itemFilter?: (item: DictionaryItem) => boolean
  /** Answers the entries to offer in place of the dictionary's own. */
  itemProvider?: () => readonly DictionaryItem[]
  extra?: string
  importDetailId?: number
}

/** What the sheet of a dictionary offers, and what is chosen in it. */
export class DictionaryPicker extends Model {
  /** Whether the server searches the entries, page by page. */
  readonly isPaged: boolean
  /** What the search found, as far as it is loaded. */
  items: readonly DictionaryItem[] = []
  searchText = ''
  loading = false
  loadError: unknown
  private pageIndex = 1
  private pageCounts: PageCounts = { row_count: 0, page_count: 0 }
  private request: AbortController | undefined
  private readonly selected = shallowReactive(new Map<string, DictionaryItem>())

  constructor(readonly options: DictionaryPickerOptions) {
    super()
    const { dictionary, selection = [], multiple } = options
    this.isPaged = isSearchedByServer(dictionary)
    for (const item of selection) this.selected.set(identify(item), item)
    // The server finds the present choice among the many.
    if (this.isPaged && !multiple) this.searchText = selection[0]?.value ?? ''
  }

  get selection(): readonly DictionaryItem[] {
    return [...this.selected.values()]
  }

  get allLoaded() {
    return this.pageIndex >= Math.min(this.pageCounts.page_count, MAX_PAGES)
  }

  start() {
    return this.searchDictionary(this.searchText)
  }

  searchDictionary(text: string) {
    this.searchText = text
    return this.loadPage(1)
  }

  async loadMore() {
    if (!this.loading && !this.allLoaded) await this.loadPage(this.pageIndex + 1)
  }

  isSelected(item: DictionaryItem) {
    if (!this.selected.size) return false
    return this.selected.has(identify(item)) || this.selected.has(identifyCaption(item))
  }

  toggleItem(item: DictionaryItem) {
    if (!this.isSelected(item)) this.selected.set(identify(item), item)
    else if (!this.selected.delete(identify(item))) this.selected.delete(identifyCaption(item))
  }

  selectAll() {
    for (const item of this.items) if (!this.isSelected(item)) this.toggleItem(item)
  }

  selectNone() {
    this.selected.clear()
  }

  invertSelection() {
    for (const item of this.items) this.toggleItem(item)
  }

  /** Only the latest load counts: an older one that is still under way is cancelled. */
  private async loadPage(pageIndex: number) {
    this.request?.abort()
    const request = new AbortController()
    this.request = request
    this.loading = true
    if (pageIndex === 1) this.pageCounts = { row_count: 0, page_count: 0 }
    this.loadError = undefined
    try {
      const found = await this.findItems(pageIndex, request.signal)
      if (request.signal.aborted) return
      this.items = markRaw(pageIndex === 1 ? [...found] : [...this.items, ...found])
      this.pageIndex = pageIndex
    } catch (error) {
      if (request.signal.aborted) return
      this.loadError = error
      // What was found before is no answer to this search.
      if (pageIndex === 1) this.items = []
    } finally {
      if (!request.signal.aborted) this.loading = false
    }
  }

  private async findItems(pageIndex: number, signal: AbortSignal) {
    const { dictionary, filterRequired, filterValue, extra, importDetailId } = this.options
    if (filterRequired && !filterValue) return []
    if (this.isPaged) {
      return dictionaryCache.fetchDictionaryPage(dictionary, {
        search: this.searchText,
        filterValue,
        extra,
        importDetailId,
        pageIndex,
        pageCounts: this.pageCounts,
        signal,
      })
    }
    // The columns of records stand in their whole rows.
    if (dictionaryColumns(dictionary.dict_name))
      await dictionaryCache.loadFullDictionary(dictionary)
    const { itemFilter, itemProvider, multiValueFilter: multiValue } = this.options
    const offered =
      itemProvider?.() ?? dictionary.filterDictionaryItems(filterValue, { multiValue })
    const items = itemFilter ? offered.filter(itemFilter) : offered
    return searchItems(items, this.searchText, dictionary.dict_name)
  }
}

/** Of a chosen record some records keep no more than the caption. */
const identifyCaption = ({ value }: DictionaryItem) => `caption ${value}`
const identify = (item: DictionaryItem) => (item.key ? `key ${item.key}` : identifyCaption(item))

async function searchItems(
  items: readonly DictionaryItem[],
  searchText: string,
  dictionaryName: string,
) {
  const wanted = searchText.trim().toLowerCase()
  if (!wanted) return items
  const holds = (text: unknown) => textOf(text).toLowerCase().includes(wanted)
  if (dictionaryName.toLowerCase() !== 'dicthscode')
    return items.filter(({ value }) => holds(value))

  // Goods are also found by the spelling of their Chinese names.
  const spell = /[a-z]/.test(wanted) ? await loadSpelling() : () => ''
  return items.filter((item) => {
    const { hsno, hsname, hsename } = item.extra ?? {}
    return [hsno, hsname, hsename].some(holds) || spell(item).includes(wanted)
  })
}

const spellings = new WeakMap<DictionaryItem, string>()

async function loadSpelling() {
  const toPinyin = await loadPinyin()
  return (item: DictionaryItem) => {
    const spelling = spellings.get(item) ?? toPinyin(textOf(item.extra?.hsname))
    spellings.set(item, spelling)
    return spelling
  }
}
