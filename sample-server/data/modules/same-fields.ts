import type { Row } from '../forms/form.ts'
import { names } from '../forms/vocabulary.ts'

/** What modules have different names for. */
const synonyms = [
  'moneykindid moneykind',
  'contractno salecontractno',
  'goodsnum num',
  'color goodscolor',
  'storageid instorageid outstorageid',
  'hscode cdhsno hsno',
  'hsname cdhsname billgoodsname',
  'hsename cdhsename billgoodsename',
  'hsunit cdhsunit',
  'addtaxrate addrate cdaddrate',
  'drawbackrate backrate cdbackrate',
  'paymodel paymode settlemode',
  'pricetermid priceterm',
  'trafficmode transmode',
  'linkemail email',
].map(names)

const groups = new Map(synonyms.flatMap((group) => group.map((name) => [name, group])))

const synonymOf = (column: string, has: (name: string) => boolean) => groups.get(column)?.find(has)

/** What a column is called on another side that has the same thing, if it has it. */
export const sameColumn = (column: string, has: (name: string) => boolean) =>
  has(column) ? column : synonymOf(column, has)

/** The values that the source has for the same things. */
export function takeOver(source: Row, columns: string[]): Row {
  const row: Row = {}
  const has = (name: string) => name in source
  for (const column of columns) {
    const name = sameColumn(column, has)
    if (name) row[column] = source[name]
  }
  return row
}
