// What can be put into bills from other records, and which of their fields go where.
import type { Text } from '../texts.ts'
import { columnsOf, type FormGroup } from './forms/form.ts'
import { names } from './forms/vocabulary.ts'
import type { ModuleId } from './modules/catalogue.ts'
import { same, type Import, type InPlace } from './modules/imports.ts'
import { billModules } from './modules/index.ts'
import { moduleOf, type BillModule } from './modules/module.ts'
import { sameColumn } from './modules/same-fields.ts'
import { amountColumns, dateColumns } from './modules/sample-heads.ts'

/** Fills one table of a bill from one table of another module. */
export interface ImportDetail {
  id: number
  caption: Text
  module: BillModule
  ofSuppliers?: true
  /** The table below the records that the rows come from; without one they are the records themselves. */
  table?: string
  /** The field of the source rows by which they are asked for, and the one that names the record above them. */
  idField: string
  masterField?: string
  /** The catalogue of the table that is filled. */
  target: number
  /** By the fields that are filled: the field of the source row, or a mark such as "[NewGuid]". */
  fields: Record<string, string>
  /** Filled fields that no two rows may have in common. */
  unique?: string[]
  event?: number
  leftBy?: ModuleId[]
  inPlace?: InPlace
  within?: ModuleId[]
  toldByGoods?: Import['toldByGoods']
  isFed?: true
  isFeeding?: true
  below?: ImportDetail[]
}

/** How the user finds the records. */
export interface ImportSelection {
  /** 0: rows of one record, 1: whole records. */
  mode: 0 | 1
  queryKind: number
  columns: string[]
  rowColumns: string[]
}

export interface ImportScheme {
  kind: number
  /** 0: records found by its selection, 1: products, 3: the customer or contact chosen in the bill. */
  type: 0 | 1 | 3
  selection?: ImportSelection
  detail: ImportDetail
}

/** What each bill and each row has for itself. */
const ownColumns = new Set([
  ...names('id approveflowid status isautono recguid approvestatus execstatus createtime'),
  ...names(
    'opcode opname sortid sourceguid stocktype producttype producetype billtype chgno chtimes',
  ),
  ...amountColumns,
  ...dateColumns,
])

const newRow = { recguid: '[NewGuid]', sourceguid: 'recguid' }

/** What a specification is called in the goods of a bill. */
const specification = { specid: 'productspecid', specguid: 'recguid', recguid: '[NewGuid]' }

/** A product tells what a carton of it weighs, and goods what all of them do. */
const ofCarton = {
  cartonweight: 'grossweight',
  cartonnetweight: 'netweight',
  cartonbulk: 'goodsbulk',
}
const ownOfProducts = ['remark', ...Object.values(ofCarton)]

const tableOf = ({ main }: BillModule, name: string) =>
  main.sub.find((group) => group.name === name)
const columnsOfGroup = (group: FormGroup | undefined) => columnsOf(group?.forms[0]?.fields ?? [])

/** The fields of a table that have the same meaning in another, by their names. */
function sharedFields(to: string[], from: string[], excluded: string[]): Record<string, string> {
  const known = new Set(from)
  return Object.fromEntries(
    to.flatMap((column) => {
      const source = sameColumn(column, (name) => known.has(name))
      const isOwn = ownColumns.has(column) || excluded.includes(column) || column.startsWith('__')
      return source && !isOwn ? [[column, source]] : []
    }),
  )
}

function toScheme(module: BillModule, given: Import): ImportScheme[] {
  const source = moduleOf(given.from)
  if (!source) return []
  const { kind, unique } = given
  const detail = {
    id: given.detail ?? kind * 100 + 1,
    module: source,
    unique,
    ofSuppliers: given.ofSuppliers,
  }
  if (given.from === 501) return [{ kind, type: 1, detail: fromProducts(module, given, detail) }]
  if (given.from === 100) {
    const what: Text = given.table
      ? { zh: '联系人', en: 'Contact' }
      : { zh: '客户', en: 'Customer' }
    const { caption = what, table, fields = {}, target = module.moduleId } = given
    return [{ kind, type: 3, detail: { ...detail, caption, table, idField: 'ID', target, fields } }]
  }
  const selection: ImportSelection = {
    // What lies in the warehouses has no rows below it to choose from.
    mode: given.table || given.from === 6371 ? 1 : 0,
    queryKind: source.moduleId * 100 + 1,
    columns: source.main.forms[1]?.overview ?? [],
    rowColumns: names('goodscode specno goodscname goodsnum num price'),
  }
  const make = given.from === 6371 ? fromStock : fromBills
  return [{ kind, type: 0, selection, detail: make(module, source, given) }]
}

type Begun = Pick<ImportDetail, 'id' | 'module' | 'unique' | 'ofSuppliers'>

function fromProducts(module: BillModule, given: Import, begun: Begun): ImportDetail {
  const { caption = { zh: '选择产品', en: 'Choose products' }, target, fields, goods: own } = given
  const goods = columnsOfGroup(tableOf(module, 'product'))
  const known = [begun.module.main, ...begun.module.main.sub].flatMap(columnsOfGroup)
  return {
    ...begun,
    caption,
    table: 'spec',
    idField: 'RecGUID',
    target: target ?? module.moduleId * 100 + 2,
    fields: target
      ? (fields ?? {})
      : { ...sharedFields(goods, known, ownOfProducts), ...specification, ...ofCarton, ...own },
  }
}

/** What lies in the warehouses becomes goods of a bill, each article of a place for itself. */
function fromStock(
  module: BillModule,
  source: BillModule,
  { kind, goods, isByGuid }: Import,
): ImportDetail {
  const to = tableOf(module, 'product')
  return {
    id: kind * 100 + 1,
    caption: { zh: '从库存导入', en: 'From the stock' },
    module: source,
    idField: isByGuid ? 'RecGUID' : 'ID',
    target: module.moduleId * 100 + 2,
    fields: {
      ...sharedFields(columnsOfGroup(to), columnsOfGroup(source.main), [
        to?.master ?? '',
        'amount',
      ]),
      ...newRow,
      ...goods,
    },
  }
}

/** From bills come the head with all that stands below it, or rows of goods alone. */
function fromBills(module: BillModule, source: BillModule, given: Import): ImportDetail {
  const { kind, table, fields, goods, unique, isFeeding, isBought } = given
  const { leftBy, inPlace, within } = given
  const { zh, en } = source.main.caption
  const article = /^[aeiou]/i.test(en) ? 'an' : 'a'
  const caption = given.caption ?? {
    zh: `从${zh}导入`,
    en: `From ${article} ${en.toLowerCase()}`,
  }
  const from = tableOf(source, 'product')
  const to = tableOf(module, 'product')
  const prices = isBought ? ['price', 'amount'] : goods?.price ? ['amount'] : []
  const own = [from?.master, to?.master, ...prices].flatMap((name) => name || [])
  const rows = {
    event: given.event,
    module: source,
    table: 'product',
    target: module.moduleId * 100 + 2,
    fields: {
      ...sharedFields(columnsOfGroup(to), columnsOfGroup(from), own),
      ...newRow,
      ...goods,
    },
    unique,
    leftBy,
    inPlace,
    within,
  }
  if (table) {
    const idField = (isFeeding ? from?.idField : from?.master) ?? 'ID'
    return { id: kind * 100 + 1, caption, idField, isFeeding, ...rows }
  }

  const parts: Record<string, () => ImportDetail> = {
    // Discount and commission as they were agreed.
    cost: () => ({
      id: kind * 100 + 5,
      caption: { zh: '成本收益', en: 'Costs' },
      module: source,
      table: 'cost',
      idField: 'ID',
      masterField: 'ContractID',
      target: module.moduleId * 100 + 31,
      fields: same(
        ...names(`caldiscounttype discountrate calcommtype commrate claimfeetype
          discountamt commamt commmoneyone commmoneytwo`),
      ),
      leftBy,
    }),
    // Those that the user has typed stay as they are; others follow the goods again.
    sums: () => ({
      id: kind * 100 + 6,
      caption: { zh: '合计', en: 'Sums' },
      module: source,
      table: 'bill_sum',
      idField: 'ID',
      masterField: 'BillID',
      target: module.moduleId * 100 + 6,
      fields: same(...names('sumkind tnum tnummemo tqty tqtymemo tnw tgw tmeas')),
      leftBy,
    }),
    fee: () => ({
      id: kind * 100 + 3,
      caption: { zh: '费用', en: 'Fees' },
      module: source,
      table: 'fee',
      idField: 'ID',
      masterField: 'MainID',
      target: module.moduleId * 100 + 51,
      fields: {
        ...same(...names('chargetype moneykind amount remark')),
        // What is shipped can be for several contracts.
        ...(leftBy && same('contractno', 'contractid')),
      },
      leftBy,
    }),
    files: () => ({
      id: kind * 100 + 4,
      caption: { zh: '附件', en: 'Attachments' },
      module: source,
      table: `files ${source.moduleId}`,
      idField: 'ID',
      masterField: 'BillID',
      target: module.moduleId,
      fields: {},
    }),
  }
  return {
    id: kind * 100 + 1,
    caption,
    event: given.event,
    module: source,
    toldByGoods: given.toldByGoods,
    idField: source.idField.toUpperCase(),
    target: module.moduleId,
    fields: {
      ...sharedFields(columnsOfGroup(module.main), columnsOfGroup(source.main), [
        module.numberField,
        ...names(given.except ?? ''),
      ]),
      ...fields,
    },
    below: [
      {
        id: kind * 100 + 2,
        caption: { zh: '产品明细', en: 'Goods' },
        idField: from?.idField ?? 'ID',
        masterField: from?.master,
        isFed: given.isFed,
        ...rows,
      },
      ...(given.with ?? []).flatMap((name) => parts[name]?.() ?? []),
    ],
  }
}

export const importSchemes = billModules.flatMap((module) =>
  (module.imports ?? []).flatMap((given) => toScheme(module, given)),
)

/** By which the app finds the import that a menu entry of one module starts in another. */
export const importEvents = billModules.flatMap(({ moduleId, imports = [] }) =>
  imports.flatMap(({ kind, from, menu }) =>
    menu ? [{ kind, moduleId, sourceModuleId: from, caption: menu }] : [],
  ),
)

const withBelow = (detail: ImportDetail): ImportDetail[] => [
  detail,
  ...(detail.below ?? []).flatMap(withBelow),
]

export const importDetails = importSchemes.flatMap(({ detail }) => withBelow(detail))

export const importCaptions = importDetails.map(({ caption }) => caption)
