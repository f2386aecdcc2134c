/*
 * Offers the imports by which one bill is filled from others, and hands out the rows they bring.
 * Schemes and their details say what is taken from where; further calls show the records under way
 * to choose from, and the data call takes the ids of what was chosen. The store works out what
 * earlier bills have taken, so goods, and costs agreed for a whole bill, come only as far as they
 * are left. Rights count by module and by column, and a row taken from below a record also carries
 * that record's values.
 */
import { isUnderWay } from '../bills/follow-ups.ts'
import { hiddenColumns, mayOpen, without } from '../bills/rights.ts'
import { conditionsFields, fieldTypes, searchRecords } from '../bills/search.ts'
import { call, existing, malformedField, type Area, type Body } from '../calls.ts'
import { currencies } from '../data/currencies.ts'
import { toDefinition } from '../data/forms/form.ts'
import {
  importDetails,
  importEvents,
  importSchemes,
  type ImportDetail,
  type ImportScheme,
  type ImportSelection,
} from '../data/imports.ts'
import { customer } from '../data/modules/customer.ts'
import { round, sumOf, toPacking } from '../data/modules/goods.ts'
import { suppliedBy } from '../data/modules/imports.ts'
import type { Row } from '../data/modules/module.ts'
import { product, withProduct } from '../data/modules/product.ts'
import { sale } from '../data/modules/sale.ts'
import { supplierContactRows, supplierRows } from '../data/partners.ts'
import type { User } from '../data/users.ts'
import { pageFields, queryRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { columnsIn, rowsBelow, showPage, showRecord, visibleRows } from './bills.ts'

const selectionFields = { select_kind: 'integer', query_kind: 'integer' } as const

/** The values of a field by which rows are asked for. */
const askedFields = { field_name: 'text', data: 'texts' } as const
type Asked = Body<typeof askedFields>

/** What is agreed for a whole bill, by the tables that hold it. */
const wholeAmounts: Record<string, string[]> = {
  cost: ['discountamt', 'commamt', 'commmoneyone', 'commmoneytwo'],
  fee: ['amount'],
}

/** A fee is one of its contract, for something, and what is credited is another one. */
const keyOfFee = ({ contractid, chargetype, amount }: Row) =>
  `${Number(contractid ?? 0)} ${chargetype} ${Math.sign(Number(amount))}`

/** Fees can be corrected into another currency. */
const rateOfFee = ({ moneykind }: Row) => currencies[Number(moneykind) - 1]?.rate ?? 1

/** Such amounts come with the first of the goods, and with others only as far as the bills of those lack them. */
function costsLeft(table: string, costs: Row[], taken: Row[]): Row[] {
  const columns = wholeAmounts[table] ?? []
  // Costs are counted for each column over all rows, without conversion. Fees are counted by
  // contract, type and sign and through their rate, so that one in another currency can still use
  // up what it corrects.
  const [keyOf, rateOf] =
    table === 'fee' ? [keyOfFee, rateOfFee] : [(_row: Row, column: string) => column, () => 1]
  const given = new Map<string, number>()
  const count = (key: string, amount: number) => given.set(key, (given.get(key) ?? 0) + amount)
  // First sums up what the other bills hold already, for each key and with the rate applied.
  for (const row of taken) {
    for (const column of columns) count(keyOf(row, column), Number(row[column] ?? 0) * rateOf(row))
  }
  const left = costs.map((row) => {
    const rate = rateOf(row)
    const amounts = columns.map((column) => {
      const [key, amount] = [keyOf(row, column), Number(row[column] ?? 0)]
      // Bills that were made from several others have more than this one has given.
      const [least, most] = [Math.min(amount, 0), Math.max(amount, 0)]
      // What was given counts only between zero and the row's own amount. Of an amount of 100 with
      // 130 given, 100 is used and 0 left; with -40 given, nothing is used and 100 stay.
      const had = Math.min(Math.max((given.get(key) ?? 0) / rate, least), most)
      // Takes off what this row has used, so that the next row with the same key meets only the
      // rest: after 130 given and 100 used, 30 remain for it. The order of the rows therefore
      // decides where the remainder lands.
      count(key, -had * rate)
      return [column, round(amount - had, 2)]
    })
    // A copy, so that the rows passed in keep their full amounts.
    return { ...row, ...Object.fromEntries(amounts) }
  })
  // Fees with nothing left are dropped. A row without an amount column stays, as undefined isn't
  // 0.
  return left.filter(({ amount }) => amount !== 0)
}

/** What somebody has written of all goods doesn't hold for the rest of them. */
const sumsLeft = (sums: Row[], goods: Row[], left: Row[]) =>
  sumOf(left, 'goodsnum') === sumOf(goods, 'goodsnum')
    ? sums
    : sums.map((row) => ({ ...row, sumkind: '1' }))

/** Nobody says of a contract's own fees whose they are. */
const nameContract = (fee: Row, { contractno = '', contractid = 0 }: Row): Row => ({
  ...fee,
  contractno: fee.contractno || contractno,
  contractid: fee.contractid || contractid,
})

/** Several parts can come in place of one row of goods: each is chosen by its guid. */
const namedByGuid = (part: Row): Row => ({ ...part, id: part.recguid })

/**
 * Imports from suppliers are open to everybody; any other asks for the right to open the module it
 * takes from.
 */
const mayTake = (user: User, { ofSuppliers, module }: ImportDetail) =>
  ofSuppliers || mayOpen(user, module)

export default (store: Store): Area => {
  /** The goods that an import finds below a record. */
  const goodsFor = ({ leftBy, inPlace, within }: ImportDetail) =>
    store.leftBy(leftBy, inPlace, within)

  /** The rows that an import takes, each with what the record above it holds. */
  const sourceRows = (user: User, detail: ImportDetail, { field_name, data }: Asked) => {
    const { module, table, ofSuppliers, leftBy, inPlace } = detail
    // Rows have their keys in lower case, whereas the request may spell the field otherwise.
    const column = field_name.toLowerCase()
    // Compared as text, since the request gives texts: a row's 12 matches '12'.
    const isAsked = (row: Row) => data.includes(`${row[column]}`)
    /** All parts of some goods can be asked for, too. */
    const findParts = (part: Row): Row[] =>
      data.includes(`${part.recguid}`) ? [namedByGuid(part)] : isAsked(part) ? [part] : []
    if (ofSuppliers) return (table ? supplierContactRows() : supplierRows()).filter(isAsked)
    const records = store.recordsOf(module)
    // Whom a dictionary offers to everybody can be taken over by everybody.
    const offered = module === customer ? records.all : visibleRows(records, user)
    // Whatever stands below the others need not be made for that.
    const isAbove = (head: Row) =>
      field_name !== detail.masterField || data.includes(`${records.idOf(head)}`)
    const heads = offered.filter((head) => head.status !== '1' && isAbove(head))
    // Without a table the record itself is what the import takes. The goods left are worked out
    // only if the detail has toldByGoods, as an optional call doesn't evaluate its arguments
    // otherwise.
    if (!table) {
      const goodsOf = (head: Row) =>
        goodsFor(goodsDetailOf(detail))(records.rowsOf('product', head))
      return heads.filter(isAsked).map((head) => ({
        ...showRecord(head, module, user),
        ...detail.toldByGoods?.(goodsOf(head)),
      }))
    }
    if (table.startsWith('files')) {
      const files = heads.flatMap((head) =>
        records.rowsOf(table, head).map((file) => toDesktopFile(file, records.idOf(head))),
      )
      // Filtered only after the conversion, because names such as billid and fileguid exist only
      // on the converted rows.
      return files.filter(isAsked)
    }
    const group = module.main.sub.find(({ name }) => name === table)
    const hidden = hiddenColumns(user, group?.forms[0]?.fields ?? [])
    const goodsOf = goodsFor(detail)
    return heads.flatMap((head) => {
      const above = showRecord(head, module, user)
      const below = records.rowsOf(table, head)
      const rows = below.filter(isAsked)
      const goods = () => records.rowsOf('product', head)
      const findLeft = () => {
        // With 100 pieces ordered and 40 left, each sum gets sumkind '1'; with all 100 left the
        // sums go out unchanged.
        if (table === 'bill_sum') return sumsLeft(rows, goods(), goodsOf(goods()))
        // Starts from all rows below, not from those asked for: the guid of a part is known only
        // once the parts have come in place of the goods, and findParts picks them after that.
        if (inPlace) return goodsOf(below).flatMap(findParts)
        if (!(table in wholeAmounts)) return goodsOf(rows)
        // The contract has to be written into the fees before costsLeft, which counts them by
        // contractid.
        const costs = table === 'fee' ? rows.map((fee) => nameContract(fee, above)) : rows
        // Nothing is charged where no goods go.
        const isOver = goods().length > 0 && !goodsOf(goods()).length
        // When there were goods and none are left, the costs stand in as their own taken rows and
        // so use themselves up: a fee of 80 finds 80 given, has 0 left and is dropped. A record
        // without any goods isn't over and is counted as usual.
        return costsLeft(table, costs, isOver ? costs : store.takenWith(table, goods(), leftBy))
      }
      // Hidden columns go before the record's values are added. Outside the product module, a
      // row's own value wins over one of the same name from above.
      return findLeft()
        .map((row) => without(row, hidden))
        .map((row) => (module === product ? withProduct(row, above) : { ...above, ...row }))
    })
  }

  return {
    'common/import-event': call({}, () =>
      importEvents.map(({ kind, moduleId, sourceModuleId, caption }, index) => ({
        id: index + 1,
        moduleid: moduleId,
        importkind: kind,
        importdesc: caption,
        sourcemoduleid: sourceModuleId,
        opcode: '000',
        opname: '',
        createtime: '2024-03-05 07:08:09',
        isdisable: '0',
        modulefunc: caption,
      })),
    ),

    // Nobody is offered what comes from a module that he may not open.
    'import/main': call(
      { catalog_id: 'integer?', import_kind: 'integer?' },
      ({ body, account: { user } }) =>
        importSchemes
          .filter(({ kind, detail }) =>
            body.import_kind ? kind === body.import_kind : detail.target === body.catalog_id,
          )
          .filter(({ detail }) => !detail.isFeeding && mayTake(user, detail))
          .map(toWireScheme),
    ),

    'import/interface': call({ import_kind: 'integer' }, ({ body, account: { user } }) => {
      const scheme = importSchemes.find(({ kind }) => kind === body.import_kind)
      return scheme && mayTake(user, scheme.detail)
        ? toWireDetail(scheme.detail, scheme.kind)
        : null
    }),

    // The accessories of a contract for which there is no task yet.
    'common/contract-parts-plan': call(
      { contract_id: 'integer' },
      ({ body, account: { user } }) => {
        const goods = rowsBelow(store.recordsOf(sale), user, 'product', body.contract_id)
        const leftOf = store.leftBy(suppliedBy, toPacking)
        return leftOf(goods).map(({ id }) => ({ id }))
      },
    ),

    'import/select-data': call({ select_kind: 'integer' }, ({ body }) => {
      const { detail, selection, kind } = findSelection(body.select_kind)
      return {
        select_main: toWireSelection(detail, selection, kind),
        select_fields: [
          ...toWireColumns(detail, selection.columns, 0),
          ...toWireColumns(detail, selection.rowColumns, 1),
        ],
        select_hide_fields: [],
      }
    }),

    'import/query-data': call(
      {
        ...selectionFields,
        import_detail_id: 'integer',
        ...conditionsFields,
        ...pageFields,
      },
      ({ body, account: { user } }) => {
        const { detail } = findSelection(body.select_kind)
        const { module } = detail
        const records = store.recordsOf(module)
        const goodsOf = goodsFor(goodsDetailOf(detail))
        // A record is offered as long as it is under way and, if its module has goods, some of
        // them are left: a contract with all its goods taken no longer appears.
        const running = visibleRows(records, user).filter(
          (row) =>
            isUnderWay(module, row) &&
            (!module.tables.product || goodsOf(records.rowsOf('product', row)).length),
        )
        const sort = [{ field_name: module.idField, order: 1 }]
        const found = searchRecords(records, running, body)
        return showPage(queryRows(found, { ...body, sort }, columnsIn(module)), module, user)
      },
    ),

    'import/query-detail-data': call(
      { ...selectionFields, import_detail_id: 'integer', bill_id: 'text', level: 'integer' },
      ({ body, account: { user } }) => {
        const detail = findDetail(body.import_detail_id)
        const { module, table, inPlace } = detail
        // A detail without a table takes the record itself and so has no rows to choose.
        if (!table) return []
        const rows = rowsBelow(store.recordsOf(module), user, table, Number(body.bill_id))
        const left = goodsFor(detail)(rows)
        // Renamed as in sourceRows, so the id chosen here is the guid that the data call later
        // compares.
        return inPlace ? left.map(namedByGuid) : left
      },
    ),

    'import/field': call({ import_detail_id: 'integer' }, ({ body }) => {
      const { fields, unique = [] } = findDetail(body.import_detail_id)
      // Each entry goes from target to source: the key is the field that is filled, the value the
      // one it comes from.
      return Object.entries(fields).map(([dest_field_name, source_field_name]) => ({
        source_field_name,
        dest_field_name,
        exists_check: unique.includes(dest_field_name) ? '1' : '0',
        same_check: '0',
        table_type: 0,
        fix_value: '',
        is_fix: '0',
        is_update_from_pro: '0',
      }))
    }),

    'import/data': call(
      { import_detail_id: 'integer', condition: askedFields },
      ({ body: { import_detail_id, condition }, account: { user } }) => {
        const detail = findDetail(import_detail_id)
        // Only the detail's own id fields get through to sourceRows, which would compare any
        // column it is given. The spelling must match exactly, as it must where masterField is
        // compared there.
        if (![detail.idField, detail.masterField].includes(condition.field_name)) {
          throw malformedField('field_name', {
            zh: '本导入的编号字段',
            en: "an id field of this import's rows",
          })
        }
        return sourceRows(user, detail, condition)
      },
    ),
  }
}

/** Imports have files under the names that the desktop program gives to what the app knows otherwise. */
function toDesktopFile(
  { id, catalog_id, guid, name, suffix, size, created_by, file_date, catalog }: Row,
  billid: number,
) {
  return {
    id,
    billid,
    catalogid: catalog_id,
    fileguid: guid,
    filetype: 0,
    filename: name,
    filesuffix: suffix,
    filesize: size,
    opcode: created_by,
    filedate: file_date,
    catalog,
    url: `/file/download/1/${guid}`,
  }
}

/** Of a bill with all that stands below it, what fills the goods. */
const goodsDetailOf = (detail: ImportDetail) =>
  detail.below?.find(({ table }) => table === 'product') ?? detail

const findDetail = (id: number) =>
  existing(
    importDetails.find((detail) => detail.id === id),
    `导入明细 ${id}`,
    `import detail ${id}`,
  )

function findSelection(kind: number) {
  // The flatMap drops schemes without a selection and at the same time tells the type checker that
  // it is present, so callers needn't test for it. Of several with the same kind the first counts.
  const [scheme] = importSchemes.flatMap(({ selection, ...other }) =>
    selection && other.kind === kind ? { ...other, selection } : [],
  )
  return existing(scheme, `选择方案 ${kind}`, `selection ${kind}`)
}

function toWireScheme({ kind, type, selection, detail }: ImportScheme) {
  // The module is the kind without its last two digits: 1203 gives 12. A select_kind of 0 goes out
  // when the scheme has no selection; otherwise it is the kind that findSelection looks up.
  return {
    id: kind,
    catalog_id: detail.target,
    import_kind: kind,
    import_caption: detail.caption.zh,
    import_desc: detail.caption.zh,
    module_id: Math.floor(kind / 100),
    tag_num: 0,
    status: 0,
    sort_id: kind,
    is_pop_msg: '0',
    select_mode: selection?.mode ?? 0,
    is_modified: '0',
    is_visible: '1',
    spec_ctrl: 0,
    select_kind: selection ? kind : 0,
    import_type: type,
    import_ext_type: 0,
  }
}

/**
 * Tells a detail with all those below it. Each of them gets the id of the one directly above as
 * its parent, 0 at the top, while the kind of the scheme goes down unchanged.
 */
function toWireDetail(detail: ImportDetail, kind: number, parentId = 0): object {
  const { id, module, table = '', caption, idField, masterField = '', target, below = [] } = detail
  return {
    id,
    import_detail_id: id,
    parent_import_detail_id: parentId,
    detail_type: 0,
    import_kind: kind,
    import_desc: caption.zh,
    source_is_custom: '0',
    source_module_id: module.moduleId,
    source_inter_face_id: 0,
    source_property_table: table,
    source_cabinet_id_name: '',
    bill_id_name: idField,
    master_id_name: masterField,
    custom_id_name: '',
    dest_is_custom: '0',
    dest_inter_face_id: 0,
    property_table_name: '',
    dest_table_catalog_id: target,
    sort_id: id,
    table_uses: detail.isFed ? 1 : 0,
    source_view_name: '',
    assign_import_detail_id: 0,
    disable: '0',
    is_modified: '0',
    import_event_kind: detail.event ?? 0,
    order_by_fields: '',
    bill_mark_source_type: 0,
    sub_import_interface: below.map((other) => toWireDetail(other, kind, id)),
  }
}

function toWireSelection(
  { module, caption }: ImportDetail,
  selection: ImportSelection,
  kind: number,
) {
  return {
    id: kind,
    select_kind: kind,
    module_id: module.moduleId,
    query_kind: selection.queryKind,
    select_mode: selection.mode,
    select_desc: caption.zh,
    bill_id_name: 'ID',
    detail_bill_id_name: 'ID',
    show_image_2: '0',
  }
}

/** The columns of the records (0) or of the rows below them (1). */
function toWireColumns({ module: { main } }: ImportDetail, names: string[], setType: 0 | 1) {
  // A module can have several tables below it; the first forms of all of them are put together, so
  // a name that two of them share is found in the earlier one.
  const groups = setType ? main.sub : [main]
  const fields = groups.flatMap(({ forms }) => forms[0]?.fields ?? []).map(toDefinition)
  // Names must be in lower case, as only the field's name is converted. One without a field is
  // left out but still counts: of three names with the second unknown, the ids are 1 and 3.
  return names.flatMap((name, index) => {
    const field = fields.find(({ field_name }) => field_name.toLowerCase() === name)
    if (!field) return []
    const { field_name, field_caption, length, precision, sys_type, data_type } = field
    return {
      id: index + 1,
      query_kind: 0,
      field_name,
      field_caption,
      dict_name: data_type === 12 ? 'DictUser' : field.dict_name,
      set_type: setType,
      is_virtual_field: '0',
      sort_id: index + 1,
      is_modified: '0',
      is_hide: '0',
      is_visible: '1',
      data_type: fieldTypes[sys_type] ?? 1,
      length,
      precision,
    }
  })
}
