import { supplier } from '../forms/vocabulary.ts'
import { billModule } from './bill.ts'
import type { Import } from './imports.ts'
import { attachments, costs, fees } from './parts.ts'
import { after } from './sample-bills.ts'

/** What has been sold, or is to be done, is bought at another price and from somebody else. */
const boughtGoods = {
  except: 'custid custname _custname linker _linker moneykind usdrate',
  goods: { price: 'costprice' },
  leftBy: [2101],
} satisfies Partial<Import>

const boughtPacking = {
  ...boughtGoods,
  ofPacking: true,
  caption: { zh: '导入配件', en: 'Import accessories' },
} satisfies Partial<Import>

export const purchase = billModule(2101, {
  caption: { zh: '采购合同', en: 'Purchase order' },
  prefix: 'PO',
  head: `stockno signdate! custname! custid! linker linkerid opcode! opname trackopcode trackopname contractno
    moneykind! usdrate rmbrate deliverydate totalprice chtimes billtype remark`,
  words: { custname: supplier, opcode: ['采购员', 'Buyer'] },
  card: 'stockno, custname, totalprice, opcode deliverydate',
  overview: 'stockno custname totalprice moneykind signdate',
  goods: {
    master: 'stockid',
    price: 'costprice',
    fields:
      'contractid contractno contractproductid hscode hsname hsename hsunit addtaxrate drawbackrate',
    values: (_, { contractno }, source) => ({
      contractno,
      contractid: source.contractid,
      contractproductid: source.id,
    }),
  },
  parts: [costs, fees, attachments()],
  settings: {
    removalFields: ['signdate'],
    tasks: [
      {
        id: 7,
        name: { zh: '待采购合同', en: 'Contracts to buy for' },
        from: 1700,
        kind: 210106,
        right: 210101,
      },
    ],
    imports: [
      { ...boughtGoods, kind: 210106, from: 1700, event: 210151, menu: '采购成品' },
      { ...boughtPacking, kind: 210117, from: 1700, event: 210156 },
      { ...boughtGoods, kind: 210105, from: 1801, event: 210150 },
      { ...boughtPacking, kind: 210112, from: 1801, event: 210152 },
      { kind: 210103, from: 501, goods: { price: 'costprice' } },
      { kind: 201121, detail: 2011211, from: 100, ofSuppliers: true },
      { kind: 210134, from: 100, table: 'contact', ofSuppliers: true },
    ],
    listPath: 'batch-get',
  },
  bills: after(1700, { days: 8, perSupplier: true }),
  values: ({ random, isStory }) => ({
    stocktype: isStory || random.next() > 0.1 ? 0 : 1,
    billtype: 0,
    chtimes: 0,
  }),
})
