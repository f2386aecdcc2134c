/*
 * Defines module 2101, whose goods can be imported from contracts (1700), tasks (1801) and other
 * modules. The import entries are put together from the partial presets above the module, where a
 * later spread replaces an earlier one key by key. Sample bills are derived from approved bills of
 * 1801 and divided by supplier.
 */
import { ownMoney, supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import { toPacking } from './goods.ts'
import { plannedByTask, same, soldGoods, suppliedBy, type Import } from './imports.ts'
import { attachments, supplierCosts, supplierFees } from './parts.ts'
import { after } from './sample-bills.ts'

/** What has been sold, or is to be done, is bought at another price and from somebody else. */
const boughtGoods = {
  except: 'custid custname _custname linker _linker moneykind usdrate remark',
  isBought: true,
} satisfies Partial<Import>

const soldByContract = {
  from: 1700,
  goods: soldGoods,
  leftBy: suppliedBy,
} satisfies Partial<Import>

/**
 * Spread after soldByContract, so its goods replace that preset's goods as a whole; soldGoods has
 * to be repeated here or its mappings would be lost.
 */
const packingOfContract = {
  goods: { ...soldGoods, ...same('contractproductid') },
  // The row's own id is written after the spread, so it wins over a contractproductid the row
  // already has, and the packing refers to the contract line it was made from.
  inPlace: (row, parts) => toPacking({ ...row, contractproductid: row.id }, parts),
  caption: { zh: '从销售合同导入配件', en: 'Parts for a sales contract' },
} satisfies Partial<Import>

const packingOfTask = {
  inPlace: toPacking,
  within: suppliedBy,
  caption: { zh: '从任务单导入配件', en: 'Parts for a task order' },
} satisfies Partial<Import>

/**
 * With perSupplier, a task whose goods come from two suppliers yields two orders, each with only
 * its supplier's rows. Goods without a known supplier are grouped under supplier 0.
 */
export const purchase = billModule(2101, {
  caption: { zh: '采购合同', en: 'Purchase order' },
  prefix: 'PO',
  head: `stockno signdate! custname! custid! linker linkerid opcode! opname trackopcode trackopname contractno
    moneykind! usdrate rmbrate deliverydate totalprice chtimes billtype remark`,
  words: { custname: supplier, opcode: ['采购员', 'Buyer'], moneykind: ownMoney },
  card: 'stockno, custname, totalprice, opcode deliverydate',
  columns:
    'stockno custname totalprice moneykind signdate deliverydate opcode contractno createtime',
  overview: 'stockno custname totalprice moneykind signdate',
  goods: {
    master: 'stockid',
    price: 'costprice',
    fields:
      'contractid contractno contractproductid hscode hsname hsename hsunit addtaxrate drawbackrate',
  },
  parts: [supplierCosts, supplierFees, attachments()],
  settings: {
    removalFields: ['signdate'],
    tasks: [
      {
        id: 7,
        name: { zh: '待采购合同', en: 'Contracts to buy for' },
        from: 1700,
        kind: 210106,
        right: 210101,
        isOfProducts: true,
      },
      {
        id: 10,
        name: { zh: '待采购任务', en: 'Tasks to buy for' },
        from: 1801,
        kind: 210105,
        waitsFor: [210105, 210112],
        right: 210120,
        // Number() accepts the type as 3 or as '3'.
        when: ({ tasktype }) => Number(tasktype) === 3,
        isOwn: true,
      },
    ],
    imports: [
      { ...boughtGoods, ...soldByContract, kind: 210106, event: 210151, menu: '采购成品' },
      { ...boughtGoods, ...soldByContract, ...packingOfContract, kind: 210117, event: 210156 },
      { ...boughtGoods, ...plannedByTask, kind: 210105, event: 210150 },
      { ...boughtGoods, ...plannedByTask, ...packingOfTask, kind: 210112, event: 210152 },
      { kind: 210103, from: 501 },
      { kind: 201121, detail: 2011211, from: 100, ofSuppliers: true },
      { kind: 210134, from: 100, table: 'contact', ofSuppliers: true },
    ],
    listPath: 'batch-get',
  },
  bills: after(1801, {
    days: 5,
    perSupplier: true,
    // Compares without conversion, so tasktype has to be the number 3 in the source records.
    when: ({ tasktype, producttype }) => tasktype === 3 && !producttype,
  }),
  values: () => ({ stocktype: 0, billtype: 0, chtimes: 0 }),
})
