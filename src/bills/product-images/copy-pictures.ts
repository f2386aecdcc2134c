import { debugLog } from '@/core/log'
import { getPictureCopy } from '@/core/transfers/pictures'
import { translateKey } from '@/core/translations'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { readNamedFile } from '@/platform/open-file'
import { showErrorToast } from '@/ui/overlay'
import { uploadFiles } from '../attachments/uploads'
import type { BillBlock } from '../model/bill-block'
import { loadPictures } from './pictures-part'
import { ProductPicture } from './product-picture'

/** A row of a part and its copy, in the same bill or in another one. */
export interface RowCopy {
  from: RecordRowModel
  to: RecordRowModel
}

/** Pictures of goods without a product belong to one row only: they are sent once more for its copy. */
export async function copyGoodsPictures(
  from: BillBlock,
  to: BillBlock,
  copies: readonly RowCopy[],
) {
  const [source, target] = [from.pictures, to.pictures]
  if (!source || !target) return
  const free = copies.filter(({ from: { data } }) => !Number(data.productid) && data.specguid)
  const found = await Promise.all(free.map((copy) => readPictures(source, copy)))
  const uploads = found.flat()
  if (uploads.length) await uploadFiles(target, uploads)
}

async function readPictures(source: BillBlock, { from, to }: RowCopy) {
  try {
    await loadPictures(source, from.data)
    const pictures = source.filesOf(from.data).filter((file) => file instanceof ProductPicture)
    const rec_guid = source.guidOf(to.data)
    return await Promise.all(pictures.map((picture) => readPicture(picture, to, rec_guid)))
  } catch (error) {
    debugLog('copyGoodsPictures: ', error)
    showErrorToast(translateKey('common.file_download_error'))
    return []
  }
}

async function readPicture(picture: ProductPicture, { data }: RecordRowModel, rec_guid: string) {
  const { url: address, name, imagetype, isdefault, memo, sortid } = picture
  const path = await getPictureCopy({ address, name })
  if (!path) throw new Error(`there is no picture ${name}`)
  const recguid = String(data.specguid)
  const onUploaded = ({ url }: { url: string }) => {
    if (isdefault === '1') data.__product_image_url = url
  }
  const values = { imagetype, isdefault, memo, sortid, recguid, rec_guid, onUploaded }
  return { file: await readNamedFile('storage', path), create: () => new ProductPicture(values) }
}
