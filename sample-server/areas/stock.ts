import { call, Refusal, type Area } from '../calls.ts'
import { products } from '../data/products.ts'
import { modulesOf } from '../data/rights.ts'
import { Random } from '../data/random.ts'
import { pageRows } from '../lists.ts'

const stockModule = 6371

/** What can be looked for, with the columns that it stands in. */
const columns = {
  goods_code: 'goodscode',
  spec_no: 'specno',
  goods_c_name: 'goodscname',
  goods_e_name: 'goodsename',
} as const

const stock = products.flatMap(({ code, name, unit, id: productid, specs }) =>
  specs.map((spec) => ({
    id: spec.id,
    productid,
    goodscode: code,
    specno: spec.code,
    goodscname: name.zh,
    goodsename: name.en,
    goodsspec: spec.size,
    goodsunit: unit,
    amount: new Random(spec.id).between(0, 40) * 12,
  })),
)

type Stock = (typeof stock)[number]

export default (): Area => ({
  'storage/batch-get': call(
    {
      module_id: 'integer',
      // This list alone spells them so.
      pagesize: 'integer',
      pageindex: 'integer',
      device: 'integer',
      contract_type: 'integer?',
      pro_type: 'integer?',
      product_active: 'integer?',
      view_unit_type: 'text?',
      contract_no: 'map?',
      goods_code: 'map?',
      spec_no: 'map?',
      goods_c_name: 'map?',
      goods_e_name: 'map?',
      lot_no: 'map?',
      sku_no: 'map?',
      time_begin: 'text?',
      time_end: 'text?',
      is_virtual: 'integer?',
      view_storage: 'integer?',
      HideStopStorage: 'integer?',
      is_show_zero: 'integer?',
      storage_id: 'text?',
      location_id: 'text?',
      goods_code_list: 'text?',
      specno_list: 'text?',
      cust_op_code: 'text?',
      goods_spec: 'text?',
      bar_code: 'text?',
    },
    ({ body, account: { user } }) => {
      if (!modulesOf(user.role).includes(stockModule)) {
        throw new Refusal(403, { zh: '没有库存的权限', en: 'You may not see the stock' })
      }
      const codes = body.goods_code_list?.split(',').filter(Boolean) ?? []
      const conditions = Object.entries(columns).map(([name, column]) => {
        const { value = '', is_accurate } = body[name as keyof typeof columns] ?? {}
        return (row: Stock) =>
          is_accurate === 1 ? row[column] === value : row[column].includes(`${value}`)
      })
      const rows = stock.filter(
        (row) =>
          (body.is_show_zero === 1 || row.amount > 0) &&
          (!codes.length || codes.includes(row.goodscode)) &&
          conditions.every((holds) => holds(row)),
      )
      return pageRows(rows, { page_size: body.pagesize, page_index: body.pageindex })
    },
  ),
})
