import { commonBlocks, productBlock } from '@/bills/model/block-kind'
import { defineModule } from '@/bills/model/module'

export default defineModule({
  module_id: 1700,
  module_name: 'sale',
  title: 'module.sale',
  fields: { bill_no: 'contractno' },
  rights: {
    edit: 170001,
    edit_audited: 170011,
    edit_unaudited: 170024,
    delete: 170031,
    garbage: 170032,
    return_draft: 170027,
  },
  approval: [
    ['aotReferAudit', 'quotation.submit_for_approval', 170001, '0', '0'],
    ['aotPass', 'mail.approved', 0, '1', '0'],
    ['aotReturnDraft', 'quotation.pending_return', 'return_draft', '1', '0'],
    ['aotFinishToExec', 'tracking.complete_return', 170018, '2,3', '2'],
    ['aotFinish', 'product.finish', 170014, '2,3', '1'],
    ['aotNoPass', 'mail.approval_returned', 170006, '2,3', '1'],
    ['aotBreak', 'product.abort', 170007, '2,3', '1'],
    ['aotBreakToExec', 'production.abort_return', 170007, '2,3', '3'],
  ],
  routes: {
    list: '/sale',
    view: '/sale/view',
    edit: '/sale/edit',
    quick_search: '/sale/quick_search',
    search_result: '/sale/search_result',
  },
  blocks: {
    ...commonBlocks,
    product: productBlock({
      path: 'sale/product',
      masterKey: 'contractid',
      productImageKind: 170003,
    }),
    cost: { ...commonBlocks.cost, formulaKey: '{ContractCostInfo.FTblYSB}' },
    fee: { ...commonBlocks.fee, formulaKey: '{ContractPayInfo.FTTable1}' },
  },
})
