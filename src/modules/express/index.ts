/*
 * Builds a bill module purely from configuration handed to defineModule. The catalogue entry for
 * this module id is spread first, so a setting listed here replaces an entry of the same name, and
 * goodsPart supplies the single block of goods, tied to its bill by expressid.
 */
import { moduleIds } from '@/core/module-ids'
import { goodsPart } from '../common/parts'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'

export default defineModule({
  ...billModuleEntry(moduleIds.express),
  module_name: 'express',
  fields: { bill_no: 'invoiceno' },
  rights: {
    edit: 40009,
    edit_audited: 40008,
    edit_unaudited: 40011,
    delete: 40015,
    garbage: 40016,
    return_draft: 40014,
  },
  approval: [
    ['aotReferAudit', 40009],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 40013],
    ['aotFinish', 40012],
    ['aotNoPass', 40005, 'declaration.approved_rollback'],
  ],
  formulaKind: 0,
  showsHiddenParts: 'everywhere',
  blocks: {
    product: goodsPart({
      masterKey: 'expressid',
      goods: { pictures: 40005, hidesProducts: true },
    }),
  },
})
