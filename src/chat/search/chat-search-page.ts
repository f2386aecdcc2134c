/*
 * Searches chat messages by text and shows them in a paged list whose rows open the conversation
 * they belong to. Submitting a text stores it and restarts the list, which fetches rows through
 * its query callback; that callback keeps asking the server until the page is full or nothing
 * older comes. The id of the last row held is the cursor for the next request, so rows have to
 * stay in descending order of id.
 */
import { parseDateTimeValue } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import { chatPreviewText } from '@/ui/mark-up/mark-up'
import { Page } from '@/ui/page'
import { contactName, listIn, type ChatContact } from '../directory/contacts'
import { chatDirectory } from '../directory/directory'
import { openConversation } from '../recent/recent-conversations'

interface FoundMessage {
  id: number
  name: string
  preview: string
  sentAt: Date | undefined
  /** Undefined for somebody who has left since. */
  contact: ChatContact | undefined
}

/** Finds messages by their text, the newest first. */
export class ChatSearchPage extends Page {
  searchText = ''
  private readonly session = currentSession()
  private readonly directory = chatDirectory()

  readonly list = new PagedRows<FoundMessage>({
    rowKey: ({ id }) => id,
    pageSize: 10,
    query: (page) => this.searchChatMessages(page),
    open: ({ contact }) => contact && openConversation(contact),
  })

  submitChatSearch(text: string) {
    this.searchText = text
    return this.list.restart()
  }

  /** A full page, unless nothing older is left: an answer may hold fewer than were asked for. */
  private async searchChatMessages({ rows, size, signal }: PageRequest<FoundMessage>) {
    // Read once, so that all requests for this page use the same text even if another is submitted
    // meanwhile.
    const filter = this.searchText
    if (!filter) return []
    // The messages name their people themselves.
    await this.directory.loadChatDirectory().catch(debugLog)
    const found: FoundMessage[] = []
    while (found.length < size) {
      // The lowest id so far, from this page's finds or else from earlier pages, and 0 when there
      // are no rows yet. After ids 9 and 7 the next request carries 7.
      const last_id = (found.at(-1) ?? rows.at(-1))?.id ?? 0
      const data = { filter, count: size, user_code: null, last_id }
      const answer = await this.session.loadData('chat/search', { data, signal })
      // Dropping ids that are not below the cursor prevents repeated rows and lets the loop end
      // when an answer brings only known messages.
      const older = listIn(answer, 'messages')
        .map((record) => this.parseChatSearchItem(record))
        .filter(({ id }) => !last_id || id < last_id)
      if (!older.length) break
      found.push(...older.toSorted((a, b) => b.id - a.id))
    }
    // May be longer than the page: each request asks for the full size, so 6 finds followed by 10
    // make 16.
    return found
  }

  private parseChatSearchItem(record: JsonMap): FoundMessage {
    const group_id = Number(record.group_id ?? 0)
    const isOwn = equalsIgnoringCase(textOf(record.send_from), this.session.userName)
    const partner = isOwn ? 'send_to' : 'send_from'
    const contact =
      group_id > 0
        ? this.directory.findChatGroupById(group_id)
        : this.directory.findChatUserByCode(textOf(record[partner]))
    // Used when the directory does not know the partner or group; the message then still shows the
    // name it carries.
    const name = textOf(record[group_id > 0 ? 'group_name' : `${partner}_name`])
    return {
      id: Number(record.id),
      name: contact ? contactName(contact) : name,
      preview: chatPreviewText(textOf(record.content)),
      sentAt: parseDateTimeValue(record.created_at),
      contact,
    }
  }
}
