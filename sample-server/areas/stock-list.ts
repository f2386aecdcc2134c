// What lies in the warehouses, and the copies of it that are counted.
import { call, type Area, type Body } from '../calls.ts'
import { stockCopies } from '../data/modules/counting.ts'
import type { Row } from '../data/modules/module.ts'
import { product } from '../data/modules/product.ts'
import { sale } from '../data/modules/sale.ts'
import { storage } from '../data/modules/storage.ts'
import { isFiled } from '../data/product-types.ts'
import { pageFields, pageRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'
import { requireModule } from './bills.ts'

/**
 * Serves both as the check of the incoming body and, through Body, as the type that movementTests
 * and fits work with; `as const` keeps the literal types that this needs. The conditions given as
 * maps carry a value and is_accurate, as hasText reads them.
 */
const stockConditions = {
  contract_type: 'integer?',
  pro_type: 'integer?',
  product_active: 'integer?',
  view_unit_type: 'text?',
  contract_no: 'map?',
  goods_code: 'map?',
  spec_no: 'map?',
  goods_c_name: 'map?',
  goods_e_name: 'map?',
  lot_no: 'map?',
  sku_no: 'map?',
  time_begin: 'text?',
  time_end: 'text?',
  is_virtual: 'integer?',
  view_storage: 'integer?',
  HideStopStorage: 'integer?',
  is_show_zero: 'integer?',
  storage_id: 'text?',
  location_id: 'text?',
  goods_code_list: 'text?',
  specno_list: 'text?',
  cust_op_code: 'text?',
  goods_spec: 'text?',
  bar_code: 'text?',
} as const

const copyFields = {
  type: 'integer',
  storage_id: 'integer?',
  all_storage: 'flag?',
  location_id: 'texts?',
  product_type_id: 'integer?',
  bson_product_type: 'flag?',
  product_list: 'texts?',
  baccurate_spec: 'flag?',
  bstopp_roduct: 'flag?',
  check_date_begin: 'text?',
  check_date_end: 'text?',
} as const

/** By the texts that can be searched for: the columns of the stock. */
const searched = {
  goods_code: 'goodscode',
  spec_no: 'specno',
  goods_c_name: 'goodscname',
  goods_e_name: 'goodsename',
  lot_no: 'lotno',
  sku_no: 'skuno',
} as const

/** The lists of chosen keys. */
const chosen = {
  storage_id: 'instorageid',
  location_id: 'locationid',
  goods_code_list: 'goodscode',
  specno_list: 'specno',
} as const

type Movement = ReturnType<Store['stock']['movementsOf']>[number]

/**
 * What check/copy answers as its type.
 */
const copied = { done: 0, copiedBefore: 1 }

export default (store: Store): Area => {
  const stock = store.recordsOf(storage)
  const copies = store.recordsOf(stockCopies)
  const products = store.recordsOf(product)
  const contracts = store.recordsOf(sale)

  const liesInFolder = ({ productid }: Row, folderId: number | null | undefined) => {
    // No folder, 0 or a negative number means that every row fits. With a folder given, a row
    // whose product is not found lies in none.
    if (!folderId || folderId < 0) return true
    const found = products.find(Number(productid))
    return !!found && isFiled(found.typeid, folderId)
  }

  /** What is asked of the bills that goods have come or gone with, and of the contracts that these were for. */
  const movementTests = (body: Body<typeof stockConditions>) => {
    const { contract_no, contract_type, cust_op_code, time_begin, time_end } = body
    // Each condition that is given adds one test. An empty list tells batch-get not to look at
    // movements at all.
    const tests: ((movement: Movement) => boolean)[] = []
    if (contract_no) tests.push(({ row }) => hasText(contract_no, row.contractno))
    // A missing type counts as -1, and negative values ask for nothing; 0 is a type like the
    // others and does filter.
    const type = contract_type ?? -1
    if (type >= 0) {
      tests.push(({ row }) => Number(row.contracttype) === type)
    }
    if (cust_op_code) {
      const sellers = cust_op_code.split(',')
      // Sellers are not compared with the movement's bill but with the sale contracts: theirs are
      // gathered by number, and the movement's row must name one of them. If the sellers have no
      // contract, the set is empty and no stock row is found.
      const sold = contracts.heads.filter(({ opcode }) => sellers.includes(`${opcode}`))
      const numbers = new Set(sold.map(({ contractno }) => contractno))
      tests.push(({ row }) => numbers.has(row.contractno))
    }
    // Days are compared as text, which works because year, month and day stand in this order at a
    // fixed width. Both ends are included: with a time_end of 00:00, a movement at 18:00 on that
    // day still counts.
    if (time_begin) tests.push((movement) => dayOf(movement) >= time_begin.slice(0, 10))
    if (time_end) tests.push((movement) => dayOf(movement) <= time_end.slice(0, 10))
    return tests
  }

  return {
    'storage/batch-get': call(
      {
        module_id: 'integer',
        pagesize: 'integer',
        pageindex: 'integer',
        device: 'integer',
        ...stockConditions,
      },
      ({ body, account: { user } }) => {
        requireModule(user, storage)
        const tests = movementTests(body)
        // One and the same movement has to pass every test. A row with one movement of the right
        // contract and another on the right day is not found.
        const isMeant = (movement: Movement) => tests.every((test) => test(movement))
        const found = stock.all.filter(
          (row) =>
            fits(row, body) &&
            liesInFolder(row, body.pro_type) &&
            (!tests.length || store.stock.movementsOf(`${row.key}`).some(isMeant)),
        )
        // Nobody approves what lies there; only what is imported from it says so.
        const unapproved = { approvestatus: undefined, execstatus: undefined }
        // The rows are copied, so blanking the two states does not touch the stock itself.
        const rows = found.map((row) => ({ ...row, ...unapproved }))
        return pageRows(rows, { page_size: body.pagesize, page_index: body.pageindex })
      },
    ),

    'storage/detail': call({ pipeid: 'integer', ViewStorage: 'text' }, ({ body, account }) => {
      requireModule(account.user, storage)
      const key = stock.find(body.pipeid)?.key
      return store.stock.movementsOf(`${key}`).map(({ module, bill, quantity }) => ({
        moduleid: module.moduleId,
        billid: bill[module.idField],
        billno: bill[module.numberField],
        createtime: bill[module.timeField],
        amount: quantity,
        opname: bill.opname,
      }))
    }),

    'check/check-list': call({ ...pageFields, device: 'integer' }, ({ body, account }) => {
      requireModule(account.user, stockCopies)
      // toReversed gives a new list; reversing in place would turn round the stored copies.
      return pageRows(copies.all.toReversed(), body)
    }),

    'check/copy': call(copyFields, ({ body, account: { user } }) => {
      requireModule(user, stockCopies)
      const now = formatDateTime(Date.now())
      // A copy of all warehouses is kept under storage 0, so it counts as a repetition only of
      // another such copy, not of one made for a single warehouse.
      const isOfToday = ({ storageid, createtime }: Row) =>
        storageid === (body.storage_id ?? 0) && `${createtime}`.slice(0, 10) === now.slice(0, 10)
      // Type 0 stops if there is already a copy of today for the same storage; any other type
      // makes a further one.
      if (!body.type && copies.all.some(isOfToday)) return { type: copied.copiedBefore }
      // Read once before the head is put, since the head, its number and its rows must all carry
      // the same id.
      const id = copies.nextId
      const head = {
        checkid: id,
        copyno: `FB${now.replace(/\D/g, '').slice(2)}${id}`,
        storageid: body.storage_id ?? 0,
        opcode: user.code,
        opname: user.name,
        remark: '',
        createtime: now,
        status: '0',
        approvestatus: '3',
        execstatus: '1',
      }
      copies.put(head)
      const rows = stock.all.filter(
        (row) => isCopied(row, body) && liesInFolder(row, body.product_type_id),
      )
      // The rows are copies that keep the amounts of this moment. Their own ids are set after the
      // spread: row 3 of copy 12 gets propertyid 120003 and recguid copy-12-3. The ids of two
      // copies stay apart as long as none has more than 10,000 rows.
      copies.putRows(
        'product',
        head,
        rows.map((row, index) => ({
          ...row,
          propertyid: id * 10_000 + index + 1,
          checkid: id,
          recguid: `copy-${id}-${index + 1}`,
        })),
      )
      return { type: copied.done }
    }),

    'check/delete-copy': call({ data: 'integers' }, ({ body, account }) => {
      requireModule(account.user, stockCopies)
      for (const id of body.data) copies.remove(id)
      return true
    }),
  }
}

const dayOf = ({ bill, module }: Movement) => `${bill[module.timeField]}`.slice(0, 10)

/**
 * Case is ignored and a missing value counts as empty text. An empty wanted text fits everything,
 * unless is_accurate is set: then it fits only what is empty.
 */
function hasText({ value, is_accurate }: Row, held: unknown) {
  const text = `${held ?? ''}`.toLowerCase()
  const wanted = `${value ?? ''}`.toLowerCase()
  return is_accurate ? text === wanted : text.includes(wanted)
}

function fits(row: Row, body: Body<typeof stockConditions>) {
  // Rows with an amount of zero, or with none, are shown only if is_show_zero asks for them.
  if (!Number(row.amount) && !body.is_show_zero) return false
  const hasTexts = Object.entries(searched).every(([name, column]) => {
    const condition = body[name as keyof typeof searched]
    return !condition || hasText(condition, row[column])
  })
  const { goods_spec } = body
  // goods_spec arrives as plain text, so it is wrapped without is_accurate and looked for as a
  // part.
  return (
    hasTexts &&
    (!goods_spec || hasText({ value: goods_spec }, row.goodsspec)) &&
    Object.entries(chosen).every(([name, column]) => {
      // Keys come as one text, such as "3,7", and a row must equal one of them as a whole: 3 does
      // not find 37.
      const keys = body[name as keyof typeof chosen]
      return !keys || keys.split(',').includes(`${row[column]}`)
    })
  )
}

/**
 * Only an amount of exactly zero keeps a row out, so negative stock is copied, too. product_list
 * is compared with the specid of a row, not with its product id.
 */
function isCopied(row: Row, { storage_id, location_id, product_list }: Body<typeof copyFields>) {
  // An absent or empty list sets no condition. Values are turned into text because the lists hold
  // texts.
  const isOneOf = (list: string[] | null | undefined, value: unknown) =>
    !list?.length || list.includes(`${value}`)
  return (
    Number(row.amount) !== 0 &&
    (!storage_id || row.instorageid === storage_id) &&
    isOneOf(location_id, row.locationid) &&
    isOneOf(product_list, row.specid)
  )
}
