import type { JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { getPermittedModuleHandler } from '../../registry/module-handlers'
import { PagedRows } from '@/ui/lists/paged-rows'
import { showWarningToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import type { BillBlock } from '../../model/bill-block'
import { BlockRowRouteArgs } from '../../model/route-args'

/** The records of a part as a list: all at once, since the server keeps its own so. */
export function listBlockRows(
  block: BillBlock,
  parent?: JsonMap,
  open = findDetails(block, parent),
) {
  let isFirst = true
  return new PagedRows<JsonMap>({
    rowKey: (row) => Number(row[block.keyField] ?? 0),
    pageSize: Infinity,
    async query() {
      await (isFirst ? block.load(parent) : block.reload(parent))
      isFirst = false
      return block.recordsOf(parent)
    },
    ...(open && { open }),
    ...(leadsToProducts(block) && { rowActions: productActions }),
  })
}

/** What a tap on a record opens; undefined: nothing. */
export function findDetails(block: BillBlock, parent?: JsonMap) {
  const { openRecord, detailRoute } = block.kind
  if (openRecord || !detailRoute) return openRecord
  return (row: JsonMap) => {
    const id = Number(row[block.keyField] ?? 0)
    return pages.push(detailRoute, new BlockRowRouteArgs(block, id, parent))
  }
}

/** What leads from a row of goods to their product, for users who may look it up. */
export const productActions = (row: JsonMap) =>
  getPermittedModuleHandler(moduleIds.product)
    ? [{ title: translateKey('common.show_product'), action: () => openRowProduct(row) }]
    : []

/** Whether its records are goods that the user may look up. */
export function leadsToProducts({ kind }: BillBlock) {
  const isOfProducts = !!kind.goods && !kind.goods.hidesProducts
  return isOfProducts && !!getPermittedModuleHandler(moduleIds.product)
}

export async function openRowProduct({ productid }: JsonMap) {
  const id = Number(productid ?? 0)
  if (id > 0) await getPermittedModuleHandler(moduleIds.product)?.openRecord(id)
  else showWarningToast(translateKey('product.product_not_in_library'))
}
