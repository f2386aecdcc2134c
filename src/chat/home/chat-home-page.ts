import { Page } from '@/ui/page'
import { AddressBook } from '../address-book/address-book'
import { chatDirectory } from '../directory/directory'
import { recentConversations } from '../recent/recent-conversations'

export type ChatHomeTab = 'conversations' | 'address_book' | 'groups'

export class ChatHomePage extends Page {
  tab: ChatHomeTab = 'conversations'
  readonly directory = chatDirectory()
  readonly addressBook = new AddressBook(this.directory)

  /** Who can be written to may not have come yet: then that is asked for again. */
  choose(tab: ChatHomeTab) {
    this.tab = tab
    if (tab !== 'conversations' && !this.directory.users.length) void this.start()
  }

  protected override load() {
    // Nobody tells this device what the user has read or written on another one.
    void recentConversations().follow()
    return this.directory.loadChatDirectory()
  }
}
