// What bills are about.
import { articleOf } from '../../bills/article-numbers.ts'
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

/** By which is counted what some goods need: their boxes, or one of their parts. */
export const packingGuid = (guidOfGoods: unknown, part = '-box') => `${guidOfGoods}${part}`

/** The goods that need it, and which of their parts it is. */
export const splitPackingGuid = (guid: unknown) =>
  /^(.+?)(-box|-part .+)$/.exec(`${guid}`)?.slice(1)

const endOfBoxes = '-BOX'
const isBox = ({ goodscode }: Row) => `${goodscode}`.endsWith(endOfBoxes)

/** The printed boxes that goods are sold in, as a product would be described. */
const boxOf = ({ goodscode, goodscname, goodsename }: Row): Row => ({
  goodscode: `${goodscode}${endOfBoxes}`,
  goodscname: `${goodscname}彩盒`,
  goodsename: `${goodsename} Gift Box`,
  goodsunit: 'PC',
  costprice: 0.9,
  packagenum: 500,
  netweight: 20,
  grossweight: 21,
  hscode: '4819200000',
  hsname: '彩盒',
  hsename: 'Gift Box',
  hsunit: 'PC',
  addtaxrate: 13,
  drawbackrate: 13,
})

/** So much of an article as the pieces of some goods need. Of these it keeps whom it is for. */
function neededFor(row: Row, article: Row, ratio: unknown = 1): Row {
  const quantity = round(piecesOf(row) * Number(ratio), 0)
  const [price = 0, packagenum = 0, cartonnetweight = 0, cartonweight = 0] = names(
    'costprice packagenum netweight grossweight',
  ).map((column) => Number(article[column] ?? 0))
  const cartons = packagenum ? quantity / packagenum : 0
  const customs = Object.keys(row).filter(isOfCustoms)
  const unknown = customs.map((column) => [column, typeof row[column] === 'number' ? 0 : ''])
  return {
    ...row,
    ...Object.fromEntries(unknown),
    productid: article.productid ?? 0,
    specid: article.productspecid ?? 0,
    specguid: article.recguid ?? '',
    goodscode: article.goodscode,
    specno: article.specno ?? '',
    goodscname: article.goodscname,
    goodsename: article.goodsename ?? '',
    goodsspec: article.goodsspec ?? '',
    color: article.color ?? '',
    goodscolor: article.color ?? '',
    __product_image_url: article.__product_image_url ?? '',
    goodsnum: quantity,
    goodsunit: article.goodsunit,
    stdunit: article.goodsunit,
    price,
    costprice: price,
    amount: round(quantity * price, 2),
    packagenum,
    cartonnetweight,
    cartonweight,
    cartonbulk: carton.volume,
    piecenum: Math.ceil(cartons),
    netweight: round(cartons * cartonnetweight, 3),
    grossweight: round(cartons * cartonweight, 3),
    goodsbulk: round(Math.ceil(cartons) * carton.volume, 3),
    stdnum: quantity,
    unitrate: 1,
    ...takeOver(article, [...customsFields, ...customs]),
  }
}

/** The boxes of the goods, which need none themselves. */
export const toBoxes = (row: Row, ratio?: unknown): Row =>
  isBox(row) ? row : { ...neededFor(row, boxOf(row), ratio), recguid: packingGuid(row.recguid) }

/** What the pieces of the goods need besides: the parts that their specification lists, or at least their boxes. */
export function toPacking(row: Row, parts: Row[] = []): Row[] {
  if (isBox(row) || !parts.length) return [toBoxes(row)]
  const known = new Map(parts.map((part) => [keyOfPart(part), part]))
  return [...known].map(([key, part]) => {
    const same = parts.filter((one) => keyOfPart(one) === key)
    const ratio = same.reduce((sum, { partsratio }) => sum + Number(partsratio ?? 1), 0)
    if (isBox(part)) return toBoxes(row, ratio)
    const goodscode = part.goodscode || `${row.goodscode}-${part.goodscname}`.slice(0, 50)
    const recguid = packingGuid(row.recguid, key)
    return { ...neededFor(row, { ...part, goodscode }, ratio), recguid }
  })
}

/** A part stays the same one when its product lists it anew. */
function keyOfPart(part: Row) {
  if (isBox(part)) return '-box'
  const { partsspecid, goodscode, goodscname } = part
  return `-part ${partsspecid || (goodscode ? articleOf(part) : goodscname)}`
}

const customsFields = names('hscode hsname hsename hsunit addtaxrate drawbackrate')
const isOfCustoms = (column: string) => !!sameColumn(column, (name) => customsFields.includes(name))

/**
 * What its specification tells of a row of goods that knows neither cost nor HS code: who may not see costs can't send them,
 * and not every bill knows of the customs.
 */
export function lackingIn(row: Row, specification: Row, columns: string[]): Row {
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
