import { AttachmentFile } from '@/ui/attachments/attachment-file'
import type { FormField } from '../../record/form-field'

const attachments = new WeakMap<FormField, AttachmentFile>()

/** The file of a field, which itself keeps only the guid. */
export function attachmentOf(field: FormField) {
  const known = attachments.get(field)
  if (known) return known
  const attachment = new AttachmentFile('file', {
    onUploaded: ({ guid }) => field.enterValue(guid),
    onRemoved: () => field.enterValue(undefined),
  })
  attachments.set(field, attachment)
  return attachment
}
