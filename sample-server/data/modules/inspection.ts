/*
 * Records how goods were inspected before they are delivered. The goods come from bills of 2101 or
 * 2000, whose heads name the supplier differently, so each import maps its own names onto the same
 * fields. The findings are derived from the rows of goods and change along with them.
 */
import { formGroup } from '../forms/form.ts'
import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { attachments, table } from './parts.ts'
import { after } from './sample-bills.ts'

/**
 * The filled field stands on the left: igoodsunit gets the goodsunit of the source, as it does for
 * the sample goods in values.
 */
const inspectedUnit = { igoodsunit: 'goodsunit' }

export const inspection = billModule(2400, {
  caption: { zh: '验货单', en: 'Inspection' },
  prefix: 'IN',
  head: `inspectno writetime! supplyername supplyerid linker linktel opcode! opname moneykind exchangerate stockno
    inspectdate remark`,
  words: {
    supplyername: supplier,
    supplyerid: ['供应商', 'Supplier', 'int', { is_visible: false }],
    opcode: ['验货员', 'Inspector'],
  },
  card: 'inspectno, supplyername, stockno, opcode inspectdate',
  overview: 'inspectno supplyername stockno writetime',
  goods: {
    master: 'inspectid',
    key: 'inspectproductid',
    quantity: 'num',
    fields: 'igoodsunit unnum tasktype',
    words: {
      goodsunit: ['订单单位', 'Ordered in', 'DictNumUnt'],
      igoodsunit: ['单位', 'Unit', 'DictNumUnt'],
      unnum: ['未验数量', 'Not inspected', 'decimal'],
      tasktype: ['验货类型', 'Kind of inspection', 'Dict_InspectType'],
    },
    // Sample goods count as inspected in full, so nothing is left in unnum.
    values: ({ goodsunit }) => ({ igoodsunit: goodsunit, unnum: 0, tasktype: 1 }),
  },
  parts: [
    attachments(),
    table('report', {
      caption: { zh: '验货结果', en: 'Findings' },
      form: 31,
      master: 'inspectid',
      fields: 'goodscode! goodscname num igoodsunit remark',
      words: { igoodsunit: ['单位', 'Unit', 'DictNumUnt'] },
      isReported: true,
      structure: { id_field_name: 'ID' },
      // Each row of goods gives one finding, whose guid derives from that row and so stays the
      // same between calls. The remark depends on execstatus being the text '2'; with anything
      // else it stays empty.
      rows: ({ execstatus }, goods) =>
        goods.map(({ recguid, goodscode, goodscname, num, igoodsunit, __product_image_url }) => ({
          recguid: `report-${recguid}`,
          goodscode,
          goodscname,
          num,
          igoodsunit,
          __product_image_url,
          remark: execstatus === '2' ? '合格' : '',
        })),
    }),
    () =>
      formGroup('rep_file_info', { zh: '验货照片', en: 'Photos' }, 0, [], {
        structure: { catalog_id: 240006 },
        isReported: true,
      }),
  ],
  settings: {
    tablesOfGoods: ['report'],
    imports: [
      {
        kind: 240011,
        from: 2101,
        event: 240002,
        goods: inspectedUnit,
        fields: { supplyername: 'custname', _supplyername: 'custid', supplyerid: 'custid' },
      },
      {
        kind: 240012,
        from: 2000,
        event: 240003,
        goods: inspectedUnit,
        fields: {
          supplyername: 'factoryname',
          _supplyername: 'custid',
          supplyerid: 'custid',
          stockno: 'produceno',
        },
      },
      { kind: 240017, from: 2400 },
    ],
  },
  bills: after(2101, { days: 12 }),
  // The id of the supplier goes into both _supplyername and supplyerid, just as the imports fill
  // them, so the two have to change together.
  values: ({ partner, source }) => ({
    supplyername: partner?.name,
    _supplyername: partner?.id,
    supplyerid: partner?.id,
    stockno: source.stockno,
  }),
})
