// What is done with products in their lists: used or not, moved, brought back, put into a box.
import { modes } from '../bills/edit-fields.ts'
import { call, Refusal, type Area, type Body } from '../calls.ts'
import { product } from '../data/modules/product.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { findRecord } from './bills.ts'

const reviewFields = { reviewer: 'text', opinion: 'text?', audit_type: 'integer' } as const
/**
 * The number of edit_mode decides between taking out and putting in, for the shop and the task
 * boxes alike.
 */
const boxFields = { edit_mode: 'integer', product_id: 'integers' } as const

export default (store: Store): Area => {
  const records = store.recordsOf(product)

  /** All of them or none. */
  function change(user: User, ids: unknown[], values: Row) {
    // The ids come as numbers or, from a list such as '12,15', as pieces of text; Number brings
    // both to one form before the lookup.
    const rows = ids.map((id) => findRecord(records, user, Number(id)))
    for (const row of rows) {
      if (!row) throw new Refusal(404, { zh: '产品不存在', en: 'There is no such product' })
      records.put({ ...row, ...values })
    }
    return true
  }

  /** Puts products into a box, or takes them out. */
  function changeBox(name: string, { edit_mode, product_id }: Body<typeof boxFields>) {
    // A box that doesn't exist yet gives undefined, from which Set makes an empty one, so no box
    // has to be set up beforehand. The changes go into a copy.
    const box = new Set(store.productBoxes.get(name))
    // Whatever isn't the remove mode adds. A set takes the same id twice without effect, and
    // removing an absent one does nothing.
    for (const id of product_id) box[edit_mode === modes.remove ? 'delete' : 'add'](id)
    // The product list reads the boxes by the same keys, such as 'shop 007' for a user or 'task
    // 12' for a task, so a changed key has to change there as well.
    store.productBoxes.set(name, box)
    return true
  }

  /** 0 submits what waits to be approved, 1 and 3 return it to a draft, 2 approves it. */
  function review(row: Row | undefined, field: string, operation: number): Row {
    // The operation is the position in this table: 2 takes the pair '1' and '2', so a product in
    // '0' can't be approved before it is submitted.
    const [from, to] =
      [
        ['0', '1'],
        ['1', '0'],
        ['1', '2'],
        ['2', '0'],
      ][operation] ?? []
    // Statuses are compared as texts, so a number 1 wouldn't match '1'. The result is a copy:
    // nothing is stored until the caller does so. A row that wasn't found ends in the same refusal
    // as a changed status.
    if (row && row[field] === from) return { ...row, [field]: to }
    throw new Refusal(409, { zh: '状态已改变', en: 'Its status has changed in the meantime' })
  }

  return {
    'product/product-review': call(
      { ...reviewFields, product_id: 'integers' },
      ({ body, account: { user } }) => {
        // The whole list is reviewed before the first row is stored below, so a refusal for one
        // product leaves the others as they were.
        const rows = body.product_id.map((id) =>
          review(findRecord(records, user, id), 'approvestatus', body.audit_type),
        )
        for (const row of rows) records.put(row)
        return { data: rows }
      },
    ),
    'product/spec-review': call({ ...reviewFields, product_spec_id: 'integers' }, ({ body }) => {
      // Within this loop product is a row and hides the imported module of that name. The request
      // names specifications without their products, hence the walk through all records.
      for (const product of records.all) {
        const specifications = records.rowsOf('spec', product)
        const isAsked = (row: Row) => body.product_spec_id.includes(Number(row.productspecid))
        // Products without a requested specification are left alone, and their rows aren't written
        // again.
        if (!specifications.some(isAsked)) continue
        // putRows gets the full list, in which the rows not asked for go along unchanged.
        const reviewed = specifications.map((row) =>
          isAsked(row) ? review(row, 'specapprovestatus', body.audit_type) : row,
        )
        records.putRows('spec', product, reviewed)
      }
      return { data: [] }
    }),

    'product/shop': call({ ...boxFields, op_code: 'text' }, ({ body }) =>
      changeBox(`shop ${body.op_code}`, body),
    ),
    'product/task': call({ ...boxFields, itype_id: 'integer' }, ({ body }) =>
      changeBox(`task ${body.itype_id}`, body),
    ),

    'product/active': call(
      { product_id: 'integer', active: 'text' },
      ({ body, account: { user } }) =>
        change(user, [body.product_id], { productactive: body.active }),
    ),

    'product/trans-product': call(
      {
        productids: 'text',
        oldtypeid: 'integer',
        newtypeid: 'integer',
        opcode: 'text',
        opname: 'text',
      },
      ({ body, account: { user } }) =>
        change(user, body.productids.split(','), { typeid: body.newtypeid }),
    ),

    'product/restore': call({ product_id: 'integers' }, ({ body, account: { user } }) =>
      change(user, body.product_id, { status: '0' }),
    ),
  }
}
