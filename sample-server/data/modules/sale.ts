/*
 * Defines module 1700, the contracts from which several other modules derive their sample bills
 * through after. Custom tables and forms are declared first and then attached either to the bill
 * or to its goods lines. The sample contracts come from series, and the values function adds what
 * toHead doesn't supply. Two contracts have fixed ids because they differ from the rest in age or
 * length.
 */
import { formGroup, hidden, type CustomForm, type CustomTable } from '../forms/form.ts'
import { fields } from '../forms/vocabulary.ts'
import { linksTo } from '../links.ts'
import { billModule } from './bill.ts'
import { makeLines } from './goods.ts'
import { billBoxes } from './module.ts'
import { same } from './imports.ts'
import { attachments, costs, fees, income, sums } from './parts.ts'
import { dateAfter, series } from './sample-bills.ts'

/** The contract that can be followed from the inquiry to the payment. */
export const storyContractId = 2980

/** The contract with 200 lines of goods. */
export const longContractId = 2990

/**
 * Attached to the contract itself, unlike packing, which belongs to each goods line.
 */
const inspections: CustomTable = {
  id: 1711,
  name: '验货安排',
  showMode: 1,
  fields: [
    ...hidden('int', 'propertyid', '_mainid'),
    ...hidden('text', '_guid'),
    ...fields('inspectdate place passed', {
      inspectdate: ['验货日期', 'Inspected on', 'date', { is_custom: true }],
      place: ['验货地点', 'Place', 'text', { is_custom: true }],
      passed: ['合格', 'Passed', 'flag', { is_custom: true }],
    }),
  ],
  // Gives every contract one row, linked to it by its id in both propertyid and _mainid. The
  // inspection falls on the delivery date, so the contract must already have its deliverydate when
  // this runs.
  rows: ({ id, deliverydate }) => [
    {
      propertyid: id,
      _mainid: id,
      _guid: '',
      inspectdate: deliverydate,
      place: '宁波仓库',
      passed: '0',
    },
  ],
}

/**
 * Has no rows function, so only its fields are declared.
 */
const packing: CustomTable = {
  id: 1712,
  name: '包装要求',
  showMode: 1,
  fields: [
    ...hidden('int', 'propertyid', '_mainid'),
    ...fields('layer material', {
      layer: ['包装层次', 'Layer', 'text', { is_custom: true, length: 50 }],
      material: ['材料', 'Material', 'text', { is_custom: true }],
    }),
  ],
}

const customForms: CustomForm[] = [
  { id: 1721, kind: 'attachment', caption: '验货报告', fields: [] },
  {
    id: 1722,
    kind: 'bank_info',
    caption: '银行信息',
    fields: fields('id mainid recguid bankname accountname accountno'),
    path: 'common/bank-info-data',
    // One account per contract, computed from the id so that it stays the same between calls:
    // contract 2980 gets 10,000,000 + 2980 * 7 = 10020860.
    rows: ({ id, custname }) => [
      {
        id,
        mainid: id,
        recguid: `bank-${id}`,
        bankname: 'Deutsche Handelsbank',
        accountname: custname,
        accountno: `${10_000_000 + Number(id) * 7}`,
      },
    ],
  },
  {
    id: 1723,
    kind: 'declare_sum',
    caption: '报关汇总',
    fields: fields('id mainid recguid cdhsno cdhsname goodsnum piecenum ftotalprice declareprice', {
      cdhsno: ['海关编码', 'HS code', 'text', { length: 20 }],
    }),
    path: 'common/declare-sum-data',
    rows: () => [],
  },
  {
    id: 1724,
    kind: 'data_link',
    caption: '客户往来',
    fields: [],
    structure: { combine_to_parent: '0', link_list: linksTo([1700, 1600]) },
  },
]

/**
 * Two imports read module 1600: 170002 brings cost, fee and files along, while 170004 takes only
 * the product table and names goodscode and specno as unique. Their kinds must stay distinct.
 */
export const sale = billModule(1700, {
  caption: { zh: '销售合同', en: 'Sales contract' },
  prefix: 'SC',
  head: `contractno signdate! custname! custid! linker linkemail custcontractno opcode! opname
    moneykindid! exchangerate pricetermid paymodel trademode usdrate trafficmode boxmodelid batchmode transfermode
    deliverydate contractmoney chgno contractid inspector _inspector remark`,
  words: {
    // Its own ones, of which there is one each.
    contractno: ['合同号', 'Contract no.', 'text', { length: 50 }],
    custcontractno: ['客户合同号', "Customer's contract no.", 'text', { length: 50 }],
    inspector: [
      '验货编号',
      'Inspection no.',
      'text',
      { data_type: 15, is_custom: true, control_string: '自动编号|12', control_type: 28 },
    ],
    _inspector: ['_inspector', '_inspector', 'text', { is_visible: false }],
  },
  card: 'contractno, custname, contractmoney, opcode deliverydate',
  columns: `contractno custname contractmoney signdate deliverydate opcode custcontractno linker pricetermid
    createtime`,
  overview: 'contractno custname contractmoney moneykindid signdate',
  search: 'contractno custname custcontractno opcode signdate moneykindid contractmoney execstatus',
  quick: 'contractno custname custcontractno linker',
  goods: {
    master: 'contractid',
    fields: 'cdhsno cdhsname cdhsename cdhsunit addtaxrate drawbackrate procustcontractno',
    words: { procustcontractno: ['客户合同号', "Customer's contract no.", 'text', { length: 50 }] },
    // Copies the customer's contract number from the bill to each line. The two names aren't
    // listed as synonyms in same-fields, so takeOver would not match them.
    values: (_, { custcontractno }) => ({ procustcontractno: custcontractno }),
    customTables: [packing],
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
  parts: [
    sums,
    costs,
    income,
    fees,
    attachments({
      is_readonly: '0',
      attribute: {
        default_directory: [
          { filedirid: 1, dirname: '合同', moduleid: 1700, billid: 0, catalogid: 1700 },
        ],
      },
    }),
    () =>
      formGroup('image_info', { zh: '图片', en: 'Pictures' }, 0, [], {
        structure: { catalog_id: 170005 },
      }),
  ],
  customTables: [inspections],
  customForms,
  settings: {
    imports: [
      { kind: 170003, from: 501 },
      {
        kind: 170006,
        from: 100,
        fields: { ...same('moneykindid', 'pricetermid'), paymodel: 'settlemode' },
      },
      { kind: 170011, from: 100, table: 'contact', fields: same('linkemail') },
      { kind: 170002, from: 1600, with: ['cost', 'fee', 'files'], menu: '生成销售合同' },
      {
        kind: 170004,
        from: 1600,
        table: 'product',
        // Customer, discount and fees only come with the whole quotation.
        caption: { zh: '仅导入报价单货品', en: 'Only the goods of a quotation' },
        unique: ['goodscode', 'specno'],
      },
    ],
    listPath: 'batch-get',
    searchTables: { product: ['goodscode', 'goodscname', 'goodsunit'] },
    boxes: [
      ...billBoxes,
      {
        id: 20,
        type: 'custom',
        name: { zh: '大额合同', en: 'Large contracts' },
        parentId: 10,
        // Compares in CNY, as the rate is what one unit of the currency is worth: 200,000 at 7.8
        // is 1,560,000 and belongs here, 190,000 at 7.8 is 1,482,000 and doesn't. A missing amount
        // becomes NaN, which compares as false.
        holds: ({ contractmoney, exchangerate }) =>
          Number(contractmoney) * Number(exchangerate) > 1_500_000,
      },
      {
        id: 21,
        type: 'custom',
        name: { zh: '变更过的合同', en: 'Changed contracts' },
        parentId: 10,
        // Relies on chgno being a number: 0 keeps the contract out, but the text '0' would let it
        // in.
        holds: ({ chgno }) => !!chgno,
      },
    ],
    forUser: ({ id }) => ({ contractid: id }),
  },
  bills: series({
    count: 3000,
    perDay: 4,
    story: { id: storyContractId, daysAgo: 120 },
    // Contract 2990 is floor((3000 - 2990) / 4) = 2 days old, which is too young for stateOf to
    // approve it, so after derives nothing from its 200 lines. The story contract would be 5 days
    // old by the same count; daysAgo puts it at 120, early enough for its successors to lie in the
    // past.
    lines: (id, rate) =>
      makeLines({ id, rate, seed: 1700, count: id === longContractId ? 200 : undefined }),
  }),
  // The draws happen in the order of the properties. chgno comes last because it takes a second
  // draw only in about 4% of the contracts, and so shifts none of the other values. 海运 fills two
  // of the four places to come up more often.
  values: ({ random, createdAt }) => ({
    deliverydate: dateAfter(createdAt, random.between(30, 60)),
    custcontractno: `PO-${random.between(10_000, 99_999)}`,
    trademode: '一般贸易',
    trafficmode: random.pick(['海运', '海运', '空运', '铁路运输']),
    boxmodelid: random.pick(['1', '2']),
    batchmode: '允许',
    transfermode: '允许',
    chgno: random.next() < 0.04 ? random.between(1, 3) : 0,
    inspector: '',
  }),
})
