import type { Row } from './forms/form.ts'
import type { Text } from '../texts.ts'

export interface Warehouse {
  id: number
  name: Text
  /** It is a single room. */
  hasOnePlace?: true
}

export const warehouses: Warehouse[] = [
  { id: 1, name: { zh: '北仑成品仓', en: 'Beilun Warehouse' } },
  { id: 2, name: { zh: '余姚周转仓', en: 'Yuyao Transit Warehouse' } },
  { id: 3, name: { zh: '样品仓', en: 'Sample Room' }, hasOnePlace: true },
]

/** Each shelf of a warehouse has this many places. */
const placesOfShelf = 6

export const places = warehouses.flatMap(({ id: warehouseId, hasOnePlace }) =>
  (hasOnePlace ? ['A'] : ['A', 'B', 'C']).flatMap((shelf, shelfIndex) =>
    Array.from({ length: hasOnePlace ? 1 : placesOfShelf }, (_, index) => ({
      id: warehouseId * 100 + shelfIndex * placesOfShelf + index + 1,
      warehouseId,
      name: `${shelf}-${`${index + 1}`.padStart(2, '0')}`,
    })),
  ),
)

/** Where the goods of a product lie: always in the same place. */
export function homeOf({ productid }: Row) {
  const id = Number(productid)
  const warehouseId = (id % 2) + 1
  const shelves = places.filter((place) => place.warehouseId === warehouseId)
  return { warehouseId, placeId: shelves[id % shelves.length]?.id ?? 0 }
}

/** What the company has switched on, by the numbers that the system has for it: places, and batches. */
export const warehouseParameters: Record<number, boolean> = {
  600004: true,
  600005: false,
  620002: false,
  630002: true,
  630003: false,
}
