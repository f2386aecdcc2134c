/*
 * Sets up the bill module for inquiries and the action that leads from one to its answers. The
 * answers appear here as a block that can only be viewed, made from the same goods part as the
 * feedback module uses. What is changed in that part for one of them therefore changes the other
 * too.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import type { ModuleAction } from '@/bills/model/module'
import { BillEditRouteArgs } from '@/bills/model/route-args'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { pages } from '@/ui/page-stack/pages'
import { goodsPart } from '../common/parts'
import { feedbackGoods, feedbackRoute } from './inquiry-feedback'

const openFeedback: ModuleAction = {
  title: 'inquire.manufacturers_quotation',
  icon: 'article',
  inAnyState: true,
  // The id is that of the inquiry, not of an answer: the feedback page looks up the answers by it.
  // That page wraps the listener, so a saved answer is reported with the inquiry's id, and changed
  // rows aren't reported at all.
  run: ({ id, listener }) => pages.push(feedbackRoute, new BillEditRouteArgs(id, listener)),
}

/** Suppliers are asked what they want for goods. */
export default defineModule({
  ...billModuleEntry(moduleIds.inquiry),
  module_name: 'inquire',
  fields: { bill_no: 'inquireno' },
  rights: {
    edit: 410001,
    edit_audited: 410007,
    edit_unaudited: 410012,
    // Whoever asks for parts or materials alone can give that up again.
    delete: 0,
    garbage: 0,
    isDeletionApart: true,
    return_draft: 410021,
  },
  approval: [
    ['aotReferAudit', 0],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 410008],
    ['aotFinish', 410008],
    ['aotNoPass', 410011, 'declaration.approved_rollback'],
    ['aotBreak', 410009],
    ['aotBreakToExec', 410009],
  ],
  actions: [openFeedback],
  report: { right: 410003 },
  formulaKey: '{frmInquireEditNew.FTTable1}',
  showsHiddenParts: 'in edit',
  formulaKind: 0,
  blocks: {
    product: goodsPart({
      masterKey: 'inquireid',
      goods: { pictures: 410001 },
      formulaKey: '{frmInquireWriteProductInfo.FTWriteProduct1}',
    }),
    feedbackproduct: { ...feedbackGoods, isOnlyToView: true },
  },
})
