import { fireAppEvent } from '@/core/events'
import { currentSession } from '@/core/session'
import { ModuleEntryHandler, registerModuleHandler } from '@/bills/registry/module-handlers'
import { onAppStateChange } from '@/platform/app-state'
import { recentConversations } from './recent/recent-conversations'
import { messageSocket, MissedMessagesEvent } from './socket/message-socket'
import { times } from './times'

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
  currentSession().signal.addEventListener('abort', followSleep())
}

/** Whoever takes his phone in hand sees what is new before the connection has come back. */
function followSleep() {
  let pausedAt = Infinity
  return onAppStateChange((state) => {
    if (state === 'paused') pausedAt = Date.now()
    else if (Date.now() - pausedAt > times.sleep) fireAppEvent(new MissedMessagesEvent())
  })
}
