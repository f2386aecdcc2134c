import { shallowReactive } from 'vue'
import { appendAll } from '@/core/append-all'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { PageCounts } from '@/core/requests'
import { translateKey } from '@/core/translations'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { RowSelectionController, type RowKey } from './row-selection'
import type { SwipeAction } from './swipe-row'

export interface PageRequest<Row> {
  index: number
  size: number
  /** When the list started over: all its pages answer the question of that day. */
  askedAt: Date
  /** What is there already, for servers that ask for the last one; none when the list starts over. */
  rows: readonly Row[]
  /** Aborted when nobody waits for this page any more. */
  signal: AbortSignal
  /** For what the server tells of all rows. */
  pageCounts: PageCounts
}

export interface PagedRowsOptions<Row> {
  rowKey: (row: Row) => RowKey
  /** Gets one page. A page that isn't full is the last one, and so is none. */
  query: (page: PageRequest<Row>) => Promise<readonly Row[] | undefined>
  /** Those of the rows that still show, though the server's list has lost them, such as read ones among the unread. */
  findLeft?: (rows: readonly Row[]) => readonly Row[]
  pageSize?: number
  /** What the server calls the first page. */
  firstPage?: 0 | 1
  /** The first row lies at the lower end, as the newest message of a conversation does; later pages come on top. */
  fromEnd?: boolean
  /** Nobody refreshes them: what the user has chosen among them would be lost. */
  isFixed?: boolean
  /** What a tap on a row does. */
  open?: (row: Row) => unknown
  /** The buttons behind a row. */
  rowActions?: (row: Row) => readonly SwipeAction[]
  /** The buttons also stand in a menu on phones, for lists that are seldom used: not everybody knows the swipe. */
  hasMenus?: boolean
  /** What can be done with several rows at once; if there is anything, a long press on a row begins to choose them. */
  batchActions?: () => readonly ActionMenuEntry[]
  /** In a table rows are chosen by boxes, which are there without a long press; a tap goes on opening a row. */
  hasBoxes?: () => boolean
}

const noCounts: PageCounts = { row_count: 0, page_count: 0 }

/** The rows of a list, which come page by page, and what one can do with them. */
export class PagedRows<Row> extends Model {
  readonly rows = shallowReactive<Row[]>([])
  readonly pageSize: number
  readonly selection = new RowSelectionController(() => this.rows.map(this.rowKey))
  /** The key of the row that was opened last. */
  openedKey: RowKey | undefined
  loading: 'more' | 'refresh' | undefined
  allLoaded = false
  /** The user has not gone far from the first row. */
  isAtStart = true
  /** Counts how often something was added that the user is to see. */
  additions = 0
  /** Why the last page did not come, and which one it was. */
  error = ''
  failed: 'more' | 'refresh' | undefined
  /** Of all rows on the server; 0 as long as it has not told. */
  pageCounts: PageCounts = noCounts
  /** When the rows that are there were asked for. */
  askedAt = new Date()
  /** How many rows of the server's list need not be asked for again. */
  private covered = 0
  /** The rows that have left the server's list, as far as that has been taken into account. */
  private readonly left = new Set<RowKey>()
  /** The last page that came, and how often it has come again in place of the next one. */
  private last = { pageNumber: 0, keys: '', repeats: 0 }
  private life = new AbortController()

  constructor(readonly options: PagedRowsOptions<Row>) {
    super()
    this.pageSize = options.pageSize ?? 50
  }

  get rowKey() {
    return this.options.rowKey
  }

  /** In the order in which they were chosen. */
  get selectedRows() {
    const rows = new Map(this.rows.map((row) => [this.rowKey(row), row]))
    return this.selection.getSelectedKeys().flatMap((key) => rows.get(key) ?? [])
  }

  async loadMore() {
    if (!this.loading && !this.allLoaded) await this.load('more')
  }

  /** Asks for the same rows anew, also while a page is on its way. The old ones stay until the answer is there. */
  async refresh() {
    this.selection.exitMultiSelectMode()
    await this.load('refresh')
  }

  /** Asks once more for what did not come. */
  retry() {
    return this.failed === 'refresh' ? this.refresh() : this.loadMore()
  }

  /** For another question: what was found before is no answer to it. */
  async restart() {
    this.selection.exitMultiSelectMode()
    this.rows.splice(0)
    this.openedKey = undefined
    this.pageCounts = noCounts
    this.covered = 0
    this.left.clear()
    this.allLoaded = false
    await this.load('more')
  }

  /** How many there are, for the end of a title; nothing as long as nobody knows. */
  get countText() {
    const { row_count } = this.pageCounts
    const isEmpty = this.allLoaded && !this.rows.length
    return row_count || isEmpty ? `(${row_count})` : ''
  }

  followScroll({ scrollTop, clientHeight }: Pick<Element, 'scrollTop' | 'clientHeight'>) {
    this.isAtStart = Math.abs(scrollTop) <= clientHeight / 2
  }

  /** Nobody waits any more for the page on its way. */
  stop() {
    this.life.abort()
    this.loading = undefined
  }

  /** Takes all rows that there are now, when they came another way than by a query of the list. */
  replaceAll(rows: readonly Row[]) {
    this.stop()
    this.error = ''
    this.failed = undefined
    this.allLoaded = true
    this.rows.splice(0)
    appendAll(this.rows, rows)
  }

  /** The user has just put something in at the end: a long list would hide it. */
  showAddition() {
    this.additions += 1
  }

  findRow(key: RowKey) {
    return this.rows.find((row) => this.rowKey(row) === key)
  }

  /** Replaces the row of that key, or puts in a new one. */
  putRow(row: Row, place = 0) {
    const index = this.rows.findIndex((other) => this.rowKey(other) === this.rowKey(row))
    if (index >= 0) {
      this.rows[index] = row
    } else {
      this.rows.splice(place, 0, row)
      this.count(1)
    }
    // The answer on its way may be older than this row, and would take its place.
    if (this.loading === 'refresh') void this.load('refresh')
  }

  /** Takes out rows that have left the list on the server. */
  removeRows(keys: readonly RowKey[]) {
    const gone = new Set(keys)
    const before = this.rows.length
    for (let index = before - 1; index >= 0; index -= 1) {
      const row = this.rows[index]
      if (row !== undefined && gone.has(this.rowKey(row))) this.rows.splice(index, 1)
    }
    for (const key of keys) this.selection.deselectRow(key)
    const removed = before - this.rows.length
    this.count(-removed)
    // The server's rows have moved up, so the next page begins earlier than it did.
    this.covered = Math.max(this.covered - removed, 0)
    if (this.loading) void this.load(this.loading)
  }

  /** Has the user choose several rows. Answers false where nothing could be done with them. */
  beginChoice() {
    const { batchActions, hasBoxes } = this.options
    if (!hasBoxes?.() && !batchActions?.().length) return false
    this.selection.enterMultiSelectMode()
    return true
  }

  async openRow(row: Row) {
    if (!this.options.open) return
    this.openedKey = this.rowKey(row)
    await this.options.open(row)
  }

  private count(difference: number) {
    const { row_count } = this.pageCounts
    if (!row_count) return
    const count = Math.max(row_count + difference, 0)
    this.pageCounts = { row_count: count, page_count: Math.ceil(count / this.pageSize) }
  }

  private async load(kind: 'more' | 'refresh'): Promise<void> {
    this.life.abort()
    this.life = new AbortController()
    const { signal } = this.life
    this.loading = kind
    this.error = ''
    this.failed = undefined
    const left = this.countLeft(this.rows)
    this.covered = Math.max(this.covered - left, 0)
    this.count(-left)
    const startsOver = kind === 'refresh' || !this.covered
    const pageNumber = startsOver ? 0 : Math.floor(this.covered / this.pageSize)
    const pageCounts = { ...(startsOver ? noCounts : this.pageCounts) }
    const askedAt = startsOver ? new Date() : this.askedAt
    const request = {
      index: pageNumber + (this.options.firstPage ?? 1),
      size: this.pageSize,
      askedAt,
      rows: startsOver ? [] : this.rows,
      signal,
      pageCounts,
    }
    try {
      const page = (await this.options.query(request)) ?? []
      if (signal.aborted) return
      // Some servers count the rows of the page alone, which tells nothing of all.
      const place = pageNumber * this.pageSize + page.length
      if (page.length && pageCounts.row_count < place) Object.assign(pageCounts, noCounts)
      // An answer without rows may count none at all.
      const counted = !startsOver && pageCounts.row_count > 0
      const gone = counted ? this.pageCounts.row_count - pageCounts.row_count : 0
      if (gone > 0) {
        // Somebody else took rows out, so what follows now begins on a page that was here before.
        this.covered = Math.max(this.covered - gone, 0)
        this.pageCounts = pageCounts
        return await this.load(kind)
      }
      if (kind === 'refresh') {
        this.rows.splice(0)
        this.left.clear()
        this.openedKey = undefined
      }
      this.putPage(page)
      this.countLeft(page)
      // Some servers know no pages and answer the same rows each time; once alone it may be due to rows that moved.
      const repeats = this.countRepeats(pageNumber, page)
      const isRepeated = repeats > 1 || (repeats > 0 && this.rows.length >= pageCounts.row_count)
      this.allLoaded = isRepeated || page.length < this.pageSize
      this.pageCounts = pageCounts
      this.askedAt = askedAt
      this.covered = (pageNumber + 1) * this.pageSize
    } catch (error) {
      debugLog(error)
      if (signal.aborted) return
      this.error =
        (error instanceof Error && error.message) || translateKey('public.failed_to_load')
      this.failed = kind
    }
    this.loading = undefined
  }

  /** How many rows have left the server's list since the last time. */
  private countLeft(rows: readonly Row[]) {
    const keys = this.options.findLeft?.(rows).map(this.rowKey) ?? []
    const fresh = keys.filter((key) => !this.left.has(key))
    for (const key of fresh) this.left.add(key)
    return fresh.length
  }

  private countRepeats(pageNumber: number, page: readonly Row[]) {
    const { last } = this
    const keys = page.map(this.rowKey).join()
    const isRepeated = pageNumber > last.pageNumber && keys === last.keys
    this.last = { pageNumber, keys, repeats: isRepeated ? last.repeats + 1 : 0 }
    return this.last.repeats
  }

  /** A row that comes again takes the place of its earlier self: on the server rows may have moved to the next page. */
  private putPage(page: readonly Row[]) {
    const places = new Map(this.rows.map((row, index) => [this.rowKey(row), index]))
    for (const row of page) {
      const place = places.get(this.rowKey(row)) ?? this.rows.length
      places.set(this.rowKey(row), place)
      this.rows[place] = row
    }
  }
}
