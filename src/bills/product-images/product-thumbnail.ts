import { textOf, type JsonMap } from '@/core/json'

/** Where the server keeps the picture that stands for goods; empty where they are no product. */
export function productThumbnailUrl({ productid, specid, specguid, _imageid }: JsonMap) {
  if (!Number(productid)) return ''
  const query = {
    product_id: textOf(productid),
    spec_id: textOf(specid) || '0',
    rec_guid: textOf(specguid),
    image_id: textOf(_imageid) || '0',
  }
  const parts = Object.entries(query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
  return `/file/thumbnail?${parts.join('&')}`
}
