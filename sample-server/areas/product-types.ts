/*
 * Tells which product folders lie on one level and in which folder a product is filed. The
 * owner_type chooses the source: a customer's folders, the task boxes or the folders in
 * productTypes, which are narrowed by parent and owner. The rows take their shape from toRow,
 * whose count of children shows whether a further level exists.
 */
import { call, type Area } from '../calls.ts'
import { product } from '../data/modules/product.ts'
import { productTypes, taskBoxes, type ProductTypeRow } from '../data/product-types.ts'
import { nameOfUser } from '../data/users.ts'
import type { Store } from '../store.ts'

const OWN = '1'
const CUSTOMER = '2'
const TASK = '3'

export default (store: Store): Area => ({
  'product/type': call(
    {
      module_id: 'integer',
      product_type_id: 'integer',
      is_custom: 'integer',
      is_share: 'text',
      owner_type: 'text',
      cust_id: 'integer?',
      op_code: 'text?',
    },
    ({ body, account }) => {
      if (body.owner_type === CUSTOMER) return customerFolders(body.product_type_id)
      // Task boxes have no levels, so only the parent 0 lists them.
      if (body.owner_type === TASK) return body.product_type_id ? [] : taskBoxes.map(toRow)
      if (body.is_custom) return []
      // Company folders are those without an owner. Among a user's own, is_share '1' lists the
      // shared folders of all owners; otherwise the owner must match, and an empty op_code means
      // the user himself.
      const isOffered = ({ owner, shared }: ProductTypeRow) => {
        if (body.owner_type !== OWN) return !owner
        return body.is_share === '1' ? !!shared : owner === (body.op_code || account.user.code)
      }
      return productTypes
        .filter((type) => type.parentId === body.product_type_id && isOffered(type))
        .map(toRow)
    },
  ),

  'product/get-product-type': call({ product_id: 'integer' }, ({ body }) => {
    const typeId = store.recordsOf(product).find(body.product_id)?.typeid
    // Compared as texts, since a typeid may be kept as a number or a text. An unknown product
    // gives 'undefined', matches no folder and ends in null.
    const type = productTypes.find(({ id }) => `${id}` === `${typeId}`)
    return type ? toRow(type) : null
  }),
})

/**
 * The children are counted among all folders, whoever owns them, so the count can exceed what the
 * next level shows.
 */
function toRow({ id, parentId, name, owner = '', shared = false }: ProductTypeRow) {
  return {
    producttypeid: id,
    parentid: parentId,
    typename: name.zh,
    owneropcode: owner,
    ownername: nameOfUser(owner),
    isshare: Number(shared),
    schemeid: 0,
    autonumpowerid: id,
    caninsert: '1',
    childcount: productTypes.filter((type) => type.parentId === id).length,
  }
}

/** The first level of a customer's folders comes with the kinds of customers. */
function customerFolders(parentId: number) {
  const folders = productTypes.filter(({ area }) => area).map(toRow)
  // Below the first level the answer is an empty list, not an object with two lists.
  if (parentId > 0) return []
  return {
    product_type: folders.map((folder) => ({ ...folder, ownertype: CUSTOMER, childcount: 0 })),
    cust_type: [
      { id: 1, typename: '进口商' },
      { id: 2, typename: '批发商' },
    ],
  }
}
