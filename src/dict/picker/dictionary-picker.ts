import { markRaw } from 'vue'
import { textOf } from '@/core/json'
import { Model } from '@/core/model'
import { pause } from '@/core/pause'
import type { PageCounts } from '@/core/requests'
import { Selection } from '@/ui/sheets/selection'
import { toShownCaptions, type DictionaryDefinition, type DictionaryItem } from '../dictionary'
import { dictionaryCache, isSearchedByServer } from '../dictionary-cache'
import { dictionaryKind } from '../dictionary-kinds'
import { loadPinyin } from '../pinyin'
import { arrangeBranches } from './branches'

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
  readonly selection: Selection<DictionaryItem>
  private pageIndex = 1
  /** One for each value of the filter. */
  private pageCounts: PageCounts[] = []
  private request: AbortController | undefined
  private latestLoad: Promise<void> | undefined
  /** How deep an entry lies below others. */
  private depths: ReadonlyMap<DictionaryItem, number> = new Map()

  constructor(readonly options: DictionaryPickerOptions) {
    super()
    const { dictionary, selection = [], multiple, filterValue } = options
    this.isPaged = isSearchedByServer(dictionary)
    this.selection = new Selection(namesOf, selection)
    // The server finds the present choice among the many. The contacts of a customer are few.
    if (dictionary.usesSystemNumbers && !multiple && !filterValue) {
      this.searchText = selection.map(({ value }) => value).join(';')
    }
  }

  get allLoaded() {
    const pageCount = Math.max(...this.pageCounts.map(({ page_count }) => page_count))
    return this.pageIndex >= Math.min(pageCount, MAX_PAGES)
  }

  depthOf(item: DictionaryItem) {
    return this.depths.get(item) ?? 0
  }

  start() {
    return this.searchDictionary(this.searchText)
  }

  /** Who has typed and taps OK at once asks before the search box does: both wait for the same answer. */
  searchDictionary(text: string) {
    if (this.loading && text === this.searchText) return this.latestLoad
    this.searchText = text
    return (this.latestLoad = this.loadPage(1))
  }

  async loadMore() {
    if (this.loading || this.allLoaded) return
    await (this.latestLoad = this.loadPage(this.pageIndex + 1))
  }

  /** Only the latest load counts: an older one that is still under way is cancelled. */
  private async loadPage(pageIndex: number) {
    this.request?.abort()
    const request = new AbortController()
    this.request = request
    this.loading = true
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
    const { dictionary } = this.options
    if (this.isPaged) return this.findPage(pageIndex, signal)
    // The columns of records stand in their whole rows.
    if (dictionaryKind(dictionary.dict_name).columns)
      await dictionaryCache().loadFullDictionary(dictionary)
    const items = this.withChosen(this.offeredItems)
    const isSearch = !!this.searchText.trim()
    this.depths = markRaw(dictionary.isTree && !isSearch ? arrangeBranches(items) : new Map())
    if (isSearch) return searchItems(items, this.searchText, dictionary.dict_name, signal)
    return this.depths.size ? [...this.depths.keys()] : items
  }

  /** Several that are chosen can lie anywhere in what the server holds: they come first, so that the user can drop them. */
  private async findPage(pageIndex: number, signal: AbortSignal) {
    const { filterRequired, filterValue, multiple, selection = [] } = this.options
    const found = filterRequired && !filterValue ? [] : await this.fetchItems(pageIndex, signal)
    if (!multiple || this.searchText.trim()) return found
    const chosen = new Selection(namesOf, selection)
    const others = found.filter((item) => !chosen.isChosen(item))
    return pageIndex === 1 ? [...selection, ...others] : others
  }

  /** The server takes one value of the filter at a time. */
  private async fetchItems(pageIndex: number, signal: AbortSignal) {
    const { dictionary, filterValue = '', extra, importDetailId } = this.options
    const parents = filterValue.split(';')
    if (pageIndex === 1) this.pageCounts = parents.map(() => ({ row_count: 0, page_count: 0 }))
    const pages = parents.map((parent, index) => {
      const pageCounts = this.pageCounts[index]
      if (pageIndex > 1 && pageCounts && pageIndex > pageCounts.page_count) return []
      return dictionaryCache().fetchDictionaryPage(dictionary, {
        search: this.searchText.trim(),
        filterValue: parent,
        extra,
        importDetailId,
        pageIndex,
        pageCounts,
        signal,
      })
    })
    return (await Promise.all(pages)).flat()
  }

  private get offeredItems() {
    const { dictionary, filterRequired, filterValue, multiValueFilter, ...page } = this.options
    const known = () =>
      filterRequired && !filterValue
        ? []
        : dictionary.filterDictionaryItems(filterValue, { multiValue: multiValueFilter })
    const offered = page.itemProvider?.() ?? known()
    return page.itemFilter ? offered.filter(page.itemFilter) : offered
  }

  /** What was chosen and is no longer offered stands before the others, so that the user can drop it. */
  private withChosen(items: readonly DictionaryItem[]) {
    const { multiple, selection = [] } = this.options
    if (!multiple) return items
    const offered = new Selection(namesOf, items)
    return [...selection.filter((item) => !offered.isChosen(item)), ...items]
  }
}

/** Sizes have the key and the caption of their product. Of a chosen record some records keep no more than the caption. */
function namesOf({ key, value, extra }: DictionaryItem) {
  const size = textOf(extra?.productspecid)
  const caption = `caption ${value}`
  if (size) return [`size ${size}`, caption]
  return key ? [`key ${key}`, caption] : [caption]
}

async function searchItems(
  items: readonly DictionaryItem[],
  searchText: string,
  dictionaryName: string,
  signal: AbortSignal,
) {
  const wanted = searchText.trim().toLowerCase()
  const holds = (text: unknown) => textOf(text).toLowerCase().includes(wanted)
  const { searchedColumns = [], speltColumn } = dictionaryKind(dictionaryName)
  if (speltColumn && /[a-z]/.test(wanted)) await spellTexts(items, speltColumn, signal)
  return items.filter((item) => {
    const others = searchedColumns.map((name) => item.extra?.[name])
    const shown = toShownCaptions(dictionaryName, item.value)
    return [item.value, shown, ...others, spellings.get(item)].some(holds)
  })
}

const spellings = new WeakMap<DictionaryItem, string>()
const SPELT_AT_ONCE = 100

/** There are thousands: the user can go on typing meanwhile. */
async function spellTexts(items: readonly DictionaryItem[], column: string, signal: AbortSignal) {
  const toPinyin = await loadPinyin()
  const missing = items.filter((item) => !spellings.has(item))
  for (const [index, item] of missing.entries()) {
    if (index % SPELT_AT_ONCE === 0) await pause()
    if (signal.aborted) return
    spellings.set(item, toPinyin(textOf(item.extra?.[column])))
  }
}
