import { shallowReactive } from 'vue'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { PageCounts } from '@/core/requests'
import { translateKey } from '@/core/translations'

export type RowKey = string | number

export interface PageRequest {
  /** From 1; 1 starts over. */
  index: number
  size: number
  /** Aborted when nobody waits for this page any more. */
  signal: AbortSignal
  /** For what the server tells of all rows. */
  pageCounts: PageCounts
}

export interface PagedRowsOptions<Row> {
  rowKey: (row: Row) => RowKey
  /** Gets one page. A page that isn't full is the last one, and so is none. */
  query: (page: PageRequest) => Promise<readonly Row[] | undefined>
  pageSize?: number
}

/** Rows that come page by page. */
export class PagedRows<Row> extends Model {
  readonly rows = shallowReactive<Row[]>([])
  readonly rowKey: (row: Row) => RowKey
  readonly pageSize: number
  loading: 'more' | 'refresh' | undefined
  allLoaded = false
  /** Why the last page did not come. */
  error = ''
  /** Of all rows on the server; 0 as long as it has not told. */
  pageCounts: PageCounts = { row_count: 0, page_count: 0 }
  private readonly query: PagedRowsOptions<Row>['query']
  private nextPage = 1
  private life = new AbortController()

  constructor({ rowKey, query, pageSize = 50 }: PagedRowsOptions<Row>) {
    super()
    this.rowKey = rowKey
    this.query = query
    this.pageSize = pageSize
  }

  async loadMore() {
    if (!this.loading && !this.allLoaded) await this.load('more')
  }

  /** Starts over, also while a page is on its way. The rows stay until the new ones are there. */
  async refresh() {
    await this.load('refresh')
  }

  private async load(kind: 'more' | 'refresh') {
    this.life.abort()
    this.life = new AbortController()
    const { signal } = this.life
    this.loading = kind
    this.error = ''
    if (kind === 'refresh') this.nextPage = 1
    const { nextPage: index, pageSize: size, pageCounts } = this
    let page: readonly Row[] | undefined
    try {
      page = await this.query({ index, size, signal, pageCounts })
    } catch (error) {
      debugLog(error)
      if (signal.aborted) return
      this.error =
        (error instanceof Error && error.message) || translateKey('public.failed_to_load')
    }
    if (signal.aborted) return
    // Rows of an earlier question would be a wrong answer to this one, so they go even when it failed.
    if (kind === 'refresh') this.rows.splice(0)
    this.loading = undefined
    this.allLoaded = !this.error && (page?.length ?? 0) < this.pageSize
    if (!page) return
    this.nextPage += 1
    this.putRows(page)
  }

  /** A row that comes again takes the place of its earlier self: on the server rows may have moved to the next page. */
  private putRows(page: readonly Row[]) {
    const places = new Map(this.rows.map((row, index) => [this.rowKey(row), index]))
    for (const row of page) {
      const place = places.get(this.rowKey(row)) ?? this.rows.length
      places.set(this.rowKey(row), place)
      this.rows[place] = row
    }
  }
}
