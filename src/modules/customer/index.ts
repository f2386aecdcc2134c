import { fileBlocks } from '@/bills/model/block-kind'
import { defineModule } from '@/bills/model/module'
import { billModuleEntry } from '../registry/catalogue'
import { CustomerListPage } from './customer-list-page'
import { CustomerRows, loadCustomerTypeBoxes } from './customer-rows'

export default defineModule({
  ...billModuleEntry(100),
  module_name: 'customer',
  mainForm: 'customer',
  listPath: 'batch-get',
  fields: { bill_no: 'custno', create_time: 'createdate', auto_no: '' },
  rights: { edit: 10002 },
  approval: [['aotReferAudit'], ['aotPass', 10021], ['aotNoPass', 10021], ['aotReturnDraft']],
  loadBoxes: loadCustomerTypeBoxes,
  listPage: CustomerListPage,
  rows: CustomerRows,
  blocks: {
    contact: {
      look: 'rows',
      path: 'customer/contact',
      masterKey: 'customerid',
      detailRoute: '/Spec/view',
    },
    contact_info: {
      look: 'rows',
      path: 'customer/contact-info',
      masterKey: 'customerid',
      detailRoute: '/Spec/view',
    },
    ...fileBlocks,
  },
})
