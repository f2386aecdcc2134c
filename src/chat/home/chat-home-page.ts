import { Page } from '@/ui/page'
import { AddressBook } from '../address-book/address-book'
import { chatDirectory } from '../directory/directory'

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
    return this.directory.loadChatDirectory()
  }
}
