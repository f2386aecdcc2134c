import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ProductType } from './product-type'
import { ProductTypeTree, type ProductTypeTreeOptions } from './product-type-tree'

interface PickOptions extends Pick<ProductTypeTreeOptions, 'mode' | 'moduleId'> {
  /** The first tap on a folder takes it, where that changes nothing yet. */
  atOnce?: boolean
}

/** Lets the user choose a folder of products; undefined when he did not. */
export async function pickProductType({ atOnce = false, ...options }: PickOptions = {}) {
  const { default: sheet } = await import('./ProductTypeSheet.vue')
  const tree = new ProductTypeTree(options)
  return showBottomSheetPanel<ProductType>(sheet, { tree, atOnce }, { height: '80%' })
}
