import { formatDateTimeText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { UploadedFile } from '@/core/transfers/uploads'

export type AttachmentKind = 'file' | 'picture'

/** Since the bill was loaded. `dropped`: added and removed again, so that the server never hears of it. */
export type AttachmentEditState = 'unchanged' | 'added' | 'changed' | 'removed' | 'dropped'

/** One file of a bill or a field. It holds one as long as it has an `url`. */
export class AttachmentFile extends Model {
  /** The server's; undefined for a new file. */
  id: number | undefined
  editState: AttachmentEditState = 'unchanged'
  catalog_id: number | undefined
  guid = ''
  url = ''
  thumb_url = ''
  name = ''
  suffix = ''
  remark = ''
  rec_guid: string | undefined
  /** In bytes. */
  size = 0
  file_date: Date | undefined
  edited_at: Date | undefined
  created_by = ''
  edited_by = ''
  default = false
  /** The name of its directory; empty: in none. */
  catalog = ''
  /** The file that this one is a copy of. */
  source: JsonMap | undefined
  onUploaded: ((attachment: AttachmentFile) => void) | undefined
  onRemoved: ((attachment: AttachmentFile) => void) | undefined

  constructor(
    readonly kind: AttachmentKind,
    values: Partial<AttachmentFile> = {},
  ) {
    super()
    Object.assign(this, values)
  }

  /** Tells it apart from others. A copy gets a guid of its own only from the server. */
  get key() {
    return this.guid || textOf(this.source?.guid)
  }

  /** What an upload of its file says that it belongs to; also the "file_type" of a saved one. */
  get uploadKind(): number {
    return this.kind === 'file' ? 1 : 2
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

  /** Empties it. What the server has is deleted there by the next save. */
  markAttachmentRemoved() {
    if (this.editState === 'added') this.editState = 'dropped'
    else if (this.editState !== 'dropped') this.editState = 'removed'
    this.url = this.thumb_url = this.guid = this.name = this.suffix = ''
    this.created_by = this.edited_by = ''
    this.file_date = this.edited_at = undefined
    this.size = 0
    this.onRemoved?.(this)
  }

  /** What a save sends. */
  attachmentToMap(): JsonMap {
    if (this.editState === 'removed') return { id: this.id }
    const { guid, name, suffix, remark, size, created_by, edited_by, catalog } = this
    return {
      id: this.id ?? null,
      catalog_id: this.catalog_id ?? null,
      guid,
      type: this.kind === 'file' ? 1 : 0,
      name,
      suffix,
      remark,
      rec_guid: this.rec_guid ?? null,
      size,
      created_by,
      edited_by,
      file_date: formatDateTimeText(this.file_date) || null,
      edited_at: formatDateTimeText(this.edited_at) || null,
      default: this.default,
      catalog,
      source: this.source ?? null,
    }
  }
}

export function isImageFileName(name: string) {
  return /\.(bmp|jpe?g|png|gif)$/i.test(name)
}
