import { formatDateTimeText } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import type { UploadedFile } from '@/core/transfers/uploads'
import { AttachmentFile, type AttachmentKind } from '@/ui/attachments/attachment-file'

/** Since the bill was loaded. `dropped`: added and removed again, so that the server never hears of it. */
export type FileEditState = 'unchanged' | 'added' | 'changed' | 'removed' | 'dropped'

/** A file of a bill. What is done to it goes to the server when the bill is saved. */
export class BillFile extends AttachmentFile {
  editState: FileEditState = 'unchanged'
  catalog_id: number | undefined
  /** The row of a part that it belongs to. */
  rec_guid: string | undefined
  default = false
  /** The name of its directory; empty: in none. */
  catalog = ''
  /** Whether a save has sent it without an answer, so that the server may have it. */
  mayBeStored = false
  /** The file that this one is a copy of. */
  source: JsonMap | undefined

  constructor(kind: AttachmentKind, values: Partial<BillFile> = {}) {
    super(kind)
    Object.assign(this, values)
  }

  /** A copy gets a guid of its own only from the server. */
  override get key() {
    return this.guid || textOf(this.source?.guid) || super.key
  }

  /** Whether that file is this one, which the server may have by now: under another guid, if it is a copy. */
  isSameAs(file: BillFile) {
    if (file.key === this.key) return true
    // Two copies come from different files: photos often have one name.
    if (this.source && file.source) return false
    const isLike = file.name === this.name && file.size === this.size
    const isGuidUnknown = !this.guid || (this.mayBeStored && !file.guid)
    return isGuidUnknown && isLike && textOf(file.rec_guid) === textOf(this.rec_guid)
  }

  /** The next save takes it there, also when the server had no more than its name before. */
  override applyUploadResult(uploaded: UploadedFile) {
    this.editState = 'added'
    super.applyUploadResult(uploaded)
  }

  /** What the server has is deleted there by the next save. */
  override markAttachmentRemoved() {
    const { guid, name, size, mayBeStored } = this
    if (this.editState === 'added' && !mayBeStored) this.editState = 'dropped'
    else if (this.editState !== 'dropped') this.editState = 'removed'
    super.markAttachmentRemoved()
    // Nothing else tells yet which one it is there.
    if (mayBeStored) Object.assign(this, { guid, name, size })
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
