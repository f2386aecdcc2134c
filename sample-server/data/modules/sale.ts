import { attachmentsOf, directoriesOf } from '../bill-files.ts'
import { choice, field, formGroup, hidden } from '../forms/form.ts'
import { linksTo } from '../links.ts'
import { billBoxes } from './module.ts'
import {
  attachmentGroup,
  costGroups,
  currencyFields,
  customerFields,
  dateAfter,
  dollar,
  makeLines,
  ownerFields,
  round,
  stateFields,
  sumOf,
  tradeBill,
} from './trade-bills.ts'

/** The contract with 200 lines of goods. */
export const longContractId = 2990

const head = [
  field('text', 'contractno', '合同号', 'Contract no.', { data_type: 15, length: 50 }),
  ...hidden('text', '__contractno'),
  field('date', 'signdate', '合同日期', 'Contract date', { required: true }),
  ...customerFields,
  field('text', 'linkemail', '联系人邮箱', "Contact's email", { length: 200 }),
  field('text', 'custcontractno', '客户合同号', "Customer's contract no.", { length: 50 }),
  ...ownerFields,
  ...currencyFields,
  choice('pricetermid', '价格条款', 'Price terms', 'DictPriceTerm', { group: '条款' }),
  choice('paymodel', '付款方式', 'Terms of payment', 'DictPayMode', { group: '条款' }),
  choice('trademode', '贸易方式', 'Mode of trade', 'DictTradeMode', { group: '条款' }),
  field('decimal', 'usdrate', '美元汇率', 'Rate to USD', { precision: 6, group: '条款' }),
  choice('trafficmode', '运输方式', 'Mode of transport', 'DictTrafficMode', { group: '运输' }),
  choice('boxmodelid', '装箱方式', 'Loading', 'DictBoxModel', { group: '运输' }),
  choice('batchmode', '分批装运', 'Partial shipment', 'DictBatchMode', { group: '运输' }),
  choice('transfermode', '转运', 'Transshipment', 'DictTransferMode', { group: '运输' }),
  field('date', 'deliverydate', '交货日期', 'Delivery date', { group: '运输' }),
  field('decimal', 'contractmoney', '合同金额', 'Amount', { is_readonly: true }),
  ...stateFields,
  ...hidden('int', 'chgno', 'contractid'),
  field('text', 'inspector', '验货编号', 'Inspection no.', {
    data_type: 15,
    is_custom: true,
    control_string: '自动编号|12',
    control_type: 28,
  }),
  ...hidden('text', '_inspector'),
  field('memo', 'remark', '备注', 'Remarks'),
]

const customsFields = [
  choice('cdhsno', '海关编码', 'HS code', 'DictHSCode', { group: '报关' }),
  field('text', 'cdhsname', '报关品名', 'Declared as', { length: 200, group: '报关' }),
  field('text', 'cdhsename', '英文报关品名', 'Declared as (English)', {
    length: 200,
    group: '报关',
  }),
  choice('cdhsunit', '报关单位', 'Declared unit', 'DictNumUnt', { group: '报关' }),
  field('decimal', 'addtaxrate', '增值税率', 'VAT rate', { group: '报关' }),
  field('decimal', 'drawbackrate', '退税率', 'Refund rate', { group: '报关' }),
  field('text', 'procustcontractno', '客户合同号', "Customer's contract no.", { length: 50 }),
]

/** One card below the goods; the first two say whose it is. */
const sums = [
  ...hidden('int', 'id', 'moduleid', 'billid'),
  field('flag', 'sumkind', '自动合计', 'Add up by itself'),
  field('decimal', 'tnum', '总箱数', 'Cartons'),
  field('memo', 'tnummemo', '箱数明细', 'Cartons in detail'),
  field('decimal', 'tqty', '总数量', 'Quantity'),
  field('memo', 'tqtymemo', '数量明细', 'Quantity in detail'),
  field('decimal', 'tnw', '总净重', 'Net weight', { precision: 3 }),
  field('decimal', 'tgw', '总毛重', 'Gross weight', { precision: 3 }),
  field('decimal', 'tmeas', '总体积', 'Volume', { precision: 3 }),
]

export const sale = tradeBill({
  moduleId: 1700,
  module: 'sale',
  caption: { zh: '外销合同', en: 'Sales contract' },
  numberField: 'contractno',
  listPath: 'batch-get',
  approvalRights: {
    submit: 170001,
    approve: 0,
    returnToDraft: 0,
    resume: 170018,
    finish: 170014,
    revoke: 170006,
    abort: 170007,
    resumeAborted: 170007,
  },
  editRight: 170001,
  head,
  overview: ['contractno', 'custname', 'contractmoney', 'moneykindid', 'signdate'],
  list: {
    card: [['contractno'], ['custname'], ['contractmoney'], ['opcode', 'deliverydate']],
    columns: [
      'contractno',
      'custname',
      'contractmoney',
      'signdate',
      'deliverydate',
      'opname',
      'custcontractno',
      'linker',
      'pricetermid',
      'createtime',
    ],
  },
  parts: {
    sub: [
      formGroup('bill_sum', { zh: '合计', en: 'Sums' }, 170061, sums, {
        master: 'billid',
        structure: { catalog_id: 170006 },
      }),
      ...costGroups(170031),
      attachmentGroup(1700, {
        is_readonly: '0',
        attribute: {
          default_directory: [
            { filedirid: 1, dirname: '合同', moduleid: 1700, billid: 0, catalogid: 1700 },
          ],
        },
      }),
      formGroup('image_info', { zh: '图片', en: 'Pictures' }, 0, [], {
        structure: { catalog_id: 170005, edit_visible: 1, detail_visible: '0' },
      }),
    ],
    customTables: [
      {
        id: 1711,
        name: '验货安排',
        showMode: 1,
        fields: [
          ...hidden('int', 'propertyid', '_mainid'),
          ...hidden('text', '_guid'),
          field('date', 'inspectdate', '验货日期', 'Inspected on', { is_custom: true }),
          field('text', 'place', '验货地点', 'Place', { is_custom: true, length: 100 }),
          field('flag', 'passed', '合格', 'Passed', { is_custom: true }),
        ],
      },
    ],
    customForms: [
      { id: 1721, kind: 'attachment', caption: '验货报告', fields: [] },
      {
        id: 1722,
        kind: 'bank_info',
        caption: '银行信息',
        fields: [
          ...hidden('int', 'id', 'mainid'),
          ...hidden('text', 'recguid'),
          field('text', 'bankname', '银行名称', 'Bank', { length: 200 }),
          field('text', 'accountname', '户名', 'Account name', { length: 200 }),
          field('text', 'accountno', '账号', 'Account no.', { length: 50 }),
        ],
      },
      {
        id: 1723,
        kind: 'declare_sum',
        caption: '报关汇总',
        fields: [
          ...hidden('int', 'id', 'mainid'),
          ...hidden('text', 'recguid'),
          field('text', 'cdhsno', '海关编码', 'HS code', { length: 20 }),
          field('text', 'cdhsname', '报关品名', 'Declared as', { length: 200 }),
          field('decimal', 'goodsnum', '数量', 'Quantity'),
          field('decimal', 'piecenum', '箱数', 'Cartons'),
          field('decimal', 'ftotalprice', '总价', 'Total'),
          field('decimal', 'declareprice', '报关单价', 'Declared price', { precision: 4 }),
        ],
      },
      {
        id: 1724,
        kind: 'data_link',
        caption: '客户往来',
        fields: [],
        structure: { combine_to_parent: '0', link_list: linksTo([1700, 1600]) },
      },
    ],
  },
  master: 'contractid',
  goods: {
    fields: customsFields,
    valuesOf: ({ product }, { custcontractno }) => ({
      cdhsno: product.hsCode,
      cdhsname: product.name.zh,
      cdhsename: product.name.en,
      cdhsunit: product.unit,
      addtaxrate: 13,
      drawbackrate: 13,
      procustcontractno: custcontractno,
    }),
    parts: {
      customTables: [
        {
          id: 1712,
          name: '包装要求',
          showMode: 1,
          fields: [
            ...hidden('int', 'propertyid', '_mainid'),
            field('text', 'layer', '包装层次', 'Layer', { is_custom: true, length: 50 }),
            field('text', 'material', '材料', 'Material', { is_custom: true, length: 100 }),
          ],
        },
      ],
      customForms: [
        {
          id: 1713,
          kind: 'data_link',
          caption: '关联数据',
          fields: [],
          structure: { combine_to_parent: '1', link_list: linksTo([501]) },
        },
      ],
    },
  },
  boxes: [
    ...billBoxes,
    {
      id: 20,
      type: 'custom',
      name: { zh: '大额合同', en: 'Large contracts' },
      parentId: 10,
      holds: ({ contractmoney, exchangerate }) =>
        Number(contractmoney) * Number(exchangerate) > 1_500_000,
    },
    {
      id: 21,
      type: 'custom',
      name: { zh: '变更过的合同', en: 'Changed contracts' },
      parentId: 10,
      holds: ({ chgno }) => !!chgno,
    },
  ],
  searchFields: [
    'contractno',
    'custname',
    'custcontractno',
    'opcode',
    'signdate',
    'moneykindid',
    'contractmoney',
    'execstatus',
  ],
  searchTables: { product: ['goodscode', 'goodscname', 'goodsunit'] },
  quickFields: ['contractno', 'custname', 'custcontractno', 'linker'],
  series: { count: 3000, perDay: 4, prefix: 'SC' },
  linesOf: (id, rate) =>
    makeLines({ id, rate, seed: 1700, count: id === longContractId ? 200 : undefined }),
  valuesOf: ({ random, customer, rate, createdAt }, amount) => ({
    contractmoney: amount,
    signdate: dateAfter(createdAt, 0),
    deliverydate: dateAfter(createdAt, random.between(30, 60)),
    linkemail: customer.contacts[0]?.email ?? '',
    custcontractno: `PO-${random.between(10_000, 99_999)}`,
    usdrate: round(rate / dollar, 6),
    paymodel: random.pick(['电汇', '电汇', '信用证']),
    trademode: '一般贸易',
    trafficmode: random.pick(['海运', '海运', '空运', '铁路运输']),
    boxmodelid: random.pick(['1', '2']),
    batchmode: '允许',
    transfermode: '允许',
    chgno: random.next() < 0.04 ? random.between(1, 3) : 0,
    inspector: '',
    remark: '',
  }),
  forUser: ({ id }) => ({ contractid: id }),
  tables: (goodsOf) => ({
    bill_sum: (head) => {
      const rows = goodsOf(head)
      const listed = (column: string) => rows.map((row) => `${row[column]}\n`).join('')
      return [
        {
          id: head.id,
          moduleid: 1700,
          billid: head.id,
          sumkind: '1',
          tnum: sumOf(rows, 'piecenum'),
          tnummemo: listed('piecenum'),
          tqty: sumOf(rows, 'goodsnum'),
          tqtymemo: listed('goodsnum'),
          tnw: sumOf(rows, 'netweight'),
          tgw: sumOf(rows, 'grossweight'),
          tmeas: sumOf(rows, 'goodsbulk'),
        },
      ]
    },
    declare_sum: () => [],
    'files 1700': attachmentsOf(1700),
    'directories 1700': directoriesOf(1700),
    'custom 1711': ({ id, deliverydate }) => [
      {
        propertyid: id,
        _mainid: id,
        _guid: '',
        inspectdate: deliverydate,
        place: '宁波仓库',
        passed: '0',
      },
    ],
    bank_info: ({ id, custname }) => [
      {
        id,
        mainid: id,
        recguid: `bank-${id}`,
        bankname: 'Deutsche Handelsbank',
        accountname: custname,
        accountno: `${10_000_000 + Number(id) * 7}`,
      },
    ],
  }),
})
