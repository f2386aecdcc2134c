/*
 * Builds the lookup lists behind the fields of the app, each a `Dictionary` that describes its
 * columns and has a function for its rows. `makeDictionaries` puts them together with a few
 * helpers: `list` for coded entries, `texts` for those whose wording is what records keep, and
 * `dictionary` for the rest. Rows are built when `rows` is called, so customers and products show
 * their state at that moment. Colours, payment terms and customs codes, however, are gathered
 * once, when the module loads.
 */
import type { Text } from '../texts.ts'
import { bankAccounts, company, departments, positions } from './company.ts'
import { countries, countryKey } from './countries.ts'
import { currencies, currencyId } from './currencies.ts'
import { allModules, type Records } from './modules/module.ts'
import { ports } from './ports.ts'
import { productTypes } from './product-types.ts'
import { products } from './products.ts'
import { isInUse, withProduct } from './modules/product.ts'
import { supplierPartners } from './partners.ts'
import { paymentTerms, tradeTerms } from './terms.ts'
import { units } from './units.ts'
import { users } from './users.ts'
import { places, warehouses } from './warehouses.ts'

/**
 * Cells are text or numbers and nothing else, so missing values must be replaced before they get
 * here. That is why optional fields are written with `?? ''`: without it, a contact with no
 * telephone would show the word "null" or "undefined".
 */
type Row = Record<string, string | number>

/**
 * Describes a list well enough for the app to use it without knowing its columns beforehand. The
 * field names are in mixed case while the columns in the rows are in lower case, so a lookup has
 * to ignore case: `OpCode` means the column `opcode`. With a `filterField`, entries depend on
 * another choice: a port whose code begins with CN has CHINA in `country` and so belongs to that
 * country.
 */
export interface Dictionary {
  name: string
  /**
   * Not an identifier: several dictionaries share a caption, such as the two for colours.
   */
  caption: string
  /**
   * The column with an entry's key. It need not be unique: in `DictInputProduct` it is the
   * product's id, so the specifications of one product share it.
   */
  keyField: string
  /**
   * The column that is shown. In `DictHSCode` it is the same as the key, so the number itself
   * appears there and the names are extra columns.
   */
  valueField: string
  /** Names what an entry belongs to. */
  filterField: string
  /** Whether records keep the keys, and not what is shown. */
  savesKeys: boolean
  /** Too long for the app to hold: it searches these columns page by page. */
  searched: string[]
  /**
   * Starts at 1 throughout, as no entry below sets another.
   */
  version: number
  /** The column names in lower case. */
  rows: () => Row[]
}

/**
 * `options` is spread last, so whatever a caller gives wins over the defaults. Without options a
 * dictionary has the columns `code` and `name`, no filter and nothing to search, and records keep
 * its keys. `rows` is handed on uncalled; passing a finished array instead would freeze the
 * entries.
 */
const dictionary = (
  name: string,
  caption: string,
  rows: () => Row[],
  options: Partial<Dictionary> = {},
): Dictionary => ({
  name,
  caption,
  keyField: 'Code',
  valueField: 'Name',
  filterField: '',
  savesKeys: true,
  searched: [],
  version: 1,
  rows,
  ...options,
})

/** A dictionary that is no more than a numbered or coded list. */
const list = (name: string, caption: string, entries: Record<string, string>) =>
  dictionary(name, caption, () =>
    Object.entries(entries).map(([code, text]) => ({ code, name: text })),
  )

/** A list whose texts the records keep. */
const texts = (name: string, caption: string, entries: string[]) =>
  dictionary(name, caption, () => entries.map((text, index) => ({ code: index + 1, name: text })), {
    savesKeys: false,
  })

/**
 * Returns a function and not the rows, to fit the `rows` parameter, so it is passed on as
 * `named(units)`. Only the Chinese name is taken, and the code becomes the key.
 */
const named = (records: { code: string; name: Text }[]) => () =>
  records.map(({ code, name }) => ({ code, name: name.zh }))

/** Countries and ports show their code before a bar. */
const withCode = (code: string, name: Text) => `${code}|${name.zh}`

/**
 * Shared by the customer, contact and product dictionaries, which are too long to hold and add
 * their own `searched` columns. In `DictCustFast` customers and suppliers stand in one list under
 * this key, so their ids must not overlap. Currencies there are numbers in both parts: suppliers'
 * codes pass through `currencyId`, which makes USD 2, to agree with `moneykindid` in the customer
 * records.
 */
const records = { keyField: 'ID', valueField: 'Name', savesKeys: false }

/**
 * The set drops repeats and keeps the order in which colours first appear. This is read from the
 * original `products` at load time, so a colour added later to a product record does not join the
 * list. Records keep the text and not the number, so a shift in the order does no harm to them.
 */
const coloursOfGoods = [
  ...new Set(products.flatMap(({ specs }) => specs.map(({ colour }) => colour.zh))),
]

/**
 * Serves two dictionaries, `DictPayMode` and `DictSettleMode`, so that both offer the same
 * wording. Records keep that wording, so changing a name leaves older records with the former
 * text.
 */
const termsOfPayment = paymentTerms.map(({ name }) => name.zh)

/**
 * `list` reads this with `Object.entries`, so the keys become text ('0', '1', '2') and whole
 * numbers come out in rising order however they are written. `DictBoolean` therefore starts with 0
 * although 1 is written first. Code that compares these keys has to expect text, unlike the
 * numbers that `texts` gives out.
 */
const contractTypes = { 0: '销售合同', 1: '采购合同', 2: '其他' }

/**
 * The place in the list plus one is the key that records save: 晨露 is 1 and 夜航 is 5. A new brand
 * belongs at the end, since inserting one earlier would give existing records another brand.
 */
const brands = ['晨露', '山野', '素木', '赤陶', '夜航']

/** What the customs call goods of several kinds. */
const groupsOfGoods: Record<string, Text> = {
  '3924100000': { zh: '塑料制餐具及厨房用具', en: 'Tableware and Kitchenware of Plastics' },
  '3924900000': { zh: '塑料制家庭用具', en: 'Household Articles of Plastics' },
  '3926909090': { zh: '其他塑料制品', en: 'Other Articles of Plastics' },
  '6911101900': { zh: '瓷餐具', en: 'Porcelain Tableware' },
  '7013490000': { zh: '玻璃制餐桌厨房用品', en: 'Kitchen Glassware' },
  '7323910000': { zh: '铸铁制厨房用具', en: 'Kitchenware of Cast Iron' },
  '7323930000': { zh: '不锈钢制厨房用具', en: 'Kitchenware of Stainless Steel' },
  '7323990000': { zh: '其他钢铁制厨房用具', en: 'Other Kitchenware of Steel' },
  '8201100010': { zh: '锹及铲', en: 'Spades and Shovels' },
  '8201300010': { zh: '耙', en: 'Rakes' },
  '8201600010': { zh: '双手操作的修枝剪', en: 'Two-Handed Shears' },
  '8205510000': { zh: '家用手工工具', en: 'Household Tools' },
  '8211920000': { zh: '刃面固定的刀', en: 'Knives with Fixed Blades' },
  '8215990000': { zh: '其他餐匙及类似餐具', en: 'Other Spoons and Similar Utensils' },
}

/**
 * One entry for each customs code, however many products share it. The name of the group is
 * preferred, because a single product's name would be wrong for the others; a code without a group
 * falls back to the product. As a later product overwrites an earlier one with the same code, the
 * last one decides the unit. Codes are text throughout, which is how `groupsOfGoods` is keyed as
 * well.
 */
const hsCodes = new Map(
  products.map(({ hsCode, name, unit }) => [hsCode, { name: groupsOfGoods[hsCode] ?? name, unit }]),
)

/**
 * A status of '1', as text, takes a record out of the lists; a number 1 or no status at all would
 * leave it in. Customers and products both pass through here. A contact goes with its customer,
 * and also drops out alone when its `isbreak` is '1'. Products must satisfy `isInUse` too before
 * `specifications` spreads them into one row per specification. There the sort subtracts
 * `isdefault`, so a specification marked 1 comes before those marked 0, and equal ones keep their
 * order.
 */
const isKept = ({ status }: Record<string, unknown>) => status !== '1'

/** The specifications that can be chosen, the default one of each product first. */
const specifications = (records: Records) =>
  records.all
    .filter((product) => isKept(product) && isInUse(product))
    .flatMap((product) =>
      records
        .rowsOf('spec', product)
        .toSorted((a, b) => Number(b.isdefault) - Number(a.isdefault))
        .map((spec) => withProduct(spec, product)),
    )

/** Made anew for each server: a test may change them, and customers and products come and go. */
export const makeDictionaries = (
  customerRecords: () => Records,
  productRecords: () => Records,
): Dictionary[] => [
  list('DictSysOption', '系统选项', { 1: '1', 2: '0', 12: '2', 30: '1', 501141: '3' }),
  list('DictModuleParameter', '模块参数', { 1: 'USD', 2: 'CNNGB' }),
  dictionary('DictModules', '模块', () =>
    allModules().map(({ moduleId, main }) => ({
      // Contact records share their number with the messages; users have them as a module of their own.
      code: moduleId === 900 ? 300 : moduleId,
      name: main.caption.zh,
    })),
  ),
  list('DictMessExecLvl', '执行级别', { 1: '普通', 2: '重要', 3: '紧急' }),
  list('DictMessPlanType', '计划性质', { 1: '工作', 2: '出差', 3: '休假' }),
  list('DictMessExecType', '执行类别', { 1: '拜访', 2: '会议', 3: '电话', 4: '其他' }),
  list('DictBoolean', '是否', { 1: '是', 0: '否' }),
  list('DictApproveStatus', '审批状态', { 0: '草稿', 1: '待审', 2: '通过', 3: '退回' }),
  list('DictExecStatus', '执行状态', { 0: '未执行', 1: '执行中', 2: '已完成', 3: '已终止' }),
  list('DictStatus', '状态', { 0: '停用', 1: '启用' }),
  dictionary('DictCustType', '客户类型', () => [
    { code: '1', name: '进口商', typekind: 1 },
    { code: '2', name: '批发商', typekind: 1 },
    { code: '3', name: '零售商', typekind: 2 },
    { code: '4', name: '连锁店', typekind: 2 },
    { code: '5', name: '网店', typekind: 0 },
  ]),
  dictionary('ProductScheme', '产品方案', () => [
    { code: '1', name: '通用', ispublic: '1' },
    { code: '2', name: '纺织品', ispublic: '0' },
  ]),
  list('DictProductImageType', '图片类型', { 1: '主图', 2: '细节图', 3: '包装图' }),
  list('DictBoxModel', '装箱方式', { 1: '整箱', 2: '拼箱' }),
  texts('DictPayMode', '付款方式', termsOfPayment),
  texts('DictTradeMode', '贸易方式', ['一般贸易', '来料加工', '进料加工']),
  texts('DictTrafficMode', '运输方式', ['海运', '空运', '铁路运输', '快递']),
  texts('DictBatchMode', '分批装运', ['允许', '不允许']),
  texts('DictTransferMode', '转运', ['允许', '不允许']),
  dictionary(
    'DictProductDir',
    '产品类型',
    () => productTypes.map(({ id, parentId, name }) => ({ id, parentid: parentId, name: name.zh })),
    { keyField: 'ID', filterField: 'ParentID' },
  ),
  list('DictPaymentType', '付款类型', { 101: '预付款', 201: '货款', 301: '运费', 302: '佣金' }),
  list('DictColor', '颜色', { 1: '红色', 2: '蓝色', 3: '绿色', 4: '银色', 5: '黑色' }),
  texts('DictGoodsColor', '颜色', coloursOfGoods),
  dictionary(
    'DictCompanyEx',
    '开票公司',
    () => [
      {
        companyid: company.id,
        name: company.name.zh,
        companyename: company.name.en,
        eaddress: company.address.en,
        taxcode: company.taxCode,
        address: company.address.zh,
        tel: company.phone,
      },
    ],
    { keyField: 'CompanyID' },
  ),
  dictionary('DictCompany', '公司', () => [{ id: company.id, name: company.name.zh }], {
    keyField: 'ID',
  }),
  dictionary(
    'DictOrganize',
    '组织机构',
    () => [
      { id: company.id, parentid: 0, organizetype: 0, organizename: company.name.zh },
      ...departments.map(({ id, parentId, name }) => ({
        id,
        parentid: parentId,
        organizetype: 1,
        organizename: name.zh,
      })),
    ],
    { keyField: 'ID', valueField: 'OrganizeName', filterField: 'ParentID' },
  ),
  dictionary(
    'DictUser',
    '用户',
    () =>
      users.map(({ id, code, name, englishName, departmentId, position }) => ({
        id,
        opcode: code,
        opname: name,
        opename: englishName,
        organizeid: departmentId,
        position: positions[position].id,
        purviewfunc: 0,
      })),
    { keyField: 'OpCode', valueField: 'OpName', filterField: 'OrganizeID' },
  ),
  list('DictCustGrade', '客户等级', { 1: 'A', 2: 'B', 3: 'C' }),
  list('DictCustFromSrc', '客户来源', { 1: '展会', 2: '网站', 3: '老客户介绍' }),
  list('DictBussType', '业务类型', { 1: '自营', 2: '代理' }),
  list('DictUserGroup', '用户组', { 1: '业务部全体', 2: '采购与品质' }),
  dictionary(
    'DictPersonAddr',
    '外部人员',
    () => [
      { id: 1, name: '周敏（报关行）', emailaddr: 'zhou@customs.example' },
      { id: 2, name: '钱浩（货代）', emailaddr: 'qian@freight.example;booking@freight.example' },
    ],
    { keyField: 'ID' },
  ),
  dictionary(
    'DictCurrency',
    '币种',
    () => currencies.map(({ code, rate }) => ({ id: currencyId(code), name: code, rate })),
    { keyField: 'ID' },
  ),
  dictionary('DictCountry', '国家', () =>
    countries.map(({ code, name }) => ({ code: countryKey(code), name: withCode(code, name) })),
  ),
  dictionary(
    'DictHaven',
    '港口',
    () =>
      ports.map(({ code, name }) => ({
        code,
        name: withCode(code, name),
        country: countryKey(code.slice(0, 2)),
      })),
    { filterField: 'Country' },
  ),
  dictionary(
    'DictProvince',
    '省份',
    () =>
      ['浙江', '江苏', '广东'].map((name, index) => ({ code: index + 1, name, country: 'CHINA' })),
    { filterField: 'Country' },
  ),
  dictionary('DictNumUnt', '单位', named(units)),
  dictionary(
    'DictStorage',
    '仓库',
    () => warehouses.map(({ id, name }) => ({ id, name: name.zh })),
    {
      keyField: 'ID',
    },
  ),
  dictionary(
    'Dict_Location',
    '货位',
    () =>
      places.map(({ id, warehouseId, name }) => ({
        distinctid: id,
        distinctname: name,
        storageid: warehouseId,
      })),
    { keyField: 'DistinctID', valueField: 'DistinctName', filterField: 'StorageID' },
  ),
  list('Dict_InstoreType', '入库类型', {
    0: '生产入库',
    1: '采购入库',
    6: '其他入库',
    8: '质检入库',
  }),
  list('Dict_TaskType', '任务类型', { 1: '生产', 2: '库存调用', 3: '采购' }),
  list('Dict_InspectType', '验货类型', { 1: '采购验货', 2: '生产验货', 3: '外销验货' }),
  // Forms know it by one name, stock by the other.
  list('Dict_ContractType', '合同类型', contractTypes),
  list('DictGoodType', '合同类型', contractTypes),
  list('DictTransferType', '调拨类型', { 0: '合同调拨', 1: '库存调拨' }),
  dictionary(
    'DictBankAcco',
    '银行账号',
    () =>
      bankAccounts.map(({ id, bank, number, currency }) => ({
        bankid: id,
        bankname: bank.zh,
        bankacco: number,
        moneykind: currencyId(currency),
      })),
    { keyField: 'BankID', valueField: 'BankName' },
  ),
  dictionary('DictPriceTerm', '价格条款', named(tradeTerms)),
  texts('DictSettleMode', '付款方式', termsOfPayment),
  dictionary(
    'DictTradeMark',
    '品牌',
    () => brands.map((brandname, index) => ({ id: index + 1, brandname })),
    { keyField: 'ID', valueField: 'BrandName' },
  ),
  dictionary(
    'DictHSCode',
    '海关编码',
    () =>
      [...hsCodes].map(([hsno, { name, unit }]) => ({
        hsno,
        hsname: name.zh,
        hsename: name.en,
        hsunit: unit,
        addrate: 13,
        backrate: 13,
      })),
    { keyField: 'HSNo', valueField: 'HSNo', savesKeys: false },
  ),
  dictionary(
    'DictCustFast',
    '客户',
    () => [
      ...customerRecords()
        .all.filter(isKept)
        .map(({ id, custno, custname, shortname, country, moneykindid }) => ({
          id: Number(id),
          code: `${custno}`,
          name: `${custname}`,
          shortname: `${shortname}`,
          country: `${country}`,
          currency: Number(moneykindid),
        })),
      ...supplierPartners.map(({ id, code, name, shortName, country, currency }) => ({
        id,
        code,
        name,
        shortname: shortName,
        country,
        currency: currencyId(currency),
      })),
    ],
    { ...records, searched: ['code', 'name', 'shortname'] },
  ),
  dictionary(
    'DictCustLinkerFast',
    '客户联系人',
    () => [
      ...customerRecords()
        .all.filter(isKept)
        .flatMap((customer) =>
          customerRecords()
            .rowsOf('contact', customer)
            .filter(({ isbreak }) => isbreak !== '1')
            .map(({ id, linkname, linktel, linkemail, headship }) => ({
              id: Number(id),
              custid: Number(customer.id),
              name: `${linkname}`,
              tel: `${linktel ?? ''}`,
              email: `${linkemail ?? ''}`,
              position: `${headship ?? ''}`,
            })),
        ),
      ...supplierPartners.flatMap(({ id: custid, contacts }) =>
        contacts.map(({ id, name, phone, email, position }) => ({
          id,
          custid,
          name,
          tel: phone,
          email,
          position,
        })),
      ),
    ],
    { ...records, filterField: 'CustID', searched: ['name', 'tel', 'email'] },
  ),
  dictionary(
    'DictInputProduct',
    '产品',
    () =>
      // Each of them leads to its product.
      specifications(productRecords()).map((spec) => ({
        id: Number(spec.productid),
        productid: Number(spec.productid),
        productspecid: Number(spec.productspecid),
        recguid: `${spec.recguid}`,
        code: `${spec.goodscode}`,
        specno: `${spec.specno ?? ''}`,
        barcode: `${spec.barcode ?? ''}`,
        name: `${spec.goodscname}`,
        ename: `${spec.goodsename ?? ''}`,
        unit: `${spec.goodsunit}`,
        fobprice: Number(spec.fobprice),
      })),
    { ...records, valueField: 'Code', searched: ['code', 'specno', 'barcode', 'name', 'ename'] },
  ),
  dictionary(
    'DictInputSpec',
    '产品规格',
    () =>
      specifications(productRecords()).map((spec) => ({
        productspecid: Number(spec.productspecid),
        productid: Number(spec.productid),
        recguid: `${spec.recguid}`,
        specno: `${spec.specno ?? ''}`,
        barcode: `${spec.barcode ?? ''}`,
        goodsspec: `${spec.goodsspec ?? ''}`,
        goodscdesc: `${spec.goodscname}`,
        goodsedesc: `${spec.goodsename ?? ''}`,
        color: `${spec.color ?? ''}`,
      })),
    {
      keyField: 'ProductSpecID',
      valueField: 'SpecNo',
      filterField: 'ProductID',
      savesKeys: false,
      searched: ['specno', 'barcode', 'goodscdesc', 'goodsedesc'],
    },
  ),
]
