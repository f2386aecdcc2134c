import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ProductType } from './product-type'
import { ProductTypeTree, type ProductTypeTreeOptions } from './product-type-tree'

/** Lets the user choose a folder of products; undefined when he did not. */
export async function pickProductType(
  options: Pick<ProductTypeTreeOptions, 'mode' | 'moduleId'> = {},
) {
  const { default: sheet } = await import('./ProductTypeSheet.vue')
  const tree = new ProductTypeTree(options)
  return showBottomSheetPanel<ProductType>(sheet, { tree }, { height: '80%' })
}
