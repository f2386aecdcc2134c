/*
 * Shows a group's members with their names and presence, and leads from a member to a
 * conversation. Loading the profile also notes the members' presence in the session's shared
 * directory, which isOnline reads afterwards.
 */
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { Page } from '@/ui/page'
import { contactName, type ChatGroup, type ChatGroupMember } from '../directory/contacts'
import { chatDirectory } from '../directory/directory'
import { openConversation } from '../recent/recent-conversations'

export class ChatGroupInfoPage extends Page {
  members: ChatGroupMember[] = []
  private readonly directory = chatDirectory()

  constructor(readonly group: ChatGroup) {
    super()
  }

  get isOwn() {
    return equalsIgnoringCase(this.group.created_by, currentSession().userName)
  }

  get failure() {
    return `${translateKey('chat.material_acquisition_failed')}(${this.loadError})`
  }

  isOnline({ code }: ChatGroupMember) {
    return this.directory.isOnline(code)
  }

  nameOf(member: ChatGroupMember) {
    // A member carries no English name, so the directory's user comes first; the member's own name
    // serves for those whom the directory doesn't know.
    return contactName(this.directory.findChatUserByCode(member.code) ?? member)
  }

  /** Somebody who has left the company since cannot be written to. */
  async openMemberConversation({ code }: ChatGroupMember) {
    const user = this.directory.findChatUserByCode(code)
    if (user) await openConversation(user)
  }

  protected override async load() {
    this.members = await this.directory.loadGroupProfile(this.group)
  }
}
