/*
 * Describes the product form of module 501 as plain data: a head of fields and, below it, one
 * table of specifications. The builders from form.ts run once on loading, and code such as
 * groupsOf in index.ts walks a group of this shape from main down through sub.
 */
import { choice, field, formGroup, type ModuleForms } from './form.ts'

/**
 * These are the columns of the spec table alone. A price stands here and in the head as well; the
 * two do not clash because each belongs to a group of its own.
 */
const specification = [
  field('text', 'specno', '规格编号', 'Spec no.', { length: 50 }),
  field('text', 'barcode', '条形码', 'Bar code', { length: 20, control_type: 51 }),
  field('text', 'goodsspec', '规格', 'Specification', { length: 100 }),
  field('text', 'color', '颜色', 'Colour', { dict_name: 'DictColor', control_string: '1' }),
  field('decimal', 'price', '外销价', 'Sales price', { precision: 4 }),
]

/**
 * The hidden __code repeats the captions of code but needs its own name. Two leading underscores
 * also matter elsewhere: sharedFields in imports.ts leaves out such a column when it fills a
 * table.
 */
export const product: ModuleForms = {
  moduleId: 501,
  module: 'product',
  main: formGroup(
    'product',
    { zh: '产品', en: 'Product' },
    50101,
    [
      field('text', 'code', '产品编号', 'Product no.', { data_type: 15, length: 30 }),
      field('text', '__code', '产品编号', 'Product no.', { is_visible: false }),
      field('text', 'name', '中文品名', 'Chinese name', { required: true, length: 200 }),
      field('text', 'ename', '英文品名', 'English name', { length: 200 }),
      field('int', 'trademark', '品牌', 'Brand', { sys_type: 'mark', data_type: 9 }),
      choice('producttype', '产品类型', 'Product type', 'DictProductDir'),
      choice('unit', '单位', 'Unit', 'DictUnit', { required: true }),
      choice('hscode', '海关编码', 'HS code', 'DictHSCode', { group: '报关' }),
      field('text', 'hsname', '报关品名', 'Declared as', { length: 200, group: '报关' }),
      field('decimal', 'addrate', '增值税率', 'VAT rate', {
        sys_type: 'percentage',
        data_type: 31,
        group: '报关',
      }),
      field('decimal', 'cost', '成本价', 'Cost', { precision: 4, group: '价格' }),
      field('decimal', 'price', '外销价', 'Sales price', { precision: 4, group: '价格' }),
      field('int', 'packnum', '每箱数量', 'Pieces per carton', { group: '包装' }),
      field('decimal', 'grossweight', '毛重', 'Gross weight', { precision: 3, group: '包装' }),
      field('image', 'picture', '图片', 'Picture'),
      field('memo', 'remark', '备注', 'Remarks'),
    ],
    [formGroup('spec', { zh: '规格', en: 'Specifications' }, 50111, specification)],
  ),
}
