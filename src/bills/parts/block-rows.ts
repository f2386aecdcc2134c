import { textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { getPermittedModuleHandler } from '../registry/module-handlers'
import { showFullText } from '@/forms/display/full-text'
import { PagedRows } from '@/ui/lists/paged-rows'
import { showWarningToast } from '@/ui/overlay'
import { pages } from '@/ui/page-stack/pages'
import { LINKED_PAGE_SIZE } from '../model/custom-parts/linked-data'
import type { BillBlock } from '../model/bill'
import { BlockRowRouteArgs } from '../model/route-args'

/** A list shows only how a comment begins. */
export const showComment = ({ comments }: JsonMap) =>
  showFullText(translateKey('customer.annotation_content'), textOf(comments))

/** The records of a part as a list: all at once, since the server keeps its own so. */
export function listBlockRows(block: BillBlock, parent?: JsonMap) {
  const { look, detailRoute, openRecord, loadPage } = block.kind
  const idOf = (row: JsonMap) => Number(row[block.keyField] ?? 0)
  const openDetails = (row: JsonMap) =>
    detailRoute && pages.push(detailRoute, new BlockRowRouteArgs(block, idOf(row), parent))
  const openOther = openRecord ?? (detailRoute && openDetails)
  const open = look === 'comments' ? showComment : openOther
  let isFirst = true
  return new PagedRows<JsonMap>({
    rowKey: idOf,
    pageSize: loadPage ? LINKED_PAGE_SIZE : Infinity,
    async query({ index }) {
      if (loadPage) return loadPage(block, index, parent)
      await (isFirst ? block.load(parent) : block.reload(parent))
      isFirst = false
      return block.recordsOf(parent)
    },
    ...(open && { open }),
    ...(leadsToProducts(block) && { rowActions: productActions }),
  })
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
