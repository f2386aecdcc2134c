import type { PageCounts } from '@/core/requests'
import { debugLog } from '@/core/log'
import type { UserSession } from '@/core/session'
import { HomeCard } from '../cards/home-card'
import {
  openHomeItem,
  parseHomeItem,
  permittedRows,
  readStoredRows,
  storeRows,
  type HomeItem,
} from '../cards/home-items'

const SETTING = 'warning_item_setting'
/** So many are asked for at once, and shown below each other. */
export const SHOWN_WARNINGS = 2

/** The user's warnings, which the home page leafs through. */
export class WarningCard extends HomeCard {
  items: readonly HomeItem[] = []
  private nextPage = 1
  private pageCounts: PageCounts = { row_count: 0, page_count: 0 }

  protected async load() {
    if (!this.isFilled) {
      this.items = (await readStoredRows(SETTING)).map(parseHomeItem)
      this.isFilled = this.items.length > 0
    }
    this.nextPage = 1
    const items: HomeItem[] = []
    // The first ones may all be of modules that the user may not use.
    do items.push(...(await this.loadNextPage()))
    while (items.length < SHOWN_WARNINGS && this.hasMore)
    this.items = items
  }

  private get hasMore() {
    return this.nextPage <= this.pageCounts.page_count
  }

  private async loadNextPage() {
    const { pageCounts } = this
    const data = { page_size: SHOWN_WARNINGS, page_index: this.nextPage }
    const rows = await this.session.loadDataList('workspace/get-warning-items', {
      data,
      pageCounts,
    })
    this.nextPage += 1
    return permittedRows(rows).map(parseHomeItem)
  }

  /** Has the next ones at hand before the user gets there. What doesn't come is asked for the next time. */
  async loadMore() {
    if (!this.hasMore) return
    try {
      this.items = [...this.items, ...(await this.loadNextPage())]
    } catch (error) {
      debugLog(error)
    }
  }

  /** For the next start, until the server has answered. */
  saveWarningItemSetting() {
    return storeRows(
      SETTING,
      this.items.map(({ id, module_id, label }) => ({ id, module_id, label })),
    )
  }
}

/** Some come without telling how many records they mean. */
export async function loadWarningItemCount(session: UserSession, item: HomeItem) {
  try {
    const answer = await session.getPostData('workspace/get-warning-item', {
      data: { id: item.id },
    })
    item.count = Math.trunc(Number(answer?.count)) || 0
  } catch (error) {
    debugLog(error)
  }
}

/** The bracketed part of a caption says where it belongs, and stands in front wherever it was. */
export function splitCaption(caption: string) {
  const [scope = ''] = /\[[^\]]*\]/.exec(caption) ?? []
  return { scope, text: caption.replace(scope, '').trim() }
}

export async function openWarningItem(item: HomeItem) {
  if (!item.count || item.count < 0) return
  await openHomeItem(item, (handler) => handler.openWarningItem(item))
}
