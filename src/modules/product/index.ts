/*
 * Describes products to the shared bill code as one definition: how fields and rights are called,
 * which pages and row class to use, and which functions to ask. The rules for editing, numbering,
 * secret prices and checks before saving are handed over as functions from the neighbouring files.
 */
import { moduleIds } from '@/core/module-ids'
import { isTrue } from '@/core/json'
import { defineModule } from '@/bills/definition'
import { isLive } from '@/bills/model/standing'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { hasSecretPrices, isSecretPrice } from './prices'
import { productBlocks } from './product-blocks'
import { ProductEditPage } from './product-edit-page'
import { numbersOfProduct, productHead } from './product-head'
import { ProductListPage } from './product-list-page'
import { ProductReview } from './product-review'
import { ProductRows } from './product-rows'
import { ProductSearchPage } from './product-search-page'
import { ProductViewPage } from './product-view-page'
import { checkSpecifications } from './specification-rows'

/**
 * The catalogue's entry is spread first, so a key written below it wins over one of the same name
 * there.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.product),
  module_name: 'product',
  listPath: 'batch-get',
  fields: {
    id: 'productid',
    bill_no: 'goodscode',
    approve_flow: '',
    exec_status: '',
    auto_no: '',
  },
  rights: { edit: 50104 },
  hasOwnDeletionTexts: true,
  approvalOption: 50116,
  approval: [['aotReferAudit'], ['aotPass'], ['aotReturnDraft'], ['aotExecToDraft']],
  // Each call makes a new review object, so no state is carried over from an earlier one.
  createReview: () => new ProductReview(),
  numbers: numbersOfProduct,
  report: { right: 50111 },
  loadBoxes: async () => [],
  listPage: ProductListPage,
  searchPage: ProductSearchPage,
  viewPage: ProductViewPage,
  editPage: ProductEditPage,
  rows: ProductRows,
  formulaKey: '{frmProductInfo.ftblMain}',
  formulaKind: 501,
  head: productHead,
  checkBeforeSave: checkSpecifications,
  recordQuery: (id) => ({ product_id: id, type_kind: -1, is_edit: false }),
  isSecret: isSecretPrice,
  hasSecrets: hasSecretPrices,
  // Both must hold: the product is live, and the loaded record itself carries the flag that lets
  // it be edited. A right alone is not enough here.
  mayEdit: (product) => isLive(product) && isTrue(product.____can_edit),
  blocks: productBlocks,
})
