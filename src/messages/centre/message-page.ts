import { computeRelativeDateRange } from '@/core/dates/relative-ranges'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey } from '@/core/translations'
import { OperatorFilter } from '@/bills/list/operator-filter'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { findModuleEntry } from '@/modules/registry/catalogue'
import { createDateRangeMenu } from '@/ui/filter-bar/date-range-menu'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode } from '@/ui/filter-bar/option-tree'
import { Page } from '@/ui/page'
import { MessageRows } from '../message-rows'
import { MESSAGES } from '../module-handler'
import { messageTypes } from '../system-message'

/** Whose messages the user may see. */
const SCOPE = 1800

const kindNames = {
  0: 'message.all_types',
  [messageTypes.system]: 'message.system_information',
  [messageTypes.approval]: 'message.approval_message',
  [messageTypes.announcement]: 'message.announcement_message',
  [messageTypes.remind]: 'message.reminder_message',
}

export interface MessageRouteArgs {
  /** Shows only what the user has not read yet. */
  unread?: boolean
}

/** The message centre. */
export class MessagePage extends Page {
  readonly rows = new MessageRows(() => this.buildQuery())
  readonly dates = createDateRangeMenu(currentSession().preferenceKey(MESSAGES, 'date_range'))
  readonly kinds = new OptionMenu(
    Object.entries(kindNames).map(([code, name]) =>
      createOptionTreeNode({
        name: translateKey(name),
        value: Number(code),
        isSelected: code === '0',
      }),
    ),
  )
  readonly people = new OperatorFilter(SCOPE, { single: true })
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

  /** The tabs above the list, in the order of their panels. */
  get filters() {
    const { dates, kinds, people } = this
    const range = dates.selected
    return [
      { title: (range?.value ? range.name : '') || translateKey('message.show_all') },
      { title: kinds.selected?.name ?? translateKey('message.all_types') },
      { title: people.title },
    ]
  }

  protected override async load() {
    // It names the modules that the app itself doesn't know; nobody waits for those.
    void dictionaryCache(this.session).loadDictionary('DictModules').catch(debugLog)
    await this.dates.restoreDefault()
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

  private buildQuery() {
    const { dates, kinds, people, module_id, unread } = this
    return {
      path: 'message/recently',
      data: {
        message_type: Number(kinds.selected?.value ?? 0),
        module_id,
        date_range: computeRelativeDateRange(textOf(dates.selected?.value)),
        op_code: people.codes[0],
        un_read: unread,
      },
    }
  }
}
