/*
 * Makes one supplier for each pair of city and brand when the module loads. The id follows from
 * both positions and seeds the trade, the contact and the lead time, so the list is the same on
 * every run. Adding a brand renumbers the suppliers of all later cities.
 */
import type { Text } from '../texts.ts'
import { Random } from './random.ts'

export type ProductArea = 'kitchen' | 'garden'

export interface Supplier {
  id: number
  code: string
  name: Text
  city: Text
  area: ProductArea
  contact: string
  mobile: string
  email: string
  /** Days from an order to the goods. */
  leadTime: number
}

const cities: Text[] = [
  { zh: '永康', en: 'Yongkang' },
  { zh: '余姚', en: 'Yuyao' },
  { zh: '慈溪', en: 'Cixi' },
  { zh: '阳江', en: 'Yangjiang' },
  { zh: '台州', en: 'Taizhou' },
  { zh: '金华', en: 'Jinhua' },
  { zh: '潮州', en: 'Chaozhou' },
  { zh: '临沂', en: 'Linyi' },
]

const brands: Text[] = [
  { zh: '锐锋', en: 'Ruifeng' },
  { zh: '恒晟', en: 'Hengsheng' },
  { zh: '佳禾', en: 'Jiahe' },
  { zh: '鼎新', en: 'Dingxin' },
  { zh: '绿源', en: 'Lvyuan' },
  { zh: '宏达', en: 'Hongda' },
  { zh: '金炉', en: 'Jinlu' },
  { zh: '海悦', en: 'Haiyue' },
  { zh: '百川', en: 'Baichuan' },
  { zh: '盛泰', en: 'Shengtai' },
]

/**
 * The id chooses the area first and the trade is drawn from that list, so a name fits the goods.
 */
const trades: Record<ProductArea, Text[]> = {
  kitchen: [
    { zh: '厨具', en: 'Kitchenware' },
    { zh: '不锈钢制品', en: 'Stainless Steel Products' },
    { zh: '家居用品', en: 'Household Products' },
  ],
  garden: [
    { zh: '园林工具', en: 'Garden Tools' },
    { zh: '塑料制品', en: 'Plastic Products' },
    { zh: '五金工具', en: 'Hardware Tools' },
  ],
}

const contacts = ['王建平', '李秀兰', '张国华', '刘海燕', '陈志强', '杨丽萍', '黄伟东', '胡晓红']

/** Every brand in every city once: 80 factories, kitchenware and garden tools by turns. */
export const suppliers: Supplier[] = cities.flatMap((city, cityIndex) =>
  brands.map((brand, brandIndex) => {
    // The second brand in the second city gets 1 * 10 + 1 + 1 = 12, which is even: garden. As
    // there are ten brands, a brand has the same area in every city.
    const id = cityIndex * brands.length + brandIndex + 1
    const random = new Random(id)
    const area = id % 2 ? 'kitchen' : 'garden'
    const trade = random.pick(trades[area])
    return {
      id,
      code: `S${`${id}`.padStart(3, '0')}`,
      name: {
        zh: `${city.zh}市${brand.zh}${trade.zh}有限公司`,
        en: `${city.en} ${brand.en} ${trade.en} Co., Ltd.`,
      },
      city,
      area,
      contact: random.pick(contacts),
      mobile: `1390000${`${id}`.padStart(4, '0')}`,
      email: `sales@${brand.en}-${city.en}.example.com`.toLowerCase(),
      leadTime: random.between(3, 9) * 5,
    }
  }),
)
