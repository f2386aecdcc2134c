import { markRaw } from 'vue'
import { onAppEvent } from '@/core/events'
import { textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { once } from '@/core/once'
import { perSession, type UserSession } from '@/core/session'
import { localizeServerText } from '@/core/translations'
import type { OrganizationUnit } from '@/dict/users/organization'
import { MissedMessagesEvent } from '../socket/message-socket'
import { SocketMessage } from '../socket/socket-message'
import { persist } from '../times'
import {
  contactKey,
  listIn,
  parseChatGroup,
  parseChatUser,
  parseGroupMember,
  parseOrganizationNode,
  type ChatContact,
  type ChatGroup,
  type ChatUser,
} from './contacts'

/** Everybody and every group that the user can write to, and who is there. */
export class ChatDirectory extends Model {
  organizations: readonly OrganizationUnit[] = []
  users: readonly ChatUser[] = []
  groups: readonly ChatGroup[] = []
  /** The codes of those who are online, in lower case. */
  private online = new Set<string>()
  private loaded = false
  /** Whom it doesn't know though it was loaded for them: they have left. */
  private readonly strangers = new Set<string>()

  constructor(private readonly session: UserSession) {
    super()
    const stops = [
      onAppEvent(SocketMessage, (message) => this.followPresence(message)),
      // Logins and logouts in between were told to nobody.
      onAppEvent(MissedMessagesEvent, () =>
        persist(
          () => this.loadChatDirectory({ force: true }),
          () => session.ended,
        ),
      ),
    ]
    session.signal.addEventListener('abort', () => stops.forEach((stop) => stop()))
  }

  /** Whoever asks while it is being loaded waits for the same answer. */
  async loadChatDirectory({ force = false } = {}) {
    if (this.loaded && !force) return
    await this.load()
  }

  async loadGroupProfile({ id }: ChatGroup) {
    const data = { group_id: id }
    const answer = await this.session.loadData('chat/group-profile', { data })
    const members = listIn(answer, 'members')
    for (const member of members) this.notePresence(member)
    return members.map(parseGroupMember)
  }

  isOnline(code: string) {
    return this.online.has(code.toLowerCase())
  }

  findChatUserByCode(code: string) {
    const wanted = code.toLowerCase()
    return wanted ? this.users.find((user) => user.code.toLowerCase() === wanted) : undefined
  }

  findChatGroupById(id: number) {
    return this.groups.find((group) => group.id === id)
  }

  /** Whom an entry of the server is about: also somebody who has left since, or a group that is gone. */
  findConversationContact(entry: JsonMap): ChatContact | undefined {
    const contact = parseContact(entry)
    return contact && (this.findKnown(contact) ?? contact)
  }

  /** Somebody may have come, or a group been made, since it was loaded. */
  async getToKnow(entries: readonly JsonMap[]) {
    const unknown = entries
      .flatMap((entry) => parseContact(entry) ?? [])
      .filter((contact) => !this.findKnown(contact) && !this.strangers.has(contactKey(contact)))
    if (!unknown.length) return
    await this.loadChatDirectory({ force: true })
    for (const contact of unknown) this.strangers.add(contactKey(contact))
  }

  private findKnown(contact: ChatContact) {
    if (contact.type === 'group') return this.findChatGroupById(contact.id)
    return this.findChatUserByCode(contact.code)
  }

  /** The department with all above it. */
  organizationPath(nodeId: number): string {
    const path: string[] = []
    const nodes = new Map(this.organizations.map((node) => [node.id, node]))
    let node = nodes.get(nodeId)
    // Each node once: a wrong parent must not lead in a circle.
    while (node) {
      path.unshift(localizeServerText(node.name))
      nodes.delete(node.id)
      node = nodes.get(node.parentId)
    }
    return path.join('\\')
  }

  private readonly load = once(async () => {
    const ask = (contact_type: number) =>
      this.session.loadData('chat/contacts', { data: { contact_type } })
    const [people, talks] = await Promise.all([ask(0), ask(1)])
    if (!people) return
    const contacts = listIn(people, 'contacts')
    if (Array.isArray(people.organizes)) {
      this.organizations = markRaw(listIn(people, 'organizes').flatMap(parseOrganizationNode))
    }
    this.users = markRaw(contacts.map(parseChatUser))
    this.groups = markRaw(listIn(talks, 'groups').map(parseChatGroup))
    this.online.clear()
    for (const contact of contacts) this.notePresence(contact)
    this.loaded = true
  })

  private notePresence({ code, online_status }: JsonMap) {
    if (typeof online_status === 'boolean') this.setOnline(textOf(code), online_status)
  }

  private setOnline(code: string, isOnline: boolean) {
    if (isOnline) this.online.add(code.toLowerCase())
    else this.online.delete(code.toLowerCase())
  }

  private followPresence({ kind, from_user }: SocketMessage) {
    if (kind !== 'mt_Message_Login' && kind !== 'mt_Message_Logout') return
    for (const code of from_user.split(',')) this.setOnline(code, kind === 'mt_Message_Login')
  }
}

/** Nothing for what is neither a user nor a group. */
function parseContact(entry: JsonMap): ChatContact | undefined {
  if (entry.contact_type === 1) return parseChatGroup(entry)
  const user = entry.contact_type === 0 ? parseChatUser(entry) : undefined
  return user?.code ? user : undefined
}

export const chatDirectory = perSession((session) => new ChatDirectory(session))
