import { costBlocks, fileBlocks, productBlock } from '@/bills/model/block-kind'
import { defineModule } from '@/bills/model/module'
import { billModuleEntry } from '../registry/catalogue'

export default defineModule({
  ...billModuleEntry(1600),
  module_name: 'quotation',
  fields: { bill_no: 'quotedno' },
  rights: {
    edit: 160001,
    edit_audited: 160008,
    edit_unaudited: 160010,
    delete: 160012,
    garbage: 160013,
    return_draft: 160011,
  },
  approval: [
    ['aotReferAudit', 160001],
    ['aotAdvice'],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 160009],
    ['aotFinish', 160009],
    ['aotNoPass', 160002, 'warehouse.returned_batch'],
  ],
  amounts: { fctotalmoney: 'moneykindid' },
  blocks: {
    ...fileBlocks,
    ...costBlocks('{QuotedCost.FTblYSB}', '{QuotedPayInfo.FTTable1}'),
    product: productBlock({
      path: 'quotation/product',
      masterKey: 'quotedid',
      productImageKind: 160003,
    }),
  },
})
