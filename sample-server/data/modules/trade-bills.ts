// What quotations and sales contracts have in common.
import { currencies, currencyId } from '../currencies.ts'
import { customers, type Customer } from '../customers.ts'
import {
  choice,
  field,
  formGroup,
  hidden,
  record,
  type Field,
  type FormGroup,
  type ListLayout,
} from '../forms/form.ts'
import { products, type Product, type ProductSpec } from '../products.ts'
import { Random } from '../random.ts'
import { users } from '../users.ts'
import { formatDateTime, type Text } from '../../texts.ts'
import { billBoxes, type BillModule, type Row } from './module.ts'

/** As many of the customers as the bills are made for. */
export const billedCustomers = () => customers(200)

export const dollar = currencies.find(({ code }) => code === 'USD')?.rate ?? 1

const day = 24 * 3_600_000
/** The newest bills are of today, so that a list of the last seven days has some. */
const today = new Date().setHours(0, 0, 0, 0)

/** Dates cross the wire with a time of day. */
export const dateAfter = (time: number, days: number) =>
  `${formatDateTime(time + days * day).slice(0, 10)} 00:00:00`

/** What the server keeps of a bill besides what a user writes. */
export const stateFields = [
  choice('approvestatus', '审批状态', 'Approval', 'DictApproveStatus', { is_readonly: true }),
  choice('execstatus', '执行状态', 'Progress', 'DictExecStatus', { is_readonly: true }),
  field('dateTime', 'createtime', '制单时间', 'Created on', { is_readonly: true }),
  ...hidden('int', 'id', 'approveflowid', 'editno'),
  ...hidden('text', 'status', 'isautono', 'recguid'),
]

export const customerFields = [
  ...record('custname', '客户', 'Customer', 'DictCustFast', { required: true }),
  // Filled with the customer's key when one is chosen; a bill without it belongs to nobody.
  field('int', 'custid', '客户', 'Customer', { is_visible: false, required: true }),
  ...record('linker', '联系人', 'Contact', 'DictCustLinkerFast', {
    parent_field_name: '_custname',
    parent_dict_field_name: 'custid',
  }),
]

export const ownerFields = [
  field('user', 'opcode', '业务员', 'Salesperson', { required: true }),
  field('text', 'opname', '业务员姓名', "Salesperson's name", { is_readonly: true, length: 50 }),
]

export const currencyFields = [
  choice('moneykindid', '币种', 'Currency', 'DictCurrency', { required: true, group: '条款' }),
  field('decimal', 'exchangerate', '汇率', 'Exchange rate', { precision: 6, group: '条款' }),
]

/** The lines of a bill. Who may not see costs gets neither the field nor what it holds. */
export const goodsFields = (masterField: string): Field[] => [
  ...hidden('int', 'id', masterField, 'productid', 'specid', 'sortid'),
  ...hidden('text', 'recguid', 'specguid'),
  field('text', 'goodscode', '产品编号', 'Product no.', { required: true, length: 50 }),
  field('text', 'specno', '规格编号', 'Spec no.', { length: 50 }),
  field('text', 'goodscname', '中文品名', 'Chinese name', { length: 200 }),
  field('text', 'goodsename', '英文品名', 'English name', { length: 200 }),
  field('text', 'goodsspec', '规格', 'Specification', { length: 100 }),
  field('text', 'color', '颜色', 'Colour', { length: 50, dict_name: 'DictColor' }),
  choice('goodsUnit', '单位', 'Unit', 'DictNumUnt', { required: true }),
  field('decimal', 'goodsNum', '数量', 'Quantity', { required: true }),
  field('decimal', 'price', '单价', 'Price', { precision: 4, required: true }),
  field('decimal', 'amount', '金额', 'Amount', { is_readonly: true }),
  field('decimal', 'costprice', '成本价', 'Cost', { precision: 4, right: 100242 }),
  field('int', 'packagenum', '每箱数量', 'Pieces per carton'),
  field('int', 'piecenum', '箱数', 'Cartons'),
  field('decimal', 'netweight', '净重', 'Net weight', { precision: 3 }),
  field('decimal', 'grossweight', '毛重', 'Gross weight', { precision: 3 }),
  field('decimal', 'goodsbulk', '体积', 'Volume', { precision: 3 }),
  choice('stdunit', '标准单位', 'Standard unit', 'DictNumUnt', { is_visible: false }),
  field('decimal', 'stdnum', '标准数量', 'Standard quantity', { is_visible: false }),
  field('decimal', 'unitrate', '换算率', 'Unit rate', { is_visible: false, precision: 6 }),
  field('text', 'remark', '备注', 'Remarks', { length: 500 }),
]

/** What lists show of the lines of a bill. */
const goodsList = {
  card: [['goodscname'], ['goodscode', 'specno'], ['goodsnum', 'goodsunit'], ['price', 'amount']],
  columns: [
    'goodscode',
    'goodscname',
    'goodsnum',
    'price',
    'amount',
    'goodsunit',
    'goodsspec',
    'color',
    'piecenum',
  ],
}

const costFields = [
  ...hidden('int', 'id', 'contractid'),
  ...hidden('text', 'recguid'),
  field('decimal', 'productsum', '产品金额', 'Sum of products', { is_readonly: true }),
  field('decimal', 'contractfeesum', '合同费用', 'Sum of fees', { is_readonly: true }),
  field('int', 'caldiscounttype', '折扣方式', 'Discount by'),
  field('decimal', 'discountrate', '折扣率', 'Discount rate', {
    sys_type: 'percentage',
    data_type: 31,
  }),
  field('decimal', 'discountamt', '折扣金额', 'Discount'),
  field('int', 'calcommtype', '佣金方式', 'Commission by'),
  field('decimal', 'commrate', '佣金率', 'Commission rate', {
    sys_type: 'percentage',
    data_type: 31,
  }),
  field('decimal', 'commamt', '佣金金额', 'Commission'),
  field('decimal', 'commmoneyone', '附加金额一', 'Additional amount 1'),
  field('decimal', 'commmoneytwo', '附加金额二', 'Additional amount 2'),
  field('int', 'claimfeetype', '扣款类型', 'Deduction'),
  field('decimal', 'contractamt', '合同净额', 'Net amount', { is_readonly: true }),
]

const feeFields = [
  ...hidden('int', 'id', 'mainid', 'contractid'),
  ...hidden('text', 'recguid'),
  choice('chargetype', '费用类型', 'Kind of fee', 'DictPaymentType', { required: true }),
  field('text', 'contractno', '合同号', 'Contract no.', { length: 50 }),
  choice('moneykind', '币种', 'Currency', 'DictCurrency', { required: true }),
  field('decimal', 'amount', '金额', 'Amount', { required: true }),
  field('text', 'remark', '备注', 'Remarks', { length: 200 }),
]

/** The tables of costs and fees; their forms follow the module's own. */
export const costGroups = (firstId: number): FormGroup[] => [
  formGroup('cost', { zh: '成本收益', en: 'Costs' }, firstId, costFields, {
    master: 'contractid',
    structure: { catalog_id: firstId },
  }),
  formGroup('income', { zh: '收益', en: 'Income' }, firstId + 10, costFields, { styles: [3] }),
  formGroup('fee', { zh: '费用', en: 'Fees' }, firstId + 20, feeFields, {
    master: 'mainid',
    list: {
      card: [['chargetype'], ['moneykind', 'amount'], ['remark']],
      columns: ['chargetype', 'moneykind', 'amount', 'remark'],
    },
    structure: { catalog_id: firstId + 20 },
  }),
]

export const attachmentGroup = (catalog_id: number, structure = {}) =>
  formGroup('attachment', { zh: '附件', en: 'Attachments' }, 0, [], {
    structure: { catalog_id, ...structure },
  })

type FormParts = Partial<Pick<FormGroup, 'sub' | 'customTables' | 'customForms'>>

interface TradeBill
  extends
    Pick<BillModule, 'moduleId' | 'module' | 'numberField' | 'listPath' | 'approvalRights'>,
    Pick<BillModule, 'editRight' | 'searchFields' | 'quickFields'>,
    Partial<Pick<BillModule, 'boxes' | 'searchTables' | 'forUser'>> {
  caption: Text
  head: Field[]
  overview: string[]
  list: ListLayout
  /** What the company has added, and the tables below the head besides the goods. */
  parts: FormParts
  /** The field of the goods that keeps the id of their bill. */
  master: string
  /** Fields that only the goods of this module have, what they hold, and what the company has added to them. */
  goods?: { fields: Field[]; valuesOf: (line: Line, bill: Row) => Row; parts: FormParts }
  series: BillSeries
  linesOf: (id: number, rate: number) => Line[]
  /** What the head holds besides what all such bills have. */
  valuesOf: (source: BillSource, amount: number) => Row
  /** The rows below a bill besides its goods, costs and fees. */
  tables?: (goodsOf: (bill: Row) => Row[]) => BillModule['tables']
}

/** A module whose bills sell goods to customers. */
export function tradeBill({
  caption,
  head,
  overview,
  list,
  parts,
  master,
  goods,
  series,
  linesOf,
  valuesOf,
  tables,
  ...module
}: TradeBill): BillModule {
  const { moduleId } = module
  const own = (number: number) => moduleId * 100 + number
  const goodsOf = (bill: Row) => {
    const lines = linesOf(Number(bill.id), Number(bill.exchangerate))
    return lines.map((line, index) =>
      Object.assign(toGoods(line, index, bill, master), goods?.valuesOf(line, bill)),
    )
  }
  const costs = {
    cost: (bill: Row) => makeCosts(bill, goodsOf(bill), makeFees(bill)),
    fee: makeFees,
  }
  return {
    idField: 'id',
    timeField: 'createtime',
    approvalType: own(1),
    boxes: billBoxes,
    searchTables: { product: ['goodscode', 'goodscname'] },
    ...module,
    main: formGroup('main', caption, own(11), head, {
      ...parts,
      overview,
      list,
      structure: { catalog_id: moduleId, log_kind: own(1), func_id: own(1) },
      sub: [
        formGroup(
          'product',
          { zh: '产品明细', en: 'Goods' },
          own(21),
          [...goodsFields(master), ...(goods?.fields ?? [])],
          {
            ...goods?.parts,
            master,
            list: goodsList,
            structure: {
              catalog_id: own(2),
              caption_detail: '产品',
              log_kind: own(1),
              func_id: own(2),
            },
          },
        ),
        ...(parts.sub ?? []),
      ],
    }),
    makeRecords: () =>
      makeBills(module, series, (source) => {
        const { amount, pictures } = summaryOf(linesOf(source.id, source.rate))
        return Object.assign(pictures, valuesOf(source, amount))
      }),
    tables: {
      product: goodsOf,
      ...(parts.sub?.some(({ name }) => name === 'cost') && costs),
      ...tables?.(goodsOf),
    },
  }
}

interface BillSource {
  id: number
  random: Random
  customer: Customer
  createdAt: number
  /** What one unit of the bill's currency is worth in CNY. */
  rate: number
}

interface BillSeries {
  count: number
  perDay: number
  /** In front of the year, the month and the number within it. */
  prefix: string
}

/** Bills of the last years, up to today. */
function makeBills(
  { moduleId, numberField }: Pick<BillModule, 'moduleId' | 'numberField'>,
  series: BillSeries,
  make: (source: BillSource) => Row,
): Row[] {
  const buyers = billedCustomers()
  const numbers = new Map<string, number>()
  return Array.from({ length: series.count }, (_, index) => {
    const id = index + 1
    const random = new Random(moduleId + id)
    const customer = random.pickEarly(buyers)
    const days = Math.floor((series.count - id) / series.perDay)
    const createdAt = today - days * day + (8 + (id % series.perDay)) * 3_600_000
    const rate = currencies.find(({ code }) => code === customer.currency)?.rate ?? 1
    const source = { id, random, customer, createdAt, rate }
    const head = headOf(source)
    const month = head.createtime.slice(2, 7).replace('-', '')
    numbers.set(month, (numbers.get(month) ?? 0) + 1)
    const number = `${series.prefix}${month}${`${numbers.get(month)}`.padStart(4, '0')}`
    // A hundred times as fast as a literal that so many fields are spread into.
    return Object.assign(head, { [numberField]: number }, make(source))
  })
}

function headOf({ id, random, customer, createdAt, rate }: BillSource) {
  const contact = random.pick(customer.contacts)
  const head = {
    id,
    custid: customer.id,
    custname: customer.name,
    _custname: customer.id,
    linker: contact.name,
    _linker: contact.id,
    opcode: customer.owner,
    opname: users.find(({ code }) => code === customer.owner)?.name ?? '',
    moneykindid: `${currencyId(customer.currency)}`,
    exchangerate: rate,
    pricetermid: customer.tradeTerm,
    recguid: `bill-${id}`,
    isautono: '1',
    editno: 1,
    createtime: formatDateTime(createdAt),
  }
  return Object.assign(head, stateOf(createdAt, random))
}

/** New bills are drafts or wait for approval, older ones are at work or done; a few went wrong. */
function stateOf(createdAt: number, random: Random) {
  const age = (today - createdAt) / day
  const luck = random.next()
  const state = (approvestatus: string, execstatus: string, status = '0') => ({
    approvestatus,
    execstatus,
    status,
    approveflowid: approvestatus === '0' ? 0 : 1,
  })
  if (luck < 0.02) return state('0', '0', '1')
  if (age < 3) return luck < 0.6 ? state('0', '0') : state('1', '0')
  if (luck < 0.05) return state('2', '3')
  return age < 90 || luck > 0.97 ? state('2', '1') : state(luck < 0.5 ? '3' : '2', '2')
}

interface Line {
  product: Product
  spec: ProductSpec
  cartons: number
  quantity: number
  price: number
  amount: number
}

interface LineSource {
  id: number
  /** What one unit of the bill's currency is worth in CNY. */
  rate: number
  seed: number
  /** Otherwise a few. */
  count?: number
}

/** What a bill is about: always the same for the same bill. */
export function makeLines({ id, rate, seed, count }: LineSource): Line[] {
  const random = new Random(seed + id * 31)
  return Array.from({ length: count ?? random.between(1, 7) }, () => {
    const product = random.pick(products)
    const spec = random.pick(product.specs)
    const cartons = random.between(5, 80)
    const quantity = cartons * product.piecesPerCarton
    const price = round((spec.fobPrice * dollar) / rate, 2)
    return { product, spec, cartons, quantity, price, amount: round(quantity * price, 2) }
  })
}

/** What a list shows of the goods of a bill. */
export const picturesOf = (goods: { productid?: unknown }[]) => ({
  __product_image_url: goods
    .slice(0, 4)
    .map(({ productid }) => pictureOf(Number(productid)))
    .join(';'),
  __product_count: `${goods.length}`,
})

/** What the head of a bill tells of its lines. */
const summaryOf = (lines: Line[]) => ({
  amount: round(
    lines.reduce((sum, line) => sum + line.amount, 0),
    2,
  ),
  pictures: picturesOf(lines.map(({ product }) => ({ productid: product.id }))),
})

function toGoods(
  { product, spec, cartons, quantity, price, amount }: Line,
  index: number,
  head: Row,
  masterField: string,
): Row {
  const grossweight = round(cartons * product.cartonWeight, 3)
  return {
    id: Number(head.id) * 1000 + index + 1,
    [masterField]: head.id,
    recguid: `line-${head.id}-${index + 1}`,
    sortid: index + 1,
    productid: product.id,
    specid: spec.id,
    specguid: `spec-${spec.id}`,
    goodscode: product.code,
    specno: spec.code,
    goodscname: product.name.zh,
    goodsename: product.name.en,
    goodsspec: spec.size,
    color: spec.colour.zh,
    goodsunit: product.unit,
    goodsnum: quantity,
    price,
    amount,
    costprice: product.costPrice,
    packagenum: product.piecesPerCarton,
    piecenum: cartons,
    netweight: round(grossweight * 0.92, 3),
    grossweight,
    goodsbulk: round(cartons * 0.06, 3),
    stdunit: product.unit,
    stdnum: quantity,
    unitrate: 1,
    remark: '',
    __product_image_url: pictureOf(product.id),
  }
}

export const pictureOf = (productId: number) => `/file/thumbnail?product_id=${productId}`

export const sumOf = (rows: Row[], column: string) =>
  round(
    rows.reduce((sum, row) => sum + Number(row[column]), 0),
    3,
  )

export const round = (number: number, decimals: number) => Number(number.toFixed(decimals))

function makeCosts(head: Row, goods: Row[], fees: Row[]): Row[] {
  const productsum = sumOf(goods, 'amount')
  const contractfeesum = sumOf(fees, 'amount')
  const commamt = round(productsum * 0.03, 2)
  return [
    {
      id: head.id,
      contractid: head.id,
      recguid: `cost-${head.id}`,
      productsum,
      contractfeesum,
      caldiscounttype: 0,
      discountrate: 0,
      discountamt: 0,
      calcommtype: 0,
      commrate: 3,
      commamt,
      commmoneyone: 0,
      commmoneytwo: 0,
      claimfeetype: 0,
      contractamt: round(productsum + contractfeesum - commamt, 2),
    },
  ]
}

function makeFees(head: Row): Row[] {
  const random = new Random(Number(head.id) * 17)
  return ['301', '302'].slice(0, random.between(0, 2)).map((chargetype, index) => ({
    id: Number(head.id) * 10 + index,
    mainid: head.id,
    contractid: head.id,
    recguid: `fee-${head.id}-${index}`,
    chargetype,
    contractno: head.contractno ?? head.quotedno,
    moneykind: head.moneykindid,
    amount: random.between(8, 60) * 10,
    remark: '',
  }))
}
