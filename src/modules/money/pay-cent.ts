import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { linesPart } from './parts'

/** What an export has cost and brought in, when all of it is paid. */
export default defineModule({
  ...billModuleEntry(moduleIds.payCent),
  module_name: 'payCent',
  fields: { bill_no: 'jsdno', create_time: 'jsdate' },
  rights: { edit: 450001, delete: 450013, garbage: 450015, return_draft: 450012 },
  approval: [
    ['aotReferAudit', 450001],
    ['aotAdvice'],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 450006],
    ['aotFinish', 450006],
    ['aotNoPass', 450008, 'warehouse.returned_batch'],
  ],
  hasPictures: false,
  amounts: { lramt: 'moneykind' },
  report: { right: 450003 },
  formulaKey: '{FrmuPaycentEdit.FTTable1}',
  blocks: {
    product: linesPart('', '/product'),
    exchangeactual: linesPart('', '/exchange-actual'),
    tradepayable: linesPart('', '/trade-payable'),
    tradeactual: linesPart('', '/trade-actual'),
    feepayable: linesPart('', '/fee-payable'),
    feeactual: linesPart('', '/fee-actual'),
    invoice: linesPart('', '/invoice'),
    tax: linesPart('', '/tax'),
    other: linesPart('', '/other'),
    claim: linesPart('', '/claim'),
    inventorycost: linesPart('', '/inventory-cost'),
  },
})
