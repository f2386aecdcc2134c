import type { JsonMap } from '@/core/json'
import type { BillBlock } from '../model/bill'
import { ProductPicture } from './product-picture'

/** What a save sends of the pictures of a product, or of the row that they belong to. */
export function buildPicturesPayload(block: BillBlock, row?: JsonMap): JsonMap {
  const pictures = block.files
    .filter((file) => file instanceof ProductPicture)
    .filter(({ rec_guid }) => !row || rec_guid === row.recguid)
  const changed = ['added', 'removed'].flatMap((state) =>
    pictures.filter(({ editState }) => editState === state),
  )
  const toEntry = block.kind.isOfGoods ? toGoodsEntry : toProductEntry
  return changed.length || !row ? { [block.name]: changed.map(toEntry) } : {}
}

function toProductEntry(picture: ProductPicture) {
  const edit_mode = picture.editState === 'removed' ? 3 : 1
  return { edit_mode, fields: picture.productImageToMap() }
}

/** A bill only asks for changes of what belongs to its goods. */
function toGoodsEntry(picture: ProductPicture) {
  const fields = picture.productImageToMap()
  if (picture.editState !== 'removed') return { edit_mode: picture.productid > 0 ? 6 : 1, fields }
  return { edit_mode: 5, fields: { ...fields, productimageid: 0, productid: 0 } }
}
