import type { JsonMap } from '@/core/json'
import { BillFile } from '../model/bill-file'
import { readDesktopFile } from '../attachments/stored-files'
import type { BillBlock } from '../model/bill-block'

/** A copy of a file of another record, which the server makes when the bill is saved. */
export const parseDesktopAttachmentFile = (row: JsonMap, { type, catalog_id }: BillBlock) =>
  new BillFile(type.fileKind ?? 'file', {
    editState: 'added',
    id: 0,
    catalog_id,
    ...readDesktopFile(row),
    source: { file_type: row.filetype, guid: row.fileguid },
  })
