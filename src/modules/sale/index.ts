import { billSumBlock, costBlocks, fileBlocks, productBlock } from '@/bills/model/block-kind'
import { defineModule } from '@/bills/model/module'
import { billModuleEntry } from '../registry/catalogue'

export default defineModule({
  ...billModuleEntry(1700),
  module_name: 'sale',
  listPath: 'batch-get',
  fields: { bill_no: 'contractno', change_count: 'chgno' },
  rights: {
    edit: 170001,
    edit_audited: 170011,
    edit_unaudited: 170024,
    delete: 170031,
    delete_changed: 170016,
    garbage: 170032,
    return_draft: 170027,
  },
  approval: [
    ['aotReferAudit', 170001],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 170018],
    ['aotFinish', 170014],
    ['aotNoPass', 170006],
    ['aotBreak', 170007],
    ['aotBreakToExec', 170007],
  ],
  amounts: { contractmoney: 'moneykindid' },
  blocks: {
    ...fileBlocks,
    ...costBlocks('{ContractCostInfo.FTblYSB}', '{ContractPayInfo.FTTable1}'),
    bill_sum: billSumBlock,
    product: productBlock({
      path: 'sale/product',
      masterKey: 'contractid',
      productImageKind: 170003,
    }),
  },
})
