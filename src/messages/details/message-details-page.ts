import { currentSession } from '@/core/session'
import { parseAttachmentFile } from '@/bills/attachments/stored-files'
import type { AttachmentFile } from '@/ui/attachments/attachment-file'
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
    if (!this.hasFiles) return
    const data = toMessageKey(this.message)
    const { signal } = this
    const answer = await currentSession().loadDataList('message/attachment', { data, signal })
    this.files = answer.map(parseAttachmentFile)
  }
}
