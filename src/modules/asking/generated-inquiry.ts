import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { goodsPart } from '../common/parts'

/** An inquiry that the server has made by itself. It is printed as the task that it follows from. */
export default defineModule({
  ...billModuleEntry(moduleIds.generatedInquiry),
  module_name: 'inquireGen',
  fields: { bill_no: 'inquireno' },
  kinds: [{ name: 'inquiry', right: 410101, values: {} }],
  rights: {
    edit: 410101,
    edit_audited: 410107,
    edit_unaudited: 410112,
    delete: 0,
    garbage: 0,
    isDeletionApart: true,
    return_draft: 410121,
  },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 410108],
    ['aotFinish', 410114],
    ['aotNoPass', 410111, 'declaration.approved_rollback'],
  ],
  report: { right: 180203, module_id: moduleIds.inquiryTask },
  formulaKey: '{frmInquireGenEdit.FTTable1}',
  showsHiddenParts: 'in edit',
  formulaKind: 0,
  blocks: {
    product: goodsPart({
      masterKey: 'inquireid',
      goods: { pictures: 410101 },
      formulaKey: '{frmInquireGenWriteProductInfo.FTWriteProduct1}',
    }),
  },
})
