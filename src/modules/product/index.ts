import { fileBlocks } from '@/bills/model/block-kind'
import { defineModule } from '@/bills/model/module'
import { billModuleEntry } from '../registry/catalogue'
import { ProductListPage } from './product-list-page'
import { ProductRows } from './product-rows'

export default defineModule({
  ...billModuleEntry(501),
  module_name: 'product',
  mainForm: 'product',
  listPath: 'batch-get',
  fields: {
    id: 'productid',
    bill_no: 'goodscode',
    approve_flow: '',
    exec_status: '',
    auto_no: '',
  },
  rights: { edit: 50104 },
  loadBoxes: async () => [],
  listPage: ProductListPage,
  rows: ProductRows,
  blocks: {
    spec: {
      look: 'rows',
      path: 'product/spec',
      masterKey: 'productid',
      detailRoute: '/Spec/view',
    },
    ...fileBlocks,
  },
})
