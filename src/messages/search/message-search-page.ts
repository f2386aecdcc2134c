/*
 * Searches messages by text or by the conditions of one kind. Each menu entry hands its form to
 * searchMessages, which asks for conditions and starts the search with the kind and its
 * query_kind; the title takes its count from the same list that restart reloads.
 */
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { AreaSearchPage } from '@/bills/search/area-search-page'
import { MessageRows } from '../message-rows'
import { messageTypeNames, messageTypes } from '../system-message'

const ANY_MESSAGE = 90000

/** Each kind of message has its search form, though two share one. */
const forms = [
  { kind: messageTypes.system, name: 'system', query_kind: 90004 },
  { kind: messageTypes.approval, name: 'approval', query_kind: 90005 },
  { kind: messageTypes.announcement, name: 'announcement', query_kind: 90002 },
  { kind: messageTypes.remind, name: 'reminder', query_kind: 90004 },
]

/** The messages that contain a text, or those of one kind that meet the conditions of its search form. */
export class MessageSearchPage extends AreaSearchPage {
  /**
   * Passed as a function, so that the rows can read the search that is current when they call it.
   */
  readonly rows = new MessageRows(() => this.search.asked, this.signal)
  private form = forms[0]

  constructor() {
    super({ module_id: moduleIds.message, query_kind: ANY_MESSAGE, name: 'message' })
  }

  override get title() {
    const { countText } = this.rows.list
    return translateKey('public.message') + translateKey('common.search_result') + countText
  }

  override get searches() {
    return forms.map((form) => ({
      title: translateKey(`message.search_for_${form.name}_messages`),
      action: () => void this.searchMessages(form),
    }))
  }

  protected override restart() {
    return this.rows.list.restart()
  }

  async searchMessages(form = this.form) {
    if (!form) return
    const { kind, query_kind } = form
    const scheme = await this.askForConditions(query_kind, messageTypeNames[kind])
    if (!scheme) return
    // Remembered only once conditions are given: whoever cancels keeps the earlier form as the
    // default for a call without argument.
    this.form = form
    this.searchByConditions(scheme, { message_type: kind, query_kind })
  }
}
