/*
 * Loads the attached files of an announcement for its details page, and opens the record that a
 * message links to. The page asks for the files when it loads, while openMessageLink stands apart
 * from it and depends on the user's rights and the module handlers.
 */
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { parseAttachmentFile } from '@/bills/attachments/stored-files'
import {
  getPermittedModuleHandler,
  hasModuleRight,
  openLinkedRecord,
  splitModuleId,
} from '@/bills/registry/module-handlers'
import type { AttachmentFile } from '@/ui/attachments/attachment-file'
import type { ChatLinkTarget } from '@/ui/mark-up/mark-up'
import { showInfoToast } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { toMessageKey, type SystemMessage } from '../system-message'

/** One message; announcements come with files. */
export class MessageDetailsPage extends Page {
  files: readonly AttachmentFile[] = []

  constructor(private readonly message: SystemMessage) {
    super()
  }

  get hasFiles() {
    return this.message.message_type === 'announcement'
  }

  protected override async load() {
    // Other kinds send no request and keep the empty list.
    if (!this.hasFiles) return
    const data = toMessageKey(this.message)
    const { signal } = this
    const answer = await currentSession().loadDataList('message/attachment', { data, signal })
    this.files = answer.map((row) => parseAttachmentFile(row, 'file'))
  }
}

/** Opens what a message speaks of. The records of a module that the user may not use stay closed without a word. */
export async function openMessageLink(target: Omit<ChatLinkTarget, 'title'>) {
  const { module_id } = splitModuleId(target.module_id)
  // Checked before the handler, so that a missing right stays silent while a permitted module
  // without a handler gets the notice below. The check takes the split id, but the whole target
  // goes on to openLinkedRecord.
  if (!hasModuleRight(currentSession(), module_id)) return
  debugLog('openMessageLink: ', target)
  if (getPermittedModuleHandler(module_id)) return openLinkedRecord(target)
  const texts = ['message.the_function_is_not_open_yet', 'message.so_stay_tuned']
  showInfoToast(`${texts.map((key) => translateKey(key)).join(', ')}!`)
}
