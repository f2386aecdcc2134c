import { debugLog } from '@/core/log'
import { getPictureCopy } from '@/core/transfers/pictures'
import { translateKey } from '@/core/translations'
import type { JsonMap } from '@/core/json'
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

/** Pictures that goods have in one bill only are sent once more for their copies. */
export async function copyGoodsPictures(
  from: BillBlock,
  to: BillBlock,
  copies: readonly RowCopy[],
) {
  const [source, target] = [from.pictures, to.pictures]
  if (!source || !target) return
  const pictured = copies.filter(({ from: { data } }) => mayHaveOwn(source, data))
  const found = await Promise.all(pictured.map((copy) => readPictures(source, copy)))
  const uploads = found.flat()
  if (uploads.length) await uploadFiles(target, uploads)
}

function mayHaveOwn(source: BillBlock, data: JsonMap) {
  const mayBeStored = !Number(data.productid) || !!Number(data._imageid)
  return !!data.specguid && (mayBeStored || ownPictures(source, data).length > 0)
}

const ownPictures = (source: BillBlock, data: JsonMap) =>
  source
    .filesOf(data)
    .filter((file) => file instanceof ProductPicture)
    // The others of a product show with its goods in any bill.
    .filter(({ imagetype }) => !Number(data.productid) || imagetype < 0)

async function readPictures(source: BillBlock, { from, to }: RowCopy) {
  try {
    await loadPictures(source, from.data)
    const pictures = ownPictures(source, from.data)
    // By this the server would give those of the first row.
    if (pictures.length) to.data._imageid = undefined
    const rec_guid = source.guidOf(to.data)
    return await Promise.all(pictures.map((picture) => readPicture(picture, to, rec_guid)))
  } catch (error) {
    debugLog('copyGoodsPictures: ', error)
    showErrorToast(translateKey('common.file_download_error'))
    return []
  }
}

async function readPicture(picture: ProductPicture, { data }: RecordRowModel, rec_guid: string) {
  const { url: address, name, productid, imagetype, isdefault, memo, sortid } = picture
  const path = await getPictureCopy({ address, name })
  if (!path) throw new Error(`there is no picture ${name}`)
  const recguid = String(data.specguid)
  const onUploaded = ({ url }: { url: string }) => {
    if (isdefault === '1') data.__product_image_url = url
  }
  const values = { productid, imagetype, isdefault, memo, sortid, recguid, rec_guid, onUploaded }
  return { file: await readNamedFile('storage', path), create: () => new ProductPicture(values) }
}
