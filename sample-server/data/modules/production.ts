/*
 * Defines production orders, for goods made by a supplier's factory or by the company itself. The
 * goods come from planned tasks, from the product range or from a contract, and madeGoods keeps
 * the customer's contact and money fields out of the first and the last. producetype tells the two
 * kinds of orders apart: values sets it together with the factory, and forUser passes the factory
 * on as custid unless it is 0.
 */
import { company } from '../company.ts'
import { ownMoney } from '../forms/vocabulary.ts'
import { supplierPartner } from '../partners.ts'
import { billModule } from './bill.ts'
import { productOf } from './goods.ts'
import { plannedByTask, soldGoods, suppliedBy, type Import } from './imports.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'

/** A factory learns neither what the customer pays nor whom to call there. */
const madeGoods = {
  except: 'linker _linker telno moneykind usdrate rmbrate remark',
  isBought: true,
} satisfies Partial<Import>

/**
 * The list of tasks and the import that takes them share the kind 200001, so change both together.
 * In the imports, what follows a spread wins over it, which is why kind comes after plannedByTask.
 */
export const production = billModule(2000, {
  caption: { zh: '生产单', en: 'Production order' },
  prefix: 'PR',
  head: `produceno producedate! companyid fbankid factoryname factoryid linker telno custopname custopcode opcode! opname
    trackopcode trackopname moneykind usdrate rmbrate billtype producetype contractno deliverydate finishdate chtimes
    remark`,
  words: {
    companyid: ['公司', 'Company', 'DictCompany'],
    linker: ['联系人', 'Contact', 'text', { is_visible: false }],
    opcode: ['制单人', 'Made by'],
    moneykind: ownMoney,
    fbankid: ['银行账户', 'Bank account', 'int', { is_visible: false }],
    factoryname: ['生产工厂', 'Factory', 'text'],
    factoryid: ['工厂', 'Factory', 'int', { is_visible: false }],
    custopname: ['工厂联系人', 'Contact at the factory', 'DictCustLinkerFast', { length: 50 }],
    custopcode: ['工厂联系人代码', 'Code of that contact', 'text', { is_visible: false }],
    billtype: ['来源', 'Comes from', 'int', { is_visible: false }],
    producetype: ['生产类型', 'Kind of production', 'int', { is_visible: false }],
    finishdate: ['完成日期', 'Finished on', 'date'],
  },
  card: 'produceno, factoryname, contractno, opcode deliverydate',
  columns: 'produceno producedate factoryname contractno opcode deliverydate',
  overview: 'produceno factoryname contractno producedate',
  goods: {
    master: 'produceid',
    price: 'costprice',
    colour: 'goodscolor',
    fields: 'contractno contractid contractproductid',
    words: {
      goodscolor: ['颜色', 'Colour', 'DictGoodsColor', { length: 50 }],
      contractproductid: ['合同产品', 'Goods of the contract', 'int', { is_visible: false }],
    },
  },
  parts: [attachments()],
  settings: {
    // What the company makes itself has no supplier.
    forUser: ({ producetype, factoryid }) => (Number(producetype) ? { custid: factoryid } : {}),
    tasks: [
      {
        id: 9,
        name: { zh: '待生产任务', en: 'Tasks to make goods for' },
        from: 1801,
        kind: 200001,
        right: 200001,
        // Converted first, so that a tasktype of '1' kept as text counts too.
        when: ({ tasktype }) => Number(tasktype) === 1,
      },
    ],
    imports: [
      { ...madeGoods, ...plannedByTask, kind: 200001 },
      { kind: 200004, from: 501 },
      {
        ...madeGoods,
        kind: 200005,
        from: 1700,
        goods: soldGoods,
        leftBy: suppliedBy,
      },
    ],
  },
  bills: after(1801, { days: 6, isInternal: true, when: ({ tasktype }) => tasktype === 1 }),
  values({ id }, [row = {}]) {
    // Odd ids go to a factory and even ones stay in the house: order 7 gets 1, order 8 gets 0.
    const producetype = id % 2
    // The first row of goods alone picks the factory, even if other rows have another supplier.
    // When its product isn't found, supplier 1 steps in; an order without goods gets an empty row,
    // so that reading it doesn't fail.
    const factory = producetype ? supplierPartner(productOf(row)?.supplierId ?? 1) : undefined
    // For an order made in the house there is no factory, and the company's own id and name take
    // its place.
    return {
      producetype,
      billtype: 1,
      factoryid: factory?.id ?? company.id,
      factoryname: factory?.name ?? company.name.zh,
      chtimes: 0,
    }
  },
})
