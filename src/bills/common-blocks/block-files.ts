/*
 * Gets the files and pictures of a record, of one of its rows or of a product, and turns each
 * answer of the server into an `AttachmentFile`. Attachments and product pictures come with
 * different field names, so each has its own parser; both leave the addresses to `addressesOf`.
 */
import { parseDateTimeValue } from '@/core/dates'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { AttachmentFile } from '@/ui/attachments/attachment-file'
import type { BillBlock } from '../model/bill'

/** What the server has of the files or pictures of a record, or of one of its rows. */
export async function loadBlockFiles(block: BillBlock, row?: JsonMap) {
  const { bill, kind, catalog_id } = block
  // A kind with a path of its own keeps product pictures; for these neither the bill nor its
  // catalogue is sent.
  if (kind.path) return loadProductPictures(kind.path, kind.query?.(block, row) ?? {})
  const isFiles = kind.look === 'files'
  const data = {
    module_id: bill.model.module.module_id,
    catalog_id,
    bill_id: bill.id,
    file_type: isFiles ? 1 : 2,
    is_third: !!row,
  }
  const answer = await bill.session.loadDataList('customize/attachment', { data })
  const files = answer.filter(isJsonMap).map(parseAttachmentFile)
  // The answer is narrowed down to the row by its guid, since the request names no row, only that
  // rows are meant.
  return row ? files.filter(({ rec_guid }) => rec_guid === textOf(row.recguid)) : files
}

/** The pictures of the product that a row of goods names, as the bill's module keeps them. */
export async function loadRowPictures({ productid, specid, specguid, _imageid }: JsonMap) {
  const data = {
    product_id: Number(productid ?? 0),
    spec_id: Number(specid ?? 0),
    spec_guid: textOf(specguid),
    image_id: Number(_imageid ?? 0),
  }
  // Without a product id of at least 1 and without a specification guid there is nothing to ask
  // for, so no request is made.
  if (data.product_id < 1 && !data.spec_guid) return []
  return loadProductPictures('product/module-image', data)
}

async function loadProductPictures(path: string, data: JsonMap) {
  const answer = await currentSession().loadDataList(path, { data })
  return answer.filter(isJsonMap).map(parseProductPicture)
}

export function parseAttachmentFile(row: JsonMap) {
  // Type 1 is a file; whatever else comes, also a missing type, counts as a picture.
  return new AttachmentFile(Number(row.type) === 1 ? 'file' : 'picture', {
    id: Number(row.id),
    catalog_id: Number(row.catalog_id ?? 0),
    name: textOf(row.name),
    suffix: textOf(row.suffix),
    remark: textOf(row.remark),
    rec_guid: textOf(row.rec_guid),
    size: Number(row.size ?? 0),
    created_by: textOf(row.created_by),
    edited_by: textOf(row.edited_by),
    file_date: parseDateTimeValue(row.file_date),
    edited_at: parseDateTimeValue(row.edited_at),
    default: row.default === true,
    catalog: textOf(row.catalog),
    ...addressesOf(row.guid, row.url, row.thumb_url),
  })
}

function parseProductPicture(row: JsonMap) {
  return new AttachmentFile('picture', {
    id: Number(row.productimageid),
    name: textOf(row.imagename),
    size: Number(row.imagesize ?? 0),
    file_date: parseDateTimeValue(row.filedate),
    ...addressesOf(row.imageguid, row.image ?? row.url, row.thumb ?? row.thumb_url),
  })
}

function addressesOf(guid: unknown, url: unknown, thumb: unknown) {
  // An empty path stays empty, and is not resolved into an address of the server itself.
  const address = (path: unknown) => textOf(path) && currentSession().resolveServerUrl(textOf(path))
  return { guid: textOf(guid), url: address(url), thumb_url: address(thumb) }
}
