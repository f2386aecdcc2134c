import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { addressOfFile } from '@/core/transfers/uploads'
import { BillFile } from '../model/bill-file'

/** A picture of a product, of one of its specifications, or of the goods in one bill. */
export class ProductPicture extends BillFile {
  productid = 0
  /** The specification that it shows; empty: the product itself. */
  recguid = ''
  supplyguid = ''
  /** An entry of the dictionary of picture types; below 0 in one bill only. */
  imagetype = 0
  /** "1" for the one that stands for the product in lists. */
  isdefault = '0'
  memo = ''
  sortid = 0
  /** Where it was put in the place of another one: the guids of those beside it that stay. */
  replacesAllBut: readonly string[] | undefined

  constructor(values: Partial<ProductPicture>) {
    super('picture')
    Object.assign(this, values)
  }

  override get uploadKind() {
    return moduleIds.product
  }

  setDefault(isDefault: boolean) {
    if (isDefault === (this.isdefault === '1')) return
    this.isdefault = isDefault ? '1' : '0'
    if (this.editState === 'unchanged') this.editState = 'changed'
  }

  /** The server knows a picture by its guid, also one that it is to delete. */
  override markAttachmentRemoved() {
    const { guid } = this
    super.markAttachmentRemoved()
    this.guid = guid
  }

  productImageToMap(): JsonMap {
    const { id, productid, recguid, supplyguid, imagetype, guid, editState } = this
    const key = { productimageid: id ?? null, productid, recguid, supplyguid, imagetype }
    if (editState === 'removed') return { ...key, imageguid: guid }
    return {
      ...key,
      imagename: this.name,
      imageguid: guid,
      imagesize: this.size,
      imagefmt: this.suffix,
      isdefault: this.isdefault,
      filedate: formatDateTimeText(this.file_date) || null,
      memo: this.memo,
      sortid: this.sortid,
    }
  }
}

export function productImageFromMap(row: JsonMap) {
  const address = (...paths: unknown[]) =>
    currentSession().resolveServerUrl(paths.map(textOf).find(Boolean) ?? '')
  const guid = textOf(row.imageguid)
  const url = address(row.image, row.url, addressOfFile(moduleIds.product, guid))
  return new ProductPicture({
    id: Number(row.productimageid) || undefined,
    productid: Number(row.productid ?? 0),
    recguid: textOf(row.recguid).trim(),
    supplyguid: textOf(row.supplyguid),
    imagetype: Number(row.imagetype ?? 0),
    name: textOf(row.imagename),
    guid,
    size: Number(row.imagesize ?? 0),
    suffix: textOf(row.imagefmt),
    isdefault: isTrue(row.isdefault) ? '1' : '0',
    file_date: parseDateTimeValue(row.filedate),
    memo: textOf(row.memo),
    sortid: Number(row.sortid ?? 0),
    url,
    thumb_url: address(row.thumb, row.thumb_url, url),
  })
}
