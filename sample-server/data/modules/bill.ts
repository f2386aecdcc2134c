// Bills: a head with goods below it, made from a few lists of names.
import {
  columnsOf,
  formGroup,
  hidden,
  holdsKey,
  type CustomForm,
  type CustomTable,
  type Field,
  type FormGroup,
  type Row,
  type RowsOf,
} from '../forms/form.ts'
import { fields, names, type OwnWords } from '../forms/vocabulary.ts'
import { formatDateTime, type Text } from '../../texts.ts'
import { catalogue, type ModuleId, type ModuleIdentity } from './catalogue.ts'
import { picturesOf, round } from './goods.ts'
import { billBoxes, defineModule, waitingBox, type BillModule } from './module.ts'
import type { Draft, Origin } from './sample-bills.ts'
import { takeOver } from './same-fields.ts'
import { amountColumns, toHead } from './sample-heads.ts'
import { placeOfBill } from './warehouse.ts'

/** Makes a part of the bills of a module; it may need to know their goods. */
export type Part = (bill: { moduleId: number; goodsOf: RowsOf }) => FormGroup

/** What the company has added to a form. */
interface Additions {
  customTables?: CustomTable[]
  customForms?: CustomForm[]
}

/** The goods of a bill. Their own fields come behind those that all goods have. */
interface Goods extends Additions {
  /** The field that keeps the id of their bill. */
  master: string
  /** The field with their own id, if that isn't "id". */
  key?: string
  /** The field of their quantity, if that isn't "goodsNum". */
  quantity?: string
  /** The field of their colour, if that isn't "color". */
  colour?: string
  /** The lines of a card in lists, with commas between them, and the columns of a table. */
  card?: string
  columns?: string
  fields?: string
  words?: OwnWords
  /** The field of the source that is the price here, if that isn't its price. */
  price?: string
  /** Their page runs no formulas: nobody works out what they cost or weigh. */
  withoutFormulas?: true
  /** What a row holds otherwise than the row that it comes from. */
  values?: (row: Row, bill: Row, source: Row) => Row
  /** What stands below each row, such as the places where it is stored. */
  parts?: Part[]
}

interface Bill extends Additions {
  caption: Text
  /** What its numbers begin with, before the year, the month and the number within it. */
  prefix: string
  /**
   * Where a bill stands, and who made it when, comes by itself. Its number is one that the system gives, unless it has
   * a "!".
   */
  head: string
  words?: OwnWords
  /** The lines of a card in lists, with commas between them. */
  card: string
  /** The columns of a table; otherwise the first fields. */
  columns?: string
  /** What pages always show of a bill; otherwise what its card shows. */
  overview?: string
  /** What can be searched for, by a form and by any text. */
  search?: string
  quick?: string
  goods?: Goods
  parts?: Part[]
  answers?: Part
  /** Whatever else sets the module apart. */
  settings?: Partial<Omit<BillModule, 'moduleId' | 'main' | 'tables' | 'makeRecords'>>
  bills: Origin
  /** What the head holds besides what follows from its fields. */
  values?: (draft: Draft, goods: Row[]) => Row
}

/** Whatever people want to know of a deal, they look for it by these. */
const dealFields = names('custname contractno salecontractno custcontractno stockno')

export function billModule(moduleId: ModuleId, { settings, ...bill }: Bill): BillModule {
  const { caption, prefix, goods, parts = [], customTables = [], customForms = [] } = bill
  const own = (number: number) => moduleId * 100 + number
  const {
    numberField,
    idField = 'id',
    timeField = 'createtime',
    approvalRights,
  }: ModuleIdentity = catalogue[moduleId]
  const head = fieldsOfHead(moduleId, bill)
  const card = bill.card.split(',').map(names)
  const overview = names(bill.overview ?? card.flat().join(' '))
  const shown = head.filter(({ definition }) => definition.is_visible !== false)

  const drafts = once(() => new Map(bill.bills(moduleId).map((draft) => [draft.id, draft])))
  const fieldsOfRows = goods ? fieldsOfGoods(goods) : []
  const toLine = lineMaker(moduleId, goods, columnsOf(fieldsOfRows))
  const goodsOf: RowsOf = (row) => {
    const sources = drafts().get(Number(row.id))?.goods() ?? []
    return toLine ? sources.map((source, index) => toLine(source, index, row)) : []
  }

  const columns = columnsOf(head)
  const keys = columnsOf(head.filter(holdsKey))
  const isTyped = (column: string) => !keys.includes(column)
  const withDeal = (searched: string[]) => [
    ...new Set([...searched, ...dealFields.filter((column) => columns.includes(column))]),
  ]
  const amounts = columns.filter((column) => amountColumns.includes(column))
  const isStored = columns.includes('storageid')
  const summaryOf = (rows: Row[], { storageid }: Row): Row => ({
    ...picturesOf(rows),
    // Bills are looked for by their warehouse, which their goods alone may name.
    ...(isStored && { storageid: storageid || placeOfBill(rows) }),
  })
  const makeHead = (draft: Draft, number: string): Row => {
    const row = toHead(draft, moduleId, columns)
    const lines = draft.goods()
    const amount = round(
      lines.reduce((sum, line) => sum + amountOf(line, goods), 0),
      2,
    )
    for (const column of amounts) row[column] = amount
    row[idField] = row.id
    row[timeField] ??= row.createtime
    row[numberField] = number
    return Object.assign(row, goods && summaryOf(lines, row), bill.values?.(draft, lines))
  }

  return defineModule(moduleId, {
    boxes: billBoxes.flatMap((box) =>
      box.type === 'pending' && approvalRights?.execute !== undefined ? [box, waitingBox] : box,
    ),
    listPath: 'query',
    searchTables: goods && { product: ['goodscode', 'goodscname', ...dealFields] },
    searchFields: withDeal(names(bill.search ?? `${overview.join(' ')} opcode execstatus`)),
    quickFields: withDeal(bill.quick ? names(bill.quick) : overview.slice(0, 2).filter(isTyped)),
    summaryOf: goods && ((rowsOf, head) => summaryOf(rowsOf('product'), head)),
    ...settings,
    main: formGroup('main', caption, own(11), head, {
      customTables,
      customForms,
      overview,
      list: { card, columns: bill.columns ? names(bill.columns) : columnsOf(shown).slice(0, 9) },
      structure: { catalog_id: moduleId, log_kind: own(1), func_id: own(1) },
      sub: [
        ...(goods ? [goodsGroup(moduleId, goods, fieldsOfRows, goodsOf)] : []),
        ...parts.map((part) => part({ moduleId, goodsOf })),
      ],
    }),
    answers: bill.answers?.({ moduleId, goodsOf }),
    numberPrefix: head.some(({ name }) => name.startsWith('__')) ? prefix : undefined,
    makeRecords: () => numbered(prefix, [...drafts().values()], makeHead),
  })
}

function once<Made>(make: () => Made): () => Made {
  let made: Made | undefined
  return () => (made ??= make())
}

/** The bills of each month are counted. */
function numbered(
  prefix: string,
  drafts: Draft[],
  make: (draft: Draft, number: string) => Row,
): Row[] {
  const counts = new Map<string, number>()
  return drafts.map((draft) => {
    const month = formatDateTime(draft.createdAt).slice(2, 7).replace('-', '')
    const count = (counts.get(month) ?? 0) + 1
    counts.set(month, count)
    return make(draft, `${prefix}${month}${`${count}`.padStart(4, '0')}`)
  })
}

function fieldsOfHead(moduleId: ModuleId, { head, words }: Bill): Field[] {
  const {
    numberField,
    idField = 'id',
    stageField = 'approvestatus execstatus',
    kinds,
  }: ModuleIdentity = catalogue[moduleId]
  const described = fields(head, words)
  const number = described.find(({ name }) => name.toLowerCase() === numberField)
  const isGiven = number && !number.definition.required
  if (isGiven) number.definition.data_type = 15
  return [
    ...described,
    ...(kinds ? fields(kinds.field) : []),
    ...fields(`${stageField} createtime id approveflowid status isautono recguid`, words),
    ...(idField === 'id' ? [] : hidden('int', idField)),
    ...(isGiven ? hidden('text', `__${number.name}`) : []),
  ]
}

const fieldsOfGoods = ({
  master,
  key = 'id',
  quantity = 'goodsNum',
  colour = 'color',
  fields: more = '',
  words,
  price,
  withoutFormulas,
}: Goods) => [
  ...hidden('int', key, master, 'productid', 'specid', 'sortid'),
  ...hidden('text', 'recguid', 'specguid', 'sourceguid'),
  ...hidden('weight', 'cartonweight', 'cartonnetweight', 'cartonbulk'),
  // What is bought has a cost instead.
  ...(price ? [] : hidden('decimal', 'fobprice')),
  ...fields(
    `goodscode! specno goodscname goodsename goodsspec ${colour} goodsUnit! unitrate ${quantity}! price!
      ${withoutFormulas ? '' : 'amount'} costprice packagenum
      ${withoutFormulas ? '' : 'piecenum netweight grossweight goodsbulk'} stdunit stdnum remark`,
    {
      // Nobody else knows how many pieces are in a carton.
      unitrate: ['每单位件数', 'Pieces per unit', 'decimal', { precision: 6 }],
      remark: ['备注', 'Remarks', 'text', { length: 500 }],
      // Whoever buys is told the cost as the price.
      ...(price && { costprice: ['成本价', 'Cost', 'decimal', { precision: 4 }] }),
      ...words,
    },
  ),
  ...fields(more, words),
]

const amountOf = (source: Row, { price = 'price' }: Partial<Goods> = {}) =>
  round(Number(source.goodsnum ?? source.num) * Number(source[price]), 2)

function lineMaker(moduleId: number, goods: Goods | undefined, columns: string[]) {
  if (!goods) return undefined
  const { master, key = 'id', values } = goods
  const quantity = goods.quantity?.toLowerCase() ?? 'goodsnum'
  return (source: Row, index: number, bill: Row): Row => {
    const row = takeOver(source, columns)
    const id = Number(bill.id) * 1000 + index + 1
    Object.assign(row, {
      id,
      [key]: id,
      [master]: bill.id,
      recguid: `line-${moduleId}-${bill.id}-${index + 1}`,
      sourceguid: source.recguid ?? '',
      sortid: index + 1,
      [quantity]: source.goodsnum ?? source.num,
      __product_image_url: source.__product_image_url,
    })
    if (goods.price) row.price = source[goods.price]
    if (!goods.withoutFormulas) row.amount = amountOf(source, goods)
    if (values) Object.assign(row, values(row, bill, source))
    return row
  }
}

const goodsGroup = (
  moduleId: number,
  {
    master,
    key,
    quantity = 'goodsnum',
    colour = 'color',
    card = `goodscname, goodscode specno, ${quantity} goodsunit, price amount`,
    columns = `goodscode goodscname ${quantity} price amount goodsunit goodsspec ${colour} piecenum`,
    parts = [],
    customTables = [],
    customForms = [],
  }: Goods,
  fieldsOfRows: Field[],
  goodsOf: RowsOf,
) => {
  const known = columnsOf(fieldsOfRows)
  const shown = (text: string) => names(text.toLowerCase()).filter((name) => known.includes(name))
  return formGroup('product', { zh: '产品明细', en: 'Goods' }, moduleId * 100 + 21, fieldsOfRows, {
    master,
    customTables,
    customForms,
    ...(key && { idField: key }),
    list: {
      card: card.split(',').map(shown),
      columns: shown(columns),
    },
    rows: goodsOf,
    structure: {
      catalog_id: moduleId * 100 + 2,
      caption_detail: '货品',
      log_kind: moduleId * 100 + 1,
      func_id: moduleId * 100 + 2,
    },
    sub: parts.map((part) => part({ moduleId, goodsOf })),
  })
}
