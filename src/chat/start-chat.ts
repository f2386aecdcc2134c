import { ModuleEntryHandler, registerModuleHandler } from '@/modules/registry/module-handlers'
import { recentConversations } from './recent/recent-conversations'
import { messageSocket } from './socket/message-socket'

export const CHAT = -2

class ChatModuleHandler extends ModuleEntryHandler {
  override get newsCount() {
    return recentConversations().totalUnreadCount
  }
}

registerModuleHandler(CHAT, new ChatModuleHandler())

/** Runs each time somebody has signed in. */
export function startChat() {
  // They load as soon as there is a connection.
  recentConversations()
  void messageSocket().connectMessageSocket()
}
