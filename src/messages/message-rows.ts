/*
 * Feeds a paged list with system messages and carries out what the user does to them: opening,
 * marking and deleting, singly or for a selection. The server is told first; the rows then change
 * through the MessagesChanged event and not in the methods that made the request. Because every
 * instance listens for that event, a change made in one list also reaches another that shows the
 * same message. The owner supplies the query and the signal that ends the listening.
 */
import { fireAppEvent, onAppEvent } from '@/core/events'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { queryPage, type ListQuery } from '@/ui/lists/list-query'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { showInfoToast, showSuccessToast } from '@/ui/overlay'
import { tryOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import {
  markMessages,
  MessagesChanged,
  parseSystemMessage,
  toMessageKey,
  type SystemMessage,
} from './system-message'

/** The messages of a list, and what one can do with them there. */
export class MessageRows {
  readonly list: PagedRows<SystemMessage> = new PagedRows<SystemMessage>({
    // What is told to everybody may have no id for this user.
    rowKey: ({ id, message_id }) => `${id} ${message_id}`,
    query: (request) => this.loadSystemMessages(request),
    // A message that has been read no longer fits a query for unread ones. Without un_read,
    // reading takes nothing out of the list.
    findLeft: (messages) =>
      this.query(this.list.askedAt)?.data.un_read ? messages.filter(({ is_read }) => is_read) : [],
    open: (message) => this.openSystemMessage(message),
    rowActions: (message) => this.actionsOf(message),
    batchActions: () => [
      {
        title: translateKey('message.mark_read'),
        action: () => void this.markSelectedMessagesRead(),
      },
    ],
  })
  private readonly session = currentSession()

  /** `query` answers nothing as long as nothing is asked. `signal`: ends with the page that shows them. */
  constructor(
    private readonly query: (askedAt: Date) => ListQuery | undefined,
    signal: AbortSignal,
  ) {
    const stop = onAppEvent(MessagesChanged, (event) => this.follow(event))
    // Without this the event source would go on calling follow for a list whose page is gone.
    signal.addEventListener('abort', stop)
  }

  /** Each page begins below the oldest message that is there. */
  private async loadSystemMessages(page: PageRequest<SystemMessage>) {
    const query = this.query(page.askedAt)
    if (!query) return []
    // Paging goes by message_id, since id may be missing.
    const answer = await queryPage(this.session, query, page, ({ message_id }) => message_id)
    return answer.map(parseSystemMessage)
  }

  private async openSystemMessage(message: SystemMessage) {
    await pages.push('/message/view', message)
    // Comes after the push has resolved, so a push that rejects leaves the message unread. One
    // already read sends no request.
    if (!message.is_read) await this.markRead([message], true)
  }

  private actionsOf(message: SystemMessage): SwipeAction[] {
    const { is_read } = message
    return [
      {
        title: translateKey('public.delete'),
        dangerous: true,
        confirmText: translateKey('public.confirm_deletion'),
        action: () => this.deleteSystemMessage(message),
      },
      {
        title: translateKey(is_read ? 'message.mark_unread' : 'message.mark_read'),
        // The opposite of the state the row had when its actions were built.
        action: () => this.markRead([message], !is_read),
      },
    ]
  }

  private async deleteSystemMessage(message: SystemMessage) {
    const data = { messages: [toMessageKey(message)] }
    if (!(await tryOperation(() => this.session.postForResult('message/delete', data)))) return
    // Reached only when the server has agreed. This list drops its own row through the same event,
    // in follow.
    fireAppEvent(new MessagesChanged([message], 'deleted'))
  }

  private async markSelectedMessagesRead() {
    const { selectedRows, selection } = this.list
    if (!selectedRows.length) return showInfoToast(translateKey('common.dict_hint_text'))
    // A failure leaves the selection and its mode as they are, so the user can try again.
    if (!(await this.markRead(selectedRows, true))) return
    selection.exitMultiSelectMode()
    showSuccessToast(`${translateKey('message.operation_complete')}!`)
  }

  private markRead(messages: readonly SystemMessage[], is_read: boolean) {
    // Changes no row here; the result tells the caller whether it went through.
    return tryOperation(() => markMessages(this.session, messages, is_read))
  }

  private follow({ messages, change }: MessagesChanged) {
    const { list } = this
    if (change === 'deleted') return list.removeRows(messages.map(list.rowKey))
    for (const message of messages) {
      // The message may not be among the rows loaded here, and is then passed over.
      const row = list.findRow(list.rowKey(message))
      // Puts a copy in place, so an object that someone still holds keeps its old is_read.
      // "deleted" has returned above, which leaves false to mean "unread".
      if (row) list.putRow({ ...row, is_read: change === 'read' })
    }
  }
}
