/*
 * Decides which page a message leads to: a notification opens either one record or the unread
 * ones, and a record is marked as read after its page has been pushed. Loading the module
 * registers the handler.
 */
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import {
  ModuleEntryHandler,
  registerModuleHandler,
  type PushPayload,
} from '@/bills/registry/module-handlers'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'

/** What a push message points to: one message, or that there are unread ones. */
const ONE_MESSAGE = 0
const UNREAD_MESSAGES = 1002

class MessageModuleHandler extends ModuleEntryHandler {
  override async openTodoItem() {
    await pages.push('/message', { unread: true })
  }

  override async openNotification({ id, type }: PushPayload) {
    // A payload without id and type reads as 0 for both, so it matches ONE_MESSAGE and is stopped
    // by the id check.
    if (type === ONE_MESSAGE && id > 0) await this.openRecord(id)
    else if (type === UNREAD_MESSAGES) await this.openTodoItem()
  }

  override async openRecord(id: number) {
    const { loadSystemMessage, markMessages } = await import('./system-message')
    const session = currentSession()
    const message = await waitForResult(({ signal }) => loadSystemMessage(session, id, signal))
    if (!message) return
    await pages.push('/message/view', message)
    if (!message.is_read) await markMessages(session, [message], true)
  }
}

registerModuleHandler(moduleIds.message, new MessageModuleHandler())
