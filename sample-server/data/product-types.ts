import type { Text } from '../texts.ts'
import type { ProductArea } from './suppliers.ts'

export interface ProductTypeRow {
  id: number
  /** 0: the first level. */
  parentId: number
  name: Text
  /** The user whose own folder it is; undefined: the company's. */
  owner?: string
  shared?: boolean
  /** The products that are filed in it. */
  area?: ProductArea
}

const type = (
  id: number,
  parentId: number,
  zh: string,
  en: string,
  options = {},
): ProductTypeRow => ({
  id,
  parentId,
  name: { zh, en },
  ...options,
})

export const productTypes: ProductTypeRow[] = [
  type(1, 0, '厨房用品', 'Kitchen', { area: 'kitchen' }),
  type(11, 1, '锅具', 'Cookware'),
  type(111, 11, '铸铁', 'Cast iron'),
  type(12, 1, '刀具', 'Knives'),
  type(2, 0, '园艺用品', 'Garden', { area: 'garden' }),
  type(31, 0, '广交会样品', 'Samples for the fair', { owner: 'demo' }),
  type(41, 0, '圣诞礼品', 'Christmas gifts', { owner: 'linyue', shared: true }),
]

/** For products that somebody works on, wherever they are filed. */
export const taskBoxes = [
  type(51, 0, '待拍照', 'To be photographed'),
  type(52, 0, '待报价', 'To be quoted'),
]

/** In the folder or in one below it. */
export function isFiled(typeId: unknown, folderId: number): boolean {
  let type = productTypes.find(({ id }) => `${id}` === `${typeId}`)
  while (type && type.id !== folderId) {
    const { parentId } = type
    type = productTypes.find(({ id }) => id === parentId)
  }
  return !!type
}
