import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { linesPart } from './parts'

/** What others owe the company besides the goods that it has sold. */
export default defineModule({
  ...billModuleEntry(moduleIds.receivables),
  module_name: 'otherPayIn',
  fields: { bill_no: 'reqno', create_time: 'occurdate' },
  rights: { edit: 320901, edit_audited: 320912, edit_unaudited: 320913, return_draft: 320907 },
  approval: [
    ['aotReferAudit', 320901],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 320908],
    ['aotFinish', 320907],
    ['aotNoPass', 320906],
  ],
  hasPictures: false,
  report: { right: 320903 },
  formulaKey: '{FrmOthPayInEdit.FTTable1}',
  blocks: { detail: linesPart('/otherPayIn/detail/view') },
})
