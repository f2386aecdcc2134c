import type { JsonMap } from '@/core/json'
import { BillFile } from '../attachments/bill-file'
import { readDesktopFile } from '../attachments/stored-files'
import type { BillBlock } from '../model/bill'

/** A copy of a file of another record, which the server makes when the bill is saved. */
export const parseDesktopAttachmentFile = (row: JsonMap, { kind, catalog_id }: BillBlock) =>
  new BillFile(kind.look === 'pictures' ? 'picture' : 'file', {
    editState: 'added',
    catalog_id,
    ...readDesktopFile(row),
    source: { file_type: row.filetype, guid: row.fileguid },
  })
