/*
 * Describes stock as a module of its own: a main form with one row per article and place, and
 * below it a form of the movements that led to the amount. The movements form is a constant that
 * the main form reads while this module loads, so it has to be defined first. The main columns are
 * split at single spaces, so a double space or a line break in that string would yield a wrong
 * column name.
 */
import { formGroup } from '../forms/form.ts'
import { fields } from '../forms/vocabulary.ts'
import { defineModule } from './module.ts'

/** What has come to an article in its place, and what has left. */
const movements = formGroup(
  'product',
  { zh: '库存流水', en: 'Stock movements' },
  637161,
  fields('billid moduleid billno createtime amount opname', {
    billno: ['单据编号', 'Document no.', 'text', { length: 50 }],
    createtime: ['日期', 'Date', 'dateTime'],
    amount: ['数量变化', 'Change', 'decimal'],
    opname: ['经办人', 'Done by', 'text', { length: 50 }],
  }),
  {
    path: null,
    structure: { id_field_name: 'BillID' },
    list: {
      card: [
        ['billno', 'amount'],
        ['opname', 'createtime'],
      ],
      columns: ['billno', 'amount', 'opname', 'createtime'],
    },
  },
)

/** What lies in the warehouses. It has no bills of its own. */
export const storage = defineModule(6371, {
  main: formGroup(
    'main',
    { zh: '库存', en: 'Stock' },
    637111,
    fields(
      `goodscode specno goodscname goodsename barcode instorageid locationid lotno amount goodsunit id recguid productid
        specid specguid`,
      { amount: ['库存数量', 'In stock', 'decimal'] },
    ),
    {
      structure: { catalog_id: 6371 },
      overview: ['goodscname', 'specno', 'amount', 'instorageid', 'locationid'],
      list: {
        card: [
          ['goodscname'],
          ['goodscode', 'specno'],
          ['instorageid', 'locationid'],
          ['amount', 'goodsunit'],
        ],
        columns: 'goodscode specno goodscname instorageid locationid lotno amount goodsunit'.split(
          ' ',
        ),
      },
      sub: [movements],
    },
  ),
  approvalType: 0,
  isShared: true,
  isWholeInLists: true,
  searchFields: ['goodscode', 'goodscname', 'specno', 'instorageid', 'locationid'],
  quickFields: [],
  // Gives a new empty array at each call, so stock rows can't be had from here, and a caller that
  // adds to one result doesn't change the next.
  makeRecords: () => [],
})
