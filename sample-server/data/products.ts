/*
 * Builds 300 products once, when the module loads, by crossing 60 kinds of goods with five design
 * lines. The position of a kind and a line gives the id, and the id seeds the random numbers for
 * prices, packing and supplier, so every run yields the same goods. Codes, bar codes and the ids
 * of sizes are derived from that id as well. Inserting or moving a kind therefore renumbers all
 * that follow it and changes their prices too.
 */
import type { Text } from '../texts.ts'
import type { ProductShape } from './product-pictures.ts'
import { Random } from './random.ts'
import { suppliers, type ProductArea } from './suppliers.ts'

export interface Product {
  id: number
  code: string
  name: Text
  area: ProductArea
  shape: ProductShape
  /** CSS colour of its picture. */
  colour: string
  /**
   * Decided by the end of the English name: 'Cutlery Set' is sold as SET and 'Gardening Gloves' as
   * PAIR, but 'Oven Glove' in the singular counts as PC.
   */
  unit: string
  hsCode: string
  supplierId: number
  /** In CNY. */
  costPrice: number
  /** In USD. */
  fobPrice: number
  piecesPerCarton: number
  /** In kilograms, with the carton and without. */
  cartonWeight: number
  /**
   * 92 per cent of the rounded gross weight: a carton of 8.2 kg holds 7.54 kg of goods.
   */
  cartonNetWeight: number
  /**
   * One entry for each size of the kind, in the same order. The first has the price of the product
   * itself.
   */
  specs: ProductSpec[]
}

/** All goods go into the same cartons. In centimetres, and in cubic metres. */
export const carton = { length: 60, width: 40, height: 35, volume: 0.084 }

/**
 * One size of a product. Each later size costs 22 per cent of the product's price more: at 5.72
 * the three sizes cost 5.72, 6.98 and 8.24.
 */
export interface ProductSpec {
  /**
   * Each product has a block of a thousand ids and its sizes start at 900 in it: product 7 has
   * 7900, 7901 and 7902. A hundredth size is the last that fits before the block of the next
   * product.
   */
  id: number
  code: string
  barCode: string
  size: string
  /**
   * A name to show, unlike the CSS colour of the product. Sizes take turns: the first and third
   * have the colour of the design line, the second is silver.
   */
  colour: Text
  /** In USD. */
  fobPrice: number
}

/** The design lines of the company: each kind of product comes in every line. */
const lines: { name: Text; colour: Text; css: string }[] = [
  { name: { zh: '晨露', en: 'Dew' }, colour: { zh: '雾蓝', en: 'Mist Blue' }, css: '#6f9bb8' },
  { name: { zh: '山野', en: 'Highland' }, colour: { zh: '橄榄绿', en: 'Olive' }, css: '#7d8f4e' },
  {
    name: { zh: '素木', en: 'Plainwood' },
    colour: { zh: '原木色', en: 'Natural' },
    css: '#c19a6b',
  },
  { name: { zh: '赤陶', en: 'Terra' }, colour: { zh: '陶土红', en: 'Terracotta' }, css: '#c0674a' },
  {
    name: { zh: '夜航', en: 'Nightfall' },
    colour: { zh: '石墨黑', en: 'Graphite' },
    css: '#4a4f57',
  },
]

/**
 * A tuple, so that the tables below stay one line per kind. Sizes must run from small to large,
 * because the price rises with the position and not with the size that the text tells.
 */
type Kind = [
  zh: string,
  en: string,
  shape: ProductShape,
  hsCode: string,
  /** Cost of the smallest size, in CNY. */
  cost: number,
  sizes: string[],
]

/**
 * These 32 kinds take the ids 1 to 160. One more, even at the end, moves every garden product up
 * by five.
 */
const kitchenKinds: Kind[] = [
  ['平底煎锅', 'Frying Pan', 'pan', '7615109010', 32, ['20 cm', '24 cm', '28 cm']],
  ['炒锅', 'Wok', 'pan', '7323910000', 45, ['30 cm', '32 cm', '34 cm']],
  ['烤肉煎盘', 'Grill Pan', 'pan', '7323910000', 52, ['24 cm', '28 cm']],
  ['汤锅', 'Stockpot', 'pot', '7323930000', 58, ['20 cm', '24 cm', '28 cm']],
  ['奶锅', 'Milk Pan', 'pan', '7323930000', 26, ['14 cm', '16 cm']],
  ['蒸锅', 'Steamer', 'pot', '7323930000', 66, ['26 cm', '28 cm']],
  ['铸铁炖锅', 'Cast Iron Casserole', 'pot', '7323920000', 88, ['22 cm', '24 cm', '26 cm']],
  ['厨师刀', "Chef's Knife", 'knife', '8211920000', 21, ['15 cm', '20 cm']],
  ['面包刀', 'Bread Knife', 'knife', '8211920000', 18, ['20 cm', '25 cm']],
  ['水果刀', 'Paring Knife', 'knife', '8211920000', 7.5, ['8 cm', '10 cm']],
  ['削皮器', 'Peeler', 'knife', '8205510000', 3.8, ['18 cm', '20 cm']],
  ['厨房剪刀', 'Kitchen Scissors', 'shears', '8213000000', 9.6, ['21 cm', '23 cm']],
  ['食品夹', 'Food Tongs', 'shears', '8215990000', 5.2, ['23 cm', '30 cm']],
  ['竹砧板', 'Bamboo Cutting Board', 'board', '4419110000', 16, ['30 × 20 cm', '38 × 28 cm']],
  ['塑料砧板', 'Plastic Cutting Board', 'board', '3924100000', 9, ['33 × 23 cm', '40 × 28 cm']],
  ['汤勺', 'Soup Ladle', 'spoon', '8215990000', 6.4, ['28 cm', '33 cm']],
  ['锅铲', 'Turner', 'spoon', '8215990000', 6.1, ['30 cm', '35 cm']],
  ['打蛋器', 'Whisk', 'spoon', '8205510000', 5.7, ['25 cm', '30 cm']],
  ['餐具套装', 'Cutlery Set', 'spoon', '8215200000', 38, ['16 pcs', '24 pcs']],
  ['量杯', 'Measuring Jug', 'mug', '3924100000', 5.5, ['500 ml', '1 l']],
  ['马克杯', 'Mug', 'mug', '6911101900', 6.8, ['300 ml', '400 ml']],
  ['搅拌碗', 'Mixing Bowl', 'bowl', '7323930000', 12, ['20 cm', '24 cm', '28 cm']],
  ['沙拉碗', 'Salad Bowl', 'bowl', '4419190000', 24, ['25 cm', '30 cm']],
  ['沥水篮', 'Colander', 'bowl', '3924100000', 8.2, ['22 cm', '26 cm']],
  ['餐盘', 'Dinner Plate', 'plate', '6911101900', 7.2, ['21 cm', '27 cm']],
  ['保鲜盒', 'Food Container', 'box', '3924100000', 4.6, ['0.6 l', '1.2 l', '2 l']],
  ['面包箱', 'Bread Bin', 'box', '7323990000', 49, ['35 cm', '42 cm']],
  ['密封罐', 'Storage Jar', 'jar', '7013490000', 7.9, ['0.5 l', '1 l', '1.5 l']],
  ['调味瓶', 'Spice Jar', 'jar', '7013490000', 2.9, ['100 ml', '180 ml']],
  ['烤盘', 'Baking Tray', 'tray', '7323990000', 14, ['33 × 24 cm', '40 × 30 cm']],
  ['蛋糕模具', 'Cake Tin', 'tray', '7323990000', 11, ['20 cm', '24 cm']],
  ['隔热手套', 'Oven Glove', 'glove', '6304930000', 6.3, ['M', 'L']],
]

/**
 * Numbered on from the kitchen kinds: the first one here has index 32, so its products are 161 to
 * 165, with codes from G1161. New kinds at the end of this list leave all existing ids alone.
 */
const gardenKinds: Kind[] = [
  ['园艺手铲', 'Hand Trowel', 'spade', '8201100010', 6.9, ['28 cm', '33 cm']],
  ['铁锹', 'Digging Spade', 'spade', '8201100010', 27, ['100 cm', '120 cm']],
  ['雪铲', 'Snow Shovel', 'spade', '3926909090', 22, ['40 cm', '50 cm']],
  ['修边铲', 'Lawn Edger', 'spade', '8201100010', 24, ['95 cm', '105 cm']],
  ['草耙', 'Leaf Rake', 'rake', '8201300010', 15, ['40 cm', '56 cm']],
  ['锄头', 'Garden Hoe', 'rake', '8201300090', 17, ['120 cm', '140 cm']],
  ['三齿耙', 'Hand Cultivator', 'rake', '8201300010', 6.2, ['25 cm', '30 cm']],
  ['修枝剪', 'Pruning Shears', 'shears', '8201500010', 19, ['18 cm', '21 cm']],
  ['绿篱剪', 'Hedge Shears', 'shears', '8201600010', 34, ['50 cm', '58 cm']],
  ['粗枝剪', 'Bypass Lopper', 'shears', '8201600010', 42, ['60 cm', '75 cm']],
  ['修枝锯', 'Pruning Saw', 'knife', '8202100000', 16, ['18 cm', '25 cm']],
  ['洒水壶', 'Watering Can', 'can', '3924900000', 13, ['5 l', '9 l']],
  ['压力喷壶', 'Pressure Sprayer', 'can', '8424410000', 18, ['1.5 l', '5 l']],
  ['花园水管', 'Garden Hose', 'hose', '3917390000', 36, ['15 m', '25 m', '50 m']],
  ['水管卷盘', 'Hose Reel', 'hose', '3926909090', 62, ['20 m', '30 m']],
  ['草坪洒水器', 'Lawn Sprinkler', 'hose', '8424829000', 14, ['150 m²', '250 m²']],
  ['园艺手套', 'Gardening Gloves', 'glove', '6116100000', 4.1, ['S', 'M', 'L']],
  ['花盆', 'Flower Pot', 'planter', '3924900000', 5.8, ['15 cm', '20 cm', '30 cm']],
  ['长条花箱', 'Window Box', 'planter', '3924900000', 12, ['40 cm', '60 cm']],
  ['吊篮', 'Hanging Basket', 'planter', '7326209000', 15, ['30 cm', '35 cm']],
  ['花园水桶', 'Garden Bucket', 'planter', '3924900000', 9.4, ['10 l', '14 l']],
  ['育苗盘', 'Seed Tray', 'tray', '3926909090', 2.4, ['24 cells', '50 cells']],
  ['跪垫', 'Kneeling Pad', 'board', '3926909090', 7.3, ['40 × 20 cm', '45 × 28 cm']],
  ['工具收纳箱', 'Garden Tool Box', 'box', '4202920000', 31, ['35 cm', '45 cm']],
  ['喂鸟器', 'Bird Feeder', 'jar', '3926909090', 14, ['1 l', '2 l']],
  ['虫害诱捕瓶', 'Insect Trap', 'jar', '3926909090', 5.1, ['250 ml', '500 ml']],
  ['落叶收集袋', 'Leaf Bag', 'box', '6305330090', 8.8, ['120 l', '270 l']],
  ['堆肥桶', 'Compost Bin', 'planter', '3924900000', 58, ['220 l', '300 l']],
]

/**
 * Must stand above `products`, which reads it while the module loads. The two helpers at the end
 * may stand below, since function declarations are hoisted.
 */
const silver: Text = { zh: '银色', en: 'Silver' }

/**
 * The lists are joined before the index is counted, so ids run on across both areas and stay
 * unique.
 */
export const products: Product[] = [
  ...kitchenKinds.map((kind) => ({ kind, area: 'kitchen' as const })),
  ...gardenKinds.map((kind) => ({ kind, area: 'garden' as const })),
].flatMap(({ kind, area }, kindIndex) =>
  lines.map((line, lineIndex): Product => {
    const [zh, en, shape, hsCode, cost, sizes] = kind
    // Starts at 1. The wok (index 1) in the line Highland (index 1) gets 1 * 5 + 1 + 1 = 7 and the
    // code K1007.
    const id = kindIndex * lines.length + lineIndex + 1
    // A generator for each product keeps its numbers independent of its neighbours. The order of
    // the draws counts: cost, pieces, then supplier. A new draw between them would change all that
    // come after it.
    const random = new Random(id)
    const code = `${area === 'kitchen' ? 'K' : 'G'}${1000 + id}`
    // The factor lies from 0.9 up to 1.2, so a kind with a cost of 32 ends between 28.80 and
    // 38.40, and its five lines differ in price.
    const costPrice = toCents(cost * (0.9 + random.next() * 0.3))
    // Worked out from the rounded cost, so it can be recalculated from what is shown: 32 gives
    // 40.96 / 7.1648, which is 5.72.
    const fobPrice = toCents((costPrice * 1.28) / 7.1648)
    const piecesPerCarton = random.pick([6, 12, 24, 36])
    // Dearer goods weigh more. Twelve pieces at 32 make 12 * (0.15 + 0.5333) = 8.2 kg.
    const cartonWeight = toCents(piecesPerCarton * (0.15 + costPrice / 60))
    return {
      id,
      code,
      name: { zh: `${line.name.zh}${zh}`, en: `${line.name.en} ${en}` },
      area,
      shape,
      colour: line.css,
      unit: en.endsWith('Set') ? 'SET' : en.endsWith('Gloves') ? 'PAIR' : 'PC',
      hsCode,
      supplierId: random.pick(suppliers.filter((supplier) => supplier.area === area)).id,
      costPrice,
      fobPrice,
      piecesPerCarton,
      cartonWeight,
      cartonNetWeight: toCents(cartonWeight * 0.92),
      specs: sizes.map((size, index) => {
        return {
          // Below the product's other rows there is room for new ones.
          id: id * 1000 + 900 + index,
          code: `${code}-${index + 1}`,
          barCode: toBarCode(id * 10 + index),
          size,
          colour: index % 2 ? silver : line.colour,
          fobPrice: toCents(fobPrice * (1 + index * 0.22)),
        }
      }),
    }
  }),
)

function toCents(amount: number): number {
  // Rounds the binary value, which may lie just below the decimal one: 1.005 becomes 1, not 1.01.
  return Math.round(amount * 100) / 100
}

/** An EAN-13 with its check digit. */
function toBarCode(number: number): string {
  // Seven fixed digits and five of the number make the twelve that the check digit is worked out
  // from. The highest number is 3002, for the third size of product 300, so five digits suffice.
  // Ten numbers per product keep its sizes apart.
  const digits = `6900000${`${number}`.padStart(5, '0')}`
  // Weights alternate 1, 3, 1, 3 from the left. For 690000000001 followed by 0 shifted in as
  // number 10, the digits 6, 9 and 1 give 6 + 27 + 1 = 34.
  const sum = [...digits].reduce((total, digit, index) => total + +digit * (index % 2 ? 3 : 1), 0)
  // Fills the sum up to the next multiple of ten: 34 needs 6. The outer remainder turns 10 into 0
  // when the sum is already a multiple, as with 40.
  return `${digits}${(10 - (sum % 10)) % 10}`
}
