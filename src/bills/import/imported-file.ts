import { parseDateTimeValue } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { BillFile } from '../attachments/bill-file'
import type { BillBlock } from '../model/bill'

/** A copy of a file of another record, which the server makes when the bill is saved. */
export function parseDesktopAttachmentFile(row: JsonMap, { kind, catalog_id, bill }: BillBlock) {
  const { filetype, fileguid, url, thumb_url } = row
  const place = `${textOf(filetype)}/${textOf(fileguid)}`
  const address = (known: unknown, folder: string) =>
    bill.session.resolveServerUrl(textOf(known) || `/file/${folder}/${place}`)
  return new BillFile(kind.look === 'pictures' ? 'picture' : 'file', {
    editState: 'added',
    catalog_id,
    url: address(url, 'download'),
    thumb_url: address(thumb_url, 'thumb'),
    name: textOf(row.filename),
    suffix: textOf(row.filesuffix),
    remark: textOf(row.remark),
    size: Number(row.filesize ?? 0),
    file_date: parseDateTimeValue(row.filedate),
    edited_at: parseDateTimeValue(row.editdate),
    created_by: textOf(row.opcode),
    edited_by: textOf(row.editcode),
    default: textOf(row.isdefault) === '1',
    catalog: textOf(row.catalog),
    source: { file_type: filetype, guid: fileguid },
  })
}
