import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ProductType } from './product-type'
import { ProductTypeTree, type ProductSelectMode } from './product-type-tree'

/** Lets the user choose a folder of products; undefined when he did not. */
export async function pickProductType(mode: ProductSelectMode = 'smOrdinary') {
  const { default: sheet } = await import('./ProductTypeSheet.vue')
  const tree = new ProductTypeTree({ mode })
  return showBottomSheetPanel<ProductType>(sheet, { tree }, { height: '80%' })
}
