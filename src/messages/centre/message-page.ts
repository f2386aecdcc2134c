import { moduleIds } from '@/core/module-ids'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey } from '@/core/translations'
import { OperatorFilter } from '@/bills/list/operator-filter'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { findModuleEntry } from '@/bills/registry/catalogue'
import { DateRangeFilter, OptionFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode } from '@/ui/filter-bar/option-tree'
import { Page } from '@/ui/page'
import { MessageRows } from '../message-rows'
import { messageTypeNames } from '../system-message'

const kindNames = { 0: 'message.all_types', ...messageTypeNames }

export interface MessageRouteArgs {
  /** Shows only what the user has not read yet. */
  unread?: boolean
}

/** The message centre. */
export class MessagePage extends Page {
  readonly rows = new MessageRows((askedAt) => this.buildQuery(askedAt), this.signal)
  readonly filters: readonly ListFilter[] = [
    new DateRangeFilter(moduleIds.message),
    new OptionFilter(
      new OptionMenu(
        Object.entries(kindNames).map(([code, name]) =>
          createOptionTreeNode({
            name: translateKey(name),
            value: Number(code),
            isSelected: code === '0',
          }),
        ),
      ),
      { toQuery: (message_type) => ({ message_type }) },
    ),
    new OperatorFilter(moduleIds.message, { single: true }),
  ]
  /** 0 for all of them. */
  private module_id = 0
  private readonly session = currentSession()
  private readonly unread: boolean

  constructor({ unread = false }: MessageRouteArgs = {}) {
    super()
    this.unread = unread
  }

  get title() {
    return translateKey(this.unread ? 'message.unread_messages' : 'message.message_center')
  }

  /** All modules together, then each that the user may use, as the company calls it. */
  get modules() {
    const names = dictionaryCache(this.session).getCachedDictionary('DictModules')
    const captionOf = (id: number) => {
      const entry = findModuleEntry(id)
      if (entry) return translateKey(entry.title)
      return localizeServerText(names?.getDictionaryValueByKey(`${id}`) ?? '')
    }
    const modules = this.session.modules
      .filter((id) => id >= 100)
      .map((id) => ({ id, caption: captionOf(id) }))
    return [{ id: 0, caption: translateKey('message.all') }, ...modules.filter((m) => m.caption)]
  }

  /** The place of the chosen one among them. */
  get module() {
    return this.modules.findIndex(({ id }) => id === this.module_id)
  }

  protected override async load() {
    this.loadModuleNames()
    // Who was told of unread ones sees them all.
    if (!this.unread) await this.filters[0]?.restore()
  }

  /** Of the modules that the app itself doesn't know; nobody waits for those. */
  private loadModuleNames() {
    void dictionaryCache(this.session).loadDictionary('DictModules').catch(debugLog)
  }

  async chooseModule(place: number) {
    const { id = 0 } = this.modules[place] ?? {}
    if (id === this.module_id) return
    this.module_id = id
    await this.reload()
  }

  reload() {
    return this.rows.list.restart()
  }

  /** Whoever is choosing among the rows goes on with those that he sees. */
  async renew() {
    const { list } = this.rows
    this.loadModuleNames()
    if (!list.selection.mode) await list.refresh()
  }

  private buildQuery(askedAt: Date) {
    const { filters, module_id, unread } = this
    const filtered = filters.map((filter) => filter.toQuery(askedAt))
    return {
      path: 'message/recently',
      data: Object.assign({ module_id, un_read: unread }, ...filtered),
    }
  }
}
