/*
 * Turns short texts of field names into the finished fields of a form, so that modules need not
 * repeat captions, kinds and options. A text is split at its blanks, each name is looked up in
 * lower case, and the kind of the word found decides which builder from form.ts makes the field. A
 * form's own words come first, then the fields that no form shows, then the common vocabulary. A
 * name found nowhere throws, so a misspelt one cannot quietly vanish from a form. The tables are
 * filled on loading and only read afterwards.
 */
import { currencyId } from '../currencies.ts'
import { field, hidden, record, type Field, type FieldKind, type FieldOptions } from './form.ts'

/**
 * What a field is called, and its kind: how it is kept, or the dictionary that it is chosen from. Of a "Fast" dictionary
 * a record is chosen, and the field with the underscore takes its key.
 */
type Word = readonly [
  zh: string,
  en: string,
  kind: FieldKind | `Dict${string}`,
  options?: FieldOptions,
]

/** Words of one form alone. Without a kind they only call a field of the vocabulary otherwise. */
export type OwnWords = Record<string, Word | readonly [zh: string, en: string]>

/**
 * This object and those below are shared by many words, so nothing may write to them. A word with
 * a single set of options takes the object itself; toFields spreads it into a new one for each
 * field.
 */
const customs = { group: '报关信息' }
const terms = { group: '条款' }
const transport = { group: '运输' }
/**
 * Group and precision together, for a price that stands under the heading of prices. The words
 * price and costprice set only the precision, because they carry no group.
 */
const prices = { group: '价格', precision: 4 }
/**
 * A word with this option still has captions and can be marked as required. That sets it apart
 * from the names in unseenFields, which come without captions.
 */
const unseen = { is_visible: false }
/**
 * Mostly for sums that follow from other fields. In formulas.ts, for instance, productsum is the
 * sum of the amounts of the goods, and typing over it would break that link.
 */
const fixed = { is_readonly: true }
/**
 * Not every rate takes this: addrate, backrate, discountrate and commrate do, while cdaddrate,
 * cdbackrate, addtaxrate and drawbackrate are plain decimals.
 */
const percentage = { sys_type: 'percentage', data_type: 31 }
/**
 * Finer than the 4 of prices, since a rate is multiplied with whole amounts. It serves the
 * exchange rates and also unitrate, the pieces per unit.
 */
const rate = { precision: 6 }
/** Bills name all contracts that their goods are for. */
const severalContracts = { length: 500 }

/** What a field says that takes suppliers alone: they stand in one dictionary with the customers. */
export const SUPPLIERS = '3'

/**
 * Meant to be given as an own word, for example for custname. It has a kind, so it replaces the
 * common word as a whole. A pair of captions alone would call the field a supplier but leave out
 * the control_string that narrows the dictionary.
 */
export const supplier: Word = ['供应商', 'Supplier', 'DictCustFast', { control_string: SUPPLIERS }]

/** The currency of a bill that buys: the company's own, unless somebody chooses another one. */
export const ownMoney: Word = [
  '币种',
  'Currency',
  'DictCurrency',
  { ...terms, default_value: `${currencyId('CNY')}` },
]

/** What every form calls its fields, by their names in lower case. */
const vocabulary: Record<string, Word> = {
  // Numbers by which people know a bill
  contractno: ['合同号', 'Contract no.', 'text', severalContracts],
  salecontractno: ['销售合同号', 'Sales contract no.', 'text', severalContracts],
  custcontractno: ['客户合同号', "Customer's contract no.", 'text', severalContracts],
  quotedno: ['报价单号', 'Quotation no.', 'text', { length: 50 }],
  invoiceno: ['发票号', 'Invoice no.', 'text', { length: 50 }],
  carryinvoiceno: ['出运发票号', 'Shipment no.', 'text', { length: 50 }],
  noticeno: ['通知单号', 'Notice no.', 'text', { length: 50 }],
  taskno: ['任务单号', 'Task no.', 'text', { length: 50 }],
  inquiretaskno: ['询价任务号', 'Inquiry task no.', 'text', { length: 50 }],
  inquireno: ['询价单号', 'Inquiry no.', 'text', { length: 50 }],
  stockno: ['采购单号', 'Purchase no.', 'text', { length: 50 }],
  produceno: ['生产单号', 'Production no.', 'text', { length: 50 }],
  inspectno: ['验货单号', 'Inspection no.', 'text', { length: 50 }],
  sampleno: ['样品单号', 'Sample no.', 'text', { length: 50 }],
  notifyno: ['打样通知号', 'Sample notice no.', 'text', { length: 50 }],
  scheduleno: ['通知单号', 'Notice no.', 'text', { length: 50 }],
  instoreno: ['入库单号', 'Inbound no.', 'text', { length: 50 }],
  outstoreno: ['出库单号', 'Outbound no.', 'text', { length: 50 }],
  examineno: ['质检单号', 'Inspection no.', 'text', { length: 50 }],
  transferno: ['调拨单号', 'Movement no.', 'text', { length: 50 }],
  checkno: ['盘点单号', 'Counting no.', 'text', { length: 50 }],
  bankslipno: ['水单号', 'Bank slip no.', 'text', { length: 50 }],
  paymentreqno: ['付款申请号', 'Payment request no.', 'text', { length: 50 }],
  feeno: ['费用单号', 'Fee no.', 'text', { length: 50 }],
  reqno: ['申请单号', 'Request no.', 'text', { length: 50 }],
  jsdno: ['结算单号', 'Settlement no.', 'text', { length: 50 }],

  // Dates
  signdate: ['合同日期', 'Contract date', 'date'],
  quoteddate: ['报价日期', 'Quotation date', 'date'],
  validdate: ['有效期至', 'Valid until', 'date'],
  orderdate: ['下单日期', 'Order date', 'date'],
  producedate: ['生产日期', 'Production date', 'date'],
  inspectdate: ['验货日期', 'Inspected on', 'date'],
  carrydate: ['出运日期', 'Shipment date', 'date'],
  invoicedate: ['发票日期', 'Invoice date', 'date'],
  noticedate: ['通知日期', 'Notice date', 'date'],
  deliverydate: ['交货日期', 'Delivery date', 'date', transport],
  occurdate: ['发生日期', 'Date', 'date'],
  writetime: ['填写日期', 'Written on', 'date'],
  instoredate: ['入库日期', 'Received on', 'date'],
  outstoredate: ['出库日期', 'Sent out on', 'date'],
  createtime: ['制单时间', 'Created on', 'dateTime', fixed],

  // People
  custname: ['客户', 'Customer', 'DictCustFast'],
  // Filled with the customer's key when one is chosen; a bill without it belongs to nobody.
  custid: ['客户', 'Customer', 'int', unseen],
  linker: [
    '联系人',
    'Contact',
    'DictCustLinkerFast',
    { parent_field_name: '_custname', parent_dict_field_name: 'custid' },
  ],
  linkemail: ['联系人邮箱', "Contact's email", 'text'],
  linktel: ['联系人电话', "Contact's phone", 'text', { length: 50 }],
  telno: ['联系电话', 'Phone', 'text', { length: 50 }],
  supplyername: ['供应商', 'Supplier', 'text'],
  opcode: ['业务员', 'Salesperson', 'user'],
  trackopname: ['跟单员', 'Merchandiser', 'user'],
  inopname: ['入库员', 'Received by', 'user'],
  inopcode: ['入库员代码', "Receiver's code", 'text', unseen],
  outopname: ['出库员', 'Sent out by', 'user'],
  outopcode: ['出库员代码', "Sender's code", 'text', unseen],
  country: ['国家', 'Country', 'DictCountry'],

  // Money
  moneykindid: ['币种', 'Currency', 'DictCurrency', terms],
  moneykind: ['币种', 'Currency', 'DictCurrency', terms],
  exchangerate: ['汇率', 'Exchange rate', 'decimal', { ...rate, ...terms }],
  usdrate: ['美元汇率', 'Rate to USD', 'decimal', { ...rate, ...terms }],
  rmbrate: ['人民币汇率', 'Rate to CNY', 'decimal', { ...rate, ...terms }],
  contractmoney: ['合同金额', 'Amount', 'decimal', fixed],
  fctotalmoney: ['总金额', 'Amount', 'decimal', fixed],
  totalprice: ['总金额', 'Amount', 'decimal', fixed],
  invoicemoney: ['发票金额', 'Amount', 'decimal', fixed],
  noticemoney: ['开票金额', 'Amount', 'decimal', fixed],
  amount: ['金额', 'Amount', 'decimal', fixed],
  price: ['单价', 'Price', 'decimal', { precision: 4 }],
  costprice: ['成本价', 'Cost', 'decimal', { precision: 4, right: 50121 }],
  chargetype: ['费用类型', 'Kind of fee', 'DictPaymentType'],

  // Terms
  pricetermid: ['价格条款', 'Price terms', 'DictPriceTerm', terms],
  paymodel: ['付款方式', 'Terms of payment', 'DictPayMode', terms],
  paymode: ['付款方式', 'Terms of payment', 'DictPayMode', terms],
  priceterm: ['价格条款', 'Price terms', 'DictPriceTerm', terms],
  settlemode: ['结算方式', 'Settled by', 'DictPayMode', terms],
  transmode: ['运输方式', 'Mode of transport', 'DictTrafficMode', transport],
  trademode: ['贸易方式', 'Mode of trade', 'DictTradeMode', terms],
  trafficmode: ['运输方式', 'Mode of transport', 'DictTrafficMode', transport],
  boxmodelid: ['装箱方式', 'Loading', 'DictBoxModel', transport],
  batchmode: ['分批装运', 'Partial shipment', 'DictBatchMode', transport],
  transfermode: ['转运', 'Transshipment', 'DictTransferMode', transport],

  // Goods
  goodscode: ['产品编号', 'Product no.', 'text', { length: 50 }],
  specno: ['规格编号', 'Spec no.', 'text', { length: 50 }],
  barcode: ['条形码', 'Bar code', 'text', { length: 20, control_type: 51 }],
  goodscname: ['中文品名', 'Chinese name', 'text'],
  goodsename: ['英文品名', 'English name', 'text'],
  goodsspec: ['规格', 'Specification', 'text', { length: 100 }],
  color: ['颜色', 'Colour', 'DictGoodsColor', { length: 50 }],
  goodsunit: ['单位', 'Unit', 'DictNumUnt'],
  goodsnum: ['数量', 'Quantity', 'decimal'],
  num: ['数量', 'Quantity', 'decimal'],
  packagenum: ['每箱数量', 'Pieces per carton', 'int'],
  piecenum: ['箱数', 'Cartons', 'int'],
  netweight: ['净重', 'Net weight', 'weight'],
  grossweight: ['毛重', 'Gross weight', 'weight'],
  goodsbulk: ['体积', 'Volume', 'weight'],
  stdunit: ['标准单位', 'Standard unit', 'DictNumUnt', unseen],
  stdnum: ['标准数量', 'Standard quantity', 'decimal', unseen],
  unitrate: ['每单位件数', 'Pieces per unit', 'decimal', { ...unseen, ...rate }],
  lotno: ['批号', 'Batch', 'text', { length: 50 }],
  storageid: ['仓库', 'Warehouse', 'DictStorage'],
  instorageid: ['仓库', 'Warehouse', 'DictStorage'],
  outstorageid: ['仓库', 'Warehouse', 'DictStorage'],
  locationid: ['货位', 'Location', 'Dict_Location'],
  fobprice: ['外销价 (USD)', 'Sales price (USD)', 'decimal', prices],
  partsname: ['配件名称', 'Part', 'text'],
  partsnum: ['数量', 'Quantity', 'decimal'],
  partsunit: ['单位', 'Unit', 'DictNumUnt'],

  // Customs
  hscode: ['海关编码', 'HS code', 'DictHSCode', customs],
  hsname: ['报关品名', 'Declared as', 'text', customs],
  hsename: ['英文报关品名', 'Declared as (English)', 'text', customs],
  hsunit: ['报关单位', 'Declared unit', 'DictNumUnt', customs],
  cdhsno: ['海关编码', 'HS code', 'DictHSCode', customs],
  hsno: ['海关编码', 'HS code', 'DictHSCode', customs],
  cdhsname: ['报关品名', 'Declared as', 'text', customs],
  cdhsename: ['英文报关品名', 'Declared as (English)', 'text', customs],
  cdhsunit: ['报关单位', 'Declared unit', 'DictNumUnt', customs],
  cdaddrate: ['增值税率', 'VAT rate', 'decimal', customs],
  cdbackrate: ['退税率', 'Refund rate', 'decimal', customs],
  billgoodsname: ['报关品名', 'Declared as', 'text', customs],
  billgoodsename: ['英文报关品名', 'Declared as (English)', 'text', customs],
  addrate: ['增值税率', 'VAT rate', 'decimal', { ...percentage, ...customs }],
  backrate: ['退税率', 'Refund rate', 'decimal', { ...percentage, ...customs }],
  addtaxrate: ['增值税率', 'VAT rate', 'decimal', customs],
  drawbackrate: ['退税率', 'Refund rate', 'decimal', customs],

  // Costs and sums
  productsum: ['产品金额', 'Sum of products', 'decimal', fixed],
  contractfeesum: ['合同费用', 'Sum of fees', 'decimal', fixed],
  caldiscounttype: ['折扣方式', 'Discount by', 'int'],
  discountrate: ['折扣率', 'Discount rate', 'decimal', percentage],
  discountamt: ['折扣金额', 'Discount', 'decimal'],
  calcommtype: ['佣金方式', 'Commission by', 'int'],
  commrate: ['佣金率', 'Commission rate', 'decimal', percentage],
  commamt: ['佣金金额', 'Commission', 'decimal'],
  commmoneyone: ['附加金额一', 'Additional amount 1', 'decimal'],
  commmoneytwo: ['附加金额二', 'Additional amount 2', 'decimal'],
  claimfeetype: ['扣款类型', 'Deduction', 'int'],
  contractamt: ['合同净额', 'Net amount', 'decimal', fixed],
  sumkind: ['自动合计', 'Added up automatically', 'flag', { default_value: '1' }],
  tnum: ['总箱数', 'Cartons', 'decimal'],
  tnummemo: ['箱数明细', 'Cartons in detail', 'memo'],
  tqty: ['总数量', 'Quantity', 'decimal'],
  tqtymemo: ['数量明细', 'Quantity in detail', 'memo'],
  tnw: ['总净重', 'Net weight', 'weight'],
  tgw: ['总毛重', 'Gross weight', 'weight'],
  tmeas: ['总体积', 'Volume', 'weight'],
  ftotalprice: ['总价', 'Total', 'decimal'],
  declareprice: ['报关单价', 'Declared price', 'decimal', { precision: 4 }],

  // Where a bill stands
  approvestatus: ['审批状态', 'Approval', 'DictApproveStatus', unseen],
  execstatus: ['执行状态', 'Progress', 'DictExecStatus', unseen],

  // Others
  carrier: ['快递公司', 'Carrier', 'text', { length: 50 }],
  weight: ['重量', 'Weight', 'weight'],
  freight: ['运费', 'Freight', 'decimal'],
  city: ['城市', 'City', 'text', { length: 50 }],
  address: ['地址', 'Address', 'text', { length: 500 }],
  bankname: ['银行名称', 'Bank', 'text'],
  accountname: ['户名', 'Account name', 'text'],
  accountno: ['账号', 'Account no.', 'text', { length: 50 }],
  remark: ['备注', 'Remarks', 'memo'],
}

/** What records have and no form shows. */
const unseenFields = new Map(
  [
    ...hidden('int', ...names('id approveflowid sortid chgno chtimes productid specid')),
    ...hidden('int', ...names('productspecid moduleid billid mainid linkerid stocktype billtype')),
    ...hidden('int', ...names('contractid contractproductid producttype tasktype producetype')),
    ...hidden('text', ...names('recguid specguid sourceguid status isautono')),
    ...hidden('text', ...names('opname opcodename trackopcode')),
  ].map((field) => [field.name, field]),
)

/** In modules names stand as texts with blanks between them. */
export function names(text: string): string[] {
  // Line breaks count as blanks, and the filter drops the empty pieces at the ends, so an empty
  // text gives an empty list. It has to stay a function declaration: unseenFields calls it further
  // up while the module loads, which a const defined here would not allow.
  return text.split(/\s+/).filter(Boolean)
}

/** The fields of a form by their names; those with a "!" must be filled in. */
export const fields = (text: string, own: OwnWords = {}): Field[] =>
  names(text).flatMap((entry) => toFields(entry.replace('!', ''), entry.endsWith('!'), own))

/**
 * Gives a list because one name can become several fields; the caller flattens the lists in the
 * order of the text.
 */
function toFields(name: string, required: boolean, own: OwnWords): Field[] {
  // Only the lookup is in lower case; the field keeps the spelling of the text. The keys of own
  // words must therefore be in lower case, or they are not found.
  const key = name.toLowerCase()
  const unseenField = unseenFields.get(key)
  // An own word takes precedence here, which lets a single form show such a field. It then needs a
  // kind, because the vocabulary has none to lend. Without an own word the shared entry is copied
  // under the given spelling, and a "!" has no effect.
  if (unseenField && !own[key]) return [{ ...unseenField, name }]
  // The empty list stands in for a missing word, so that all four parts are undefined and the
  // check below reports the name.
  const [zh, en, kind, options] = findWord(key, own) ?? []
  if (!zh || !en || !kind) throw new Error(`The vocabulary has no word for ${name}`)
  // Without a "!" nothing is added, so a required that stands in the options of the word survives.
  // Writing required: false instead would overwrite it.
  const given = { ...options, ...(required && { required }) }
  // Every other kind is one that field knows itself. The compiler does not conclude this from
  // startsWith, hence the cast.
  if (!kind.startsWith('Dict')) return [field(kind as FieldKind, name, zh, en, given)]
  // Must come before the last line, which would make a single text field with no place for the
  // key. From custname come custname and _custname, and linker relies on the latter as its parent.
  if (kind.endsWith('Fast')) return record(name, zh, en, kind, given)
  // What is chosen from any other dictionary is kept as text. For "storageid!" this gives a text
  // field with dict_name DictStorage and required true. The options come last, so a word could
  // name another dictionary there.
  return [field('text', name, zh, en, { dict_name: kind, ...given })]
}

/**
 * An own word either replaces the common one or only renames it, and its length tells which.
 */
function findWord(key: string, own: OwnWords): Word | undefined {
  const known = vocabulary[key]
  const word = own[key]
  // More than two parts mean that the word brings its own kind. It then stands alone: options that
  // it leaves out are not taken from the vocabulary.
  if (!word || word.length > 2) return (word as Word | undefined) ?? known
  // New captions on the known kind and options. With contractno as ['订单号', 'Order no.'] the result
  // is still a text of length 500. If the vocabulary lacks the name, undefined goes back and
  // toFields throws.
  return known && [word[0], word[1], known[2], known[3]]
}
