// What bills are about.
import type { Row } from '../forms/form.ts'
import { currencies } from '../currencies.ts'
import { products, type Product, type ProductSpec } from '../products.ts'
import { Random } from '../random.ts'

export const dollar = currencies.find(({ code }) => code === 'USD')?.rate ?? 1

export const round = (number: number, decimals: number) => Number(number.toFixed(decimals))

export const sumOf = (rows: Row[], column: string) =>
  round(
    rows.reduce((sum, row) => sum + Number(row[column]), 0),
    3,
  )

export interface Line {
  product: Product
  spec: ProductSpec
  cartons: number
  quantity: number
  price: number
  amount: number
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
    const cartons = random.between(5, 80)
    const quantity = cartons * product.piecesPerCarton
    const price = round((spec.fobPrice * dollar) / rate, 2)
    return { product, spec, cartons, quantity, price, amount: round(quantity * price, 2) }
  })
}

/** As rows of goods have them, whichever of these fields a module knows. */
export function toGoods({ product, spec, cartons, quantity, price, amount }: Line): Row {
  const grossweight = round(cartons * product.cartonWeight, 3)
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
    amount,
    costprice: product.costPrice,
    packagenum: product.piecesPerCarton,
    piecenum: cartons,
    netweight: round(grossweight * 0.92, 3),
    grossweight,
    goodsbulk: round(cartons * 0.06, 3),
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

export const productOf = ({ productid }: Row) => products.find(({ id }) => id === productid)

export const pictureOf = (productId: number) => `/file/thumbnail?product_id=${productId}`

/** What a list shows of the goods of a bill. */
export const picturesOf = (goods: { productid?: unknown }[]) => ({
  __product_image_url: goods
    .slice(0, 4)
    .map(({ productid }) => pictureOf(Number(productid)))
    .join(';'),
  __product_count: `${goods.length}`,
})
