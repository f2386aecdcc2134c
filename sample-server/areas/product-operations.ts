// What is done with products in their lists: used or not, moved, brought back, put into a box.
import { call, Refusal, type Area, type Body } from '../calls.ts'
import { product } from '../data/modules/product.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { findRecord } from './bills.ts'

const boxFields = { edit_mode: 'integer', product_id: 'integers' } as const

export default (store: Store): Area => {
  const records = store.recordsOf(product)

  /** All of them or none. */
  function change(user: User, ids: unknown[], values: Row) {
    const rows = ids.map((id) => findRecord(records, user, Number(id)))
    for (const row of rows) {
      if (!row) throw new Refusal(404, { zh: '产品不存在', en: 'There is no such product' })
      records.put({ ...row, ...values })
    }
    return true
  }

  /** Mode 1 puts products into a box, 3 takes them out. */
  function changeBox(name: string, { edit_mode, product_id }: Body<typeof boxFields>) {
    const box = new Set(store.productBoxes.get(name))
    for (const id of product_id) box[edit_mode === 3 ? 'delete' : 'add'](id)
    store.productBoxes.set(name, box)
    return true
  }

  return {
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
