import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { changeOfFiles, linesPart } from './parts'
import { PayInRows } from './pay-in-rows'

/** Money received, who claims it, and the contracts that it pays for. */
export default defineModule({
  ...billModuleEntry(moduleIds.payIn),
  module_name: 'payIn',
  audit_type: 0,
  fields: {
    bill_no: 'bankslipno',
    create_time: 'occurdate',
    approve_status: 'slipstatus',
    exec_status: '',
  },
  rights: { edit: 320101, delete: 320119, garbage: 320121 },
  approval: [['aotReferAudit', 320101], ['aotPass'], ['aotReturnDraft'], ['aotNoPass']],
  hasPictures: false,
  amounts: { shouhuimoney: 'moneykind' },
  report: { right: 320108 },
  actions: [changeOfFiles('/payIn/edit/file', { right: 320123, inAnyState: true })],
  rows: PayInRows,
  formulaKey: '{frmPayInEdit.FTTable1}',
  blocks: {
    detail: linesPart('/payIn/detail/view'),
    apportiondetail: linesPart('/payIn/apportion/detail/view', '/apportion-detail'),
  },
})
