/*
 * Turns the loosely typed maps of the server's answers into users, groups, group members and
 * organization units, and gives contacts a key and a display name. The parsers fill missing fields
 * with defaults instead of failing, so the directory can map whole lists through them. The type
 * field, set here, tells the two kinds of contact apart wherever a contact is handled later.
 */
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { locale } from '@/core/translations'
import type { OrganizationUnit } from '@/dict/users/organization'

export interface ChatUser {
  type: 'user'
  id: number
  code: string
  name: string
  /** The English name. */
  e_name: string
  avatar: string
  /** Of his department. */
  organize_id: number
}

export interface ChatGroup {
  type: 'group'
  id: number
  name: string
  /** The code of the user who made it. */
  created_by: string
  announcement: string
}

/** Whom one can write to. */
export type ChatContact = ChatUser | ChatGroup

export interface ChatGroupMember extends Pick<ChatUser, 'code' | 'name' | 'avatar'> {
  department: string
}

export function contactKey(contact: ChatContact) {
  // The prefix keeps group 7 ("group 7") apart from a user with the code "7" ("user 7"); codes
  // that differ only in case share one key.
  return contact.type === 'group' ? `group ${contact.id}` : `user ${contact.code.toLowerCase()}`
}

export function contactName(contact: Pick<ChatUser, 'name'> & { e_name?: string }) {
  // An empty English name falls through to the ordinary one.
  return (locale.languageCode === 'en' && contact.e_name) || contact.name
}

export function parseChatUser(map: JsonMap): ChatUser {
  const code = textOf(map.code)
  return {
    type: 'user',
    id: Number(map.id ?? 0),
    code,
    name: textOf(map.name) || code,
    e_name: textOf(map.e_name),
    avatar: textOf(map.avatar),
    organize_id: Number(map.organize_id ?? 0),
  }
}

export function parseChatGroup(map: JsonMap): ChatGroup {
  return {
    type: 'group',
    id: Number(map.id ?? 0),
    name: textOf(map.name),
    created_by: textOf(map.created_by),
    announcement: textOf(map.announcement),
  }
}

export function parseGroupMember(map: JsonMap): ChatGroupMember {
  const { code, name, avatar } = parseChatUser(map)
  return { code, name, avatar, department: textOf(map.department) }
}

/** Nothing for what is neither a company nor a department. */
export function parseOrganizationNode(map: JsonMap): OrganizationUnit[] {
  // Type 0 gives a company, 1 a department; a missing type becomes -1, which finds nothing, and
  // the empty list then vanishes in the caller's flatMap.
  const kind = (['company', 'department'] as const)[Number(map.organize_type ?? -1)]
  if (!kind) return []
  return [
    {
      id: Number(map.id ?? 0),
      parentId: Number(map.parent_id ?? 0),
      kind,
      name: textOf(map.organize_name),
    },
  ]
}

/** The objects of a list that an answer holds under a name. */
export function listIn(answer: JsonMap | undefined, name: string): JsonMap[] {
  return listMaps(answer?.[name])
}
