/*
 * Declares the fee module as data alone. The catalogue entry is spread first, so keys written
 * after it win, and the single block of rows comes from the helper that the other money modules
 * use too.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { linesPart } from './parts'

export default defineModule({
  ...billModuleEntry(moduleIds.fee),
  module_name: 'fee',
  fields: { id: 'feeid', bill_no: 'feeno' },
  rights: { edit: 320701, edit_audited: 320707, edit_unaudited: 320713, return_draft: 320712 },
  approval: [
    ['aotReferAudit', 320701],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 320710],
    ['aotFinish', 320709],
    ['aotNoPass', 320705],
  ],
  amounts: { hjfee: 'moneykind' },
  report: { right: 320703 },
  formulaKey: '{frmFeeEdit.FTTable1}',
  blocks: { detail: linesPart('/fee/detail/view') },
})
