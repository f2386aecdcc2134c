import { textOf } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { UploadedFile } from '@/core/transfers/uploads'

export type AttachmentKind = 'file' | 'picture'

/** What an upload of a file says that it belongs to. */
export const uploadKinds: Readonly<Record<AttachmentKind, number>> = { file: 1, picture: 2 }

/** A file as lists and viewers show it. There is one as long as it has an `url`. */
export class AttachmentFile extends Model {
  /** The server's; undefined for a new file. */
  id: number | undefined
  guid = ''
  url = ''
  thumb_url = ''
  name = ''
  suffix = ''
  remark = ''
  /** In bytes. */
  size = 0
  file_date: Date | undefined
  edited_at: Date | undefined
  created_by = ''
  edited_by = ''
  onUploaded: ((attachment: AttachmentFile) => void) | undefined
  onRemoved: ((attachment: AttachmentFile) => void) | undefined

  constructor(
    readonly kind: AttachmentKind,
    values: Partial<AttachmentFile> = {},
  ) {
    super()
    Object.assign(this, values)
  }

  /** Tells it apart from others. Servers need not tell the guids of files that they have. */
  get key() {
    return this.guid || textOf(this.id)
  }

  get uploadKind() {
    return uploadKinds[this.kind]
  }

  applyUploadResult(uploaded: UploadedFile) {
    const now = new Date()
    this.name = uploaded.name
    this.url = currentSession().resolveServerUrl(uploaded.url)
    this.thumb_url = currentSession().resolveServerUrl(uploaded.thumb_url || uploaded.url)
    this.size = uploaded.size
    this.guid = uploaded.guid || newDatedGuid()
    this.suffix = uploaded.suffix
    this.created_by = this.edited_by = currentSession().userName
    this.file_date = this.edited_at = now
    this.onUploaded?.(this)
  }

  /** Empties it. */
  markAttachmentRemoved() {
    this.url = this.thumb_url = this.guid = this.name = this.suffix = ''
    this.created_by = this.edited_by = ''
    this.file_date = this.edited_at = undefined
    this.size = 0
    this.onRemoved?.(this)
  }
}

export function isImageFileName(name: string) {
  return /\.(bmp|jpe?g|png|gif)$/i.test(name)
}
