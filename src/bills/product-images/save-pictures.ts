import { editModes } from '@/core/edit-modes'
import type { JsonMap } from '@/core/json'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../model/bill-block'
import { ProductPicture } from './product-picture'

/** What a save sends of the pictures of a product, or of the row that they belong to. */
export function buildPicturesPayload(block: BillBlock, row?: RecordRowModel): JsonMap {
  const pictures = block.files
    .filter((file) => file instanceof ProductPicture)
    .filter(({ rec_guid }) => !row || rec_guid === block.guidOf(row.data))
  const removed = pictures.filter(({ editState }) => editState === 'removed')
  const put = pictures.filter(({ editState }) => editState === 'added' || editState === 'changed')
  const entries = block.kind.isOfGoods
    ? [...removed.map(toGoodsRemoval), ...put.map(toGoodsEntry)]
    : [
        ...put.map((picture) => toProductEntry(picture, editModes.added, block)),
        ...removed.map((picture) => toProductEntry(picture, editModes.removed, block)),
      ]
  return entries.length || !row ? { [block.name]: entries } : {}
}

const toEntry = (picture: ProductPicture, edit_mode: number) => ({
  edit_mode,
  fields: picture.productImageToMap(),
})

/** The server need not have told whose they are, and a new product can have got its id since they were put in. */
const toProductEntry = (picture: ProductPicture, edit_mode: number, { bill }: BillBlock) => ({
  edit_mode,
  fields: { ...picture.productImageToMap(), productid: Math.max(bill.id, 0) },
})

const toGoodsEntry = (picture: ProductPicture) =>
  toEntry(picture, picture.productid > 0 ? editModes.pictureChanged : editModes.added)

function toGoodsRemoval(picture: ProductPicture) {
  const { edit_mode, fields } = toEntry(picture, editModes.pictureRemoved)
  return { edit_mode, fields: { ...fields, productimageid: 0, productid: 0 } }
}
