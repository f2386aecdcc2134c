import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { linesPart } from './parts'

/** What the company owes besides its purchases and fees. */
export default defineModule({
  ...billModuleEntry(moduleIds.payable),
  module_name: 'otherPayOut',
  fields: { bill_no: 'reqno', create_time: 'occurdate' },
  rights: { edit: 320801, edit_audited: 320812, edit_unaudited: 320813, return_draft: 320809 },
  approval: [
    ['aotReferAudit', 320801],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 320808],
    ['aotFinish', 320807],
    ['aotNoPass', 320806],
  ],
  hasPictures: false,
  report: { right: 320803 },
  formulaKey: '{FrmOthPayOutEdit.FTTable1}',
  blocks: { detail: linesPart('/otherPayOut/detail/view') },
})
