import { Page } from '@/ui/page'
import { AddressBook } from '../address-book/address-book'
import { chatDirectory } from '../directory/directory'

export type ChatHomeTab = 'conversations' | 'address_book' | 'groups'

export class ChatHomePage extends Page {
  tab: ChatHomeTab = 'conversations'
  readonly directory = chatDirectory()
  readonly addressBook = new AddressBook(this.directory)

  protected override load() {
    return this.directory.loadChatDirectory()
  }
}
