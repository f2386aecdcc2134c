// What bills are about.
import type { Row } from '../forms/form.ts'
import { currencies } from '../currencies.ts'
import { names } from '../forms/vocabulary.ts'
import { carton, products, type Product, type ProductSpec } from '../products.ts'
import { Random } from '../random.ts'
import { sameColumn, takeOver } from './same-fields.ts'

export const dollar = currencies.find(({ code }) => code === 'USD')?.rate ?? 1

/** As on paper: 58.275 becomes 58.28, although its binary neighbour lies below the half. */
export function round(number: number, decimals: number) {
  const scale = 10 ** decimals
  return Math.round(Number((number * scale).toPrecision(15))) / scale
}

export const sumOf = (rows: Row[], column: string) =>
  round(
    rows.reduce((sum, row) => sum + Number(row[column]), 0),
    3,
  )

export interface Line {
  product: Product
  spec: ProductSpec
  quantity: number
  price: number
}

interface LineSource {
  id: number
  /** What one unit of the bill's currency is worth in CNY. */
  rate: number
  seed: number
  /** Otherwise a few. */
  count?: number
}

/** Always the same for the same bill. */
export function makeLines({ id, rate, seed, count }: LineSource): Line[] {
  const random = new Random(seed + id * 31)
  return Array.from({ length: count ?? random.between(1, 7) }, () => {
    const product = random.pick(products)
    const spec = random.pick(product.specs)
    const quantity = random.between(5, 80) * product.piecesPerCarton
    return { product, spec, quantity, price: round((spec.fobPrice * dollar) / rate, 2) }
  })
}

/** As rows of goods have them, whichever of these fields a module knows. */
export function toGoods({ product, spec, quantity, price }: Line): Row {
  const cartons = quantity / product.piecesPerCarton
  const piecenum = Math.ceil(cartons)
  return {
    productid: product.id,
    specid: spec.id,
    specguid: `spec-${spec.id}`,
    goodscode: product.code,
    specno: spec.code,
    goodscname: product.name.zh,
    goodsename: product.name.en,
    goodsspec: spec.size,
    color: spec.colour.zh,
    goodsunit: product.unit,
    goodsnum: quantity,
    price,
    amount: round(quantity * price, 2),
    costprice: product.costPrice,
    fobprice: spec.fobPrice,
    packagenum: product.piecesPerCarton,
    cartonweight: product.cartonWeight,
    cartonnetweight: product.cartonNetWeight,
    cartonbulk: carton.volume,
    piecenum,
    netweight: round(cartons * product.cartonNetWeight, 3),
    grossweight: round(cartons * product.cartonWeight, 3),
    goodsbulk: round(piecenum * carton.volume, 3),
    stdunit: product.unit,
    stdnum: quantity,
    unitrate: 1,
    hscode: product.hsCode,
    hsname: product.name.zh,
    hsename: product.name.en,
    hsunit: product.unit,
    addtaxrate: 13,
    drawbackrate: 13,
    remark: '',
    __product_image_url: pictureOf(product.id),
  }
}

export const quantityOf = ({ goodsnum, num }: Row) => Number(goodsnum ?? num ?? 0)

/** How many pieces, or whatever else the article is counted in, one unit of the goods has. */
export const unitRateOf = ({ unitrate }: Row) => Number(unitrate) || 1

/** Reversals can be written below 0. */
export const piecesOf = (row: Row) => Math.abs(quantityOf(row)) * unitRateOf(row)

/** What a row of goods says when there are only so many of them. */
export function partOf(row: Row, quantity: number): Row {
  const scaled = (column: string) => (Number(row[column] ?? 0) * quantity) / quantityOf(row)
  const [perCarton, bulk] = [row.packagenum, row.cartonbulk].map(Number)
  // The last carton of all goods may have been half empty.
  const cartons = perCarton ? (quantity * unitRateOf(row)) / perCarton : scaled('piecenum')
  const piecenum = Math.ceil(cartons)
  return {
    ['goodsnum' in row ? 'goodsnum' : 'num']: quantity,
    amount: round(quantity * Number(row.price ?? 0), 2),
    piecenum,
    netweight: round(scaled('netweight'), 3),
    grossweight: round(scaled('grossweight'), 3),
    goodsbulk: round(bulk ? piecenum * bulk : scaled('goodsbulk'), 3),
    stdnum: round(scaled('stdnum'), 3),
  }
}

const boxesPerCarton = 500
const customsOfBoxes = {
  hscode: '4819200000',
  hsname: '彩盒',
  hsename: 'Gift Box',
  hsunit: 'PC',
}

/** By which the boxes are counted that some goods need. */
export const packingGuid = (guidOfGoods: unknown) => `${guidOfGoods}-box`

/** The printed boxes that the pieces of the goods are sold in. They need none themselves. */
export function toPacking(row: Row): Row {
  if (`${row.goodscode}`.endsWith('-BOX')) return row
  const quantity = round(piecesOf(row), 0)
  const cartons = quantity / boxesPerCarton
  const [price, cartonnetweight, cartonweight] = [0.9, 20, 21]
  const none = { specno: '', specguid: '', goodsspec: '', color: '', __product_image_url: '' }
  return {
    ...row,
    ...none,
    productid: 0,
    specid: 0,
    recguid: packingGuid(row.recguid),
    goodscode: `${row.goodscode}-BOX`,
    goodscname: `${row.goodscname}彩盒`,
    goodsename: `${row.goodsename} Gift Box`,
    goodsnum: quantity,
    goodsunit: 'PC',
    stdunit: 'PC',
    price,
    costprice: price,
    amount: round(quantity * price, 2),
    packagenum: boxesPerCarton,
    cartonnetweight,
    cartonweight,
    cartonbulk: carton.volume,
    piecenum: Math.ceil(cartons),
    netweight: round(cartons * cartonnetweight, 3),
    grossweight: round(cartons * cartonweight, 3),
    goodsbulk: round(Math.ceil(cartons) * carton.volume, 3),
    stdnum: quantity,
    unitrate: 1,
    ...customsOfBoxes,
    // Some bills have other names for the same.
    ...takeOver(customsOfBoxes, Object.keys(row)),
  }
}

const customsFields = names('hscode hsname hsename hsunit addtaxrate drawbackrate')

/**
 * What its specification tells of a row of goods that knows neither cost nor HS code: who may not see costs can't send them,
 * and not every bill knows of the customs.
 */
export function lackingIn(row: Row, specification: Row, columns: string[]): Row {
  const isOfCustoms = (column: string) =>
    !!sameColumn(column, (name) => customsFields.includes(name))
  const hasCode = row.hscode || row.cdhsno || row.hsno
  const lacks = (column: string) =>
    column === 'costprice' ? !row.costprice : !hasCode && isOfCustoms(column)
  return takeOver(specification, columns.filter(lacks))
}

export const productOf = ({ productid }: Row) => products.find(({ id }) => id === productid)

export const pictureOf = (productId: number, specId?: unknown) =>
  `/file/thumbnail?product_id=${productId}${specId ? `&spec_id=${specId}` : ''}`

/** What a list shows of the goods of a bill: not all of them are products. */
export const picturesOf = (goods: { productid?: unknown }[]) => ({
  __product_image_url: goods
    .filter(({ productid }) => productid)
    .slice(0, 4)
    .map(({ productid }) => pictureOf(Number(productid)))
    .join(';'),
  __product_count: `${goods.length}`,
})
