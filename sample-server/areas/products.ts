/*
 * Lists, searches and scans products and collects their pictures. Most paths start from the
 * visible products in status '0', narrow them and cut the result to a page; the trash starts from
 * all visible rows. Where goods are chosen or scanned, each product is replaced by its
 * specifications, joined with the product's own fields. The boxes come from store.productBoxes,
 * which the product operations fill under the same keys.
 */
import { articleOf } from '../bills/article-numbers.ts'
import { call, type Area } from '../calls.ts'
import { isInUse, product, withProduct } from '../data/modules/product.ts'
import type { Row } from '../data/modules/module.ts'
import { isFiled, productTypes } from '../data/product-types.ts'
import type { User } from '../data/users.ts'
import { listFields, pageFields, pageRows, queryRows, searchRows } from '../lists.ts'
import type { Store } from '../store.ts'
import { columnsIn, showPage, visibleRows } from './bills.ts'

/** The folders that products lie in, by the numbers of their kinds. */
const companyFolder = 1
const ownFolder = 2
const customerFolder = 4
/**
 * Holds the products in status '1'; restoring one sets it back to '0', which moves it into the
 * other lists.
 */
const trash = 8
/** The bills that take goods from the stock without another bill. */
const outboundOfOthers = 6334
/** Disabled products still leave the warehouse, and are looked for in it, which names no module. */
const withDisabled = [outboundOfOthers, 0]
/** ... and the boxes that they are put into, by their names. */
const boxNames: Record<number, string> = { 5: 'shop', 6: 'task' }

/**
 * Looked for in the product and in its specifications alike.
 */
const searchedNames = ['goodscode', 'specno', 'barcode', 'goodscname', 'goodsename']

const scanFields = {
  value: 'text',
  module_id: 'integer',
  page_size: 'integer?',
  page_index: 'integer?',
} as const

export default (store: Store): Area => {
  const records = store.recordsOf(product)
  // Disabled products are still in here; paths that must not offer them filter with isInUse
  // themselves.
  const listed = (user: User) => visibleRows(records, user).filter(({ status }) => status === '0')

  /** Each specification is a row of its own where goods are chosen. */
  const toSpecifications = (row: Row) =>
    records.rowsOf('spec', row).map((spec) => withProduct(spec, row))

  /** What goes out is named with where it lies. */
  const toStock = (spec: Row) =>
    store.stock.entries
      .filter(({ row, quantity }) => quantity > 0 && articleOf(row) === articleOf(spec))
      .map(({ warehouseId, placeId, lotNo, quantity }) => ({
        ...spec,
        instorageid: warehouseId,
        locationid: placeId,
        lotno: lotNo,
        amount: quantity,
        contracttype: '2',
      }))

  return {
    'product/batch-get': call(
      {
        module_id: 'integer',
        ...listFields,
        device: 'integer',
        product_type: 'integer?',
        type_kind: 'integer?',
        cust_id: 'integer?',
        op_code: 'text?',
        is_select: 'flag?',
      },
      ({ body, account: { user } }) => {
        const { type_kind, product_type, cust_id, op_code } = body
        // The trash can't start from listed, which has already dropped the rows it shows.
        const rows = type_kind === trash ? visibleRows(records, user) : listed(user)
        const boxName = boxNames[type_kind ?? 0]
        // Kind 5 without a product_type reads 'shop ' and the user's code, kind 6 with
        // product_type 12 reads 'task 12'. For other kinds no name exists, and the box found here
        // isn't looked at.
        const box = store.productBoxes.get(`${boxName} ${product_type || user.code}`)
        const folder = productTypes.find(({ id }) => id === product_type)
        // In somebody's own folders lies what he has put there, whoever made it.
        const owner = !folder?.owner && (op_code || (type_kind === ownFolder && user.code))
        // The order of the tests decides. A box is settled by its content alone, and a customer's
        // folder is settled before product_type is looked at. Status and owner only rule rows out,
        // so what passes them still has to meet the tests that follow.
        const found = rows.filter((row) => {
          if (boxName) return box?.has(Number(row.productid))
          if (type_kind === trash && row.status !== '1') return false
          if (owner && row.opcode !== owner) return false
          // A customer's folder holds what was made for him.
          if (cust_id || type_kind === customerFolder) {
            // Products belong to a customer by their last digit: customer 23 gets products 3, 13
            // and 103. Without a customer, those ending in 0 are shown.
            return Number(row.productid) % 10 === (cust_id ?? 0) % 10
          }
          if (product_type) return isFiled(row.typeid, product_type)
          // With no folder chosen, the company's folders, the trash and a request without a kind
          // show all that is left; other kinds, such as a user's own folders, show nothing at this
          // level.
          return !type_kind || [companyFolder, trash].includes(type_kind)
        })
        // An empty sort list counts as none, and the rows are then sorted by productid. The result
        // has to be laid over body below, or the empty list would win.
        const sort = body.sort?.length ? body.sort : [{ field_name: 'productid', order: 1 }]
        // Disabled products go before the split, and paging comes after it: a product with three
        // specifications takes three rows of a page.
        const offered = body.is_select ? found.filter(isInUse).flatMap(toSpecifications) : found
        return showPage(queryRows(offered, { ...body, sort }, columnsIn(product)), product, user)
      },
    ),

    'product/one-query': call({ condition: 'text', ...pageFields }, ({ body, account }) =>
      pageRows(
        listed(account.user).filter((row) => {
          // Searched together, but the product is what is kept, so it appears once even if several
          // of its specifications match.
          const named = [row, ...records.rowsOf('spec', row)]
          return searchRows(named, body.condition, searchedNames).length > 0
        }),
        body,
      ),
    ),

    'product/bar-code': call({ bar_code: 'text', ...pageFields }, ({ body, account }) =>
      pageRows(
        listed(account.user).filter((row) =>
          records.rowsOf('spec', row).some(({ barcode }) => barcode === body.bar_code),
        ),
        body,
      ),
    ),

    'product/code': call(scanFields, ({ body, account }) => {
      // The whole value has to match one of the three; part of a code finds nothing.
      const isMeant = ({ barcode, specno, goodscode }: Row) =>
        [barcode, specno, goodscode].includes(body.value)
      const columns = { specno: '规格编号', goodscname: '中文品名', color: '颜色' }
      const isKnown = (row: Row) => withDisabled.includes(body.module_id) || isInUse(row)
      // The order matters: isKnown judges the product, isMeant needs the barcode and number of the
      // specification, which are there only after the split.
      const found = listed(account.user).filter(isKnown).flatMap(toSpecifications).filter(isMeant)
      // A specification that lies in two places with 5 and 8 pieces becomes two rows with the
      // amounts 5 and 8. One that isn't in stock gives no row at all.
      const rows: Row[] = body.module_id === outboundOfOthers ? found.flatMap(toStock) : found
      return {
        data: rows.map((row) => ({
          ...row,
          code: row.goodscode,
          name: row.goodscname,
          ename: row.goodsename,
        })),
        select_fields: Object.entries(columns).map(([field_name, field_caption]) => ({
          query_kind: 0,
          field_name,
          field_caption,
        })),
      }
    }),

    'product/image': call({ product_id: 'integer', is_third: 'integer' }, ({ body }) =>
      imagesOf(body.product_id, body.is_third ? 'image_spec' : 'image_info'),
    ),

    'product/module-image': call(
      { product_id: 'integer', spec_id: 'integer', spec_guid: 'text?', image_id: 'integer?' },
      ({ body: { product_id, spec_guid, image_id } }) => {
        // A picture without an _imageid fits every request, one with it only the same image_id.
        const ofBills = store.goodsPictures
          .filter(({ _imageid }) => !_imageid || _imageid === image_id)
          .map(withAddresses)
        // The product's own pictures come first and without a condition. The rest must carry the
        // requested guid; the test for an empty spec_guid keeps pictures without a recguid from
        // matching a request that names none.
        return [
          ...imagesOf(product_id, 'image_info'),
          ...[...imagesOf(product_id, 'image_spec'), ...ofBills].filter(
            ({ recguid }) => spec_guid && recguid === spec_guid,
          ),
        ]
      },
    ),
  }

  function imagesOf(productId: number, table: string) {
    // An unknown product has no pictures, which isn't an error.
    const row = records.find(productId)
    return row ? records.rowsOf(table, row).map(withAddresses) : []
  }

  /** Of an upload the record only has the guid. */
  function withAddresses(picture: Row): Row {
    const { url, thumb_url } = store.addressesOf(picture.imageguid)
    // The picture is spread last, so an image or thumb of its own wins over the computed address.
    return { image: url, thumb: thumb_url, ...picture }
  }
}
