import { reactive } from 'vue'
import { inTurn } from '@/core/in-turn'
import { debugLog } from '@/core/log'
import { currentSession, type UserSession } from '@/core/session'
import { openInModule } from '@/bills/registry/module-handlers'
import { PagedRows } from '@/ui/lists/paged-rows'
import { waitForResult } from '@/ui/overlay/run-operation'
import { HomeCard } from '../cards/home-card'
import { parseHomeItem, permittedRows, storeRows, type HomeItem } from '../cards/home-items'

const SETTING = 'warning_item_setting'
/** So many are asked for at once, and shown below each other. */
const SHOWN_WARNINGS = 2

/** The user's warnings, page by page. */
class WarningPages {
  hasMore = true
  private page = 1
  private readonly seen = new Set<number>()

  constructor(private readonly session: UserSession) {}

  /** Each page is asked for once the one before has come, however slow the network is. */
  readonly loadNext = inTurn(async () => {
    if (!this.hasMore) return []
    const pageCounts = { row_count: 0, page_count: 0 }
    const data = { page_size: SHOWN_WARNINGS, page_index: this.page }
    const options = { data, pageCounts }
    const rows = await this.session.loadDataList('workspace/get-warning-items', options)
    const { page_count, row_count } = pageCounts
    const counted = row_count > 0 ? rows.slice(0, row_count) : rows
    // Between two answers a warning may have moved on to the next page.
    const items = counted.map(parseHomeItem).filter(({ id }) => !this.seen.has(id))
    for (const { id } of items) this.seen.add(id)
    const pages = page_count || Math.ceil(row_count / SHOWN_WARNINGS)
    // Not each server counts them.
    this.hasMore = pages ? this.page < pages : items.length === SHOWN_WARNINGS
    this.page += 1
    return permittedRows(items)
  })
}

/** The user's warnings, which the home page leafs through. */
export class WarningCard extends HomeCard {
  items: readonly HomeItem[] = []
  private pages = new WarningPages(this.session)

  protected async load() {
    const pages = new WarningPages(this.session)
    const items: HomeItem[] = []
    // The first ones may all be of modules that the user may not use.
    while (items.length < SHOWN_WARNINGS && pages.hasMore) items.push(...(await pages.loadNext()))
    this.items = items
    this.pages = pages
  }

  /** Has the next ones at hand before the user gets there. What doesn't come is asked for the next time. */
  async loadMore() {
    const { pages } = this
    if (!this.isFilled || !pages.hasMore) return
    try {
      const items = await pages.loadNext()
      // Meanwhile they may have been loaded anew.
      if (pages === this.pages) this.items = [...this.items, ...items]
    } catch (error) {
      debugLog(error)
    }
  }

  /** Leaves on the device what was last shown. The next user doesn't see it. */
  saveWarningItemSetting() {
    return storeRows(
      this.session,
      SETTING,
      this.items.map(({ id, module_id, label }) => ({ id, module_id, label })),
    )
  }
}

/** Some come without telling how many records they mean. */
export async function loadWarningItemCount(item: HomeItem) {
  const data = { id: item.id }
  const answer = await currentSession().loadData('workspace/get-warning-item', { data })
  if (answer) item.count = Math.trunc(Number(answer.count)) || 0
}

/** The bracketed part of a caption says where it belongs, and stands in front wherever it was. */
export function splitCaption(caption: string) {
  const [, scope = ''] = /^[^[\]]*(\[[^\]]*\])/.exec(caption) ?? []
  return { scope, text: caption.replace(scope, '').trim() }
}

export async function openWarningItem(item: HomeItem) {
  // Its number may have got lost.
  if (item.count === undefined) await waitForResult(() => loadWarningItemCount(item))
  if (!item.count || item.count < 0) return
  await openInModule(item.module_id, (handler) => handler.openWarningItem(item))
  // Whoever comes back has dealt with some of them.
  await loadWarningItemCount(item).catch(debugLog)
}

/** All of them, for a page of their own. */
export function listWarnings() {
  const session = currentSession()
  return new PagedRows<HomeItem>({
    rowKey: ({ id }) => id,
    pageSize: 100,
    async query({ index, size, signal }) {
      // There are never more than one page of them.
      if (index > 1) return []
      const data = { page_size: size, page_index: index }
      const rows = await session.loadDataList('workspace/get-warning-items-name', { data, signal })
      return permittedRows(rows).map((row) => reactive(parseHomeItem(row)))
    },
    open: openWarningItem,
  })
}
