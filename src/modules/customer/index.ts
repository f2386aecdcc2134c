import { moduleIds } from '@/core/module-ids'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { hasUserRight } from '@/bills/rights'
import { defineModule } from '@/bills/definition'
import type { BlockKind } from '@/bills/model/block-kind'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { contactRecordRows, ownOfContactRecord } from '../contact-info/contact-record'
import { contactComments } from './contact-comments'
import { buildContactPayload } from './contact-payload'
import { contactActions, contactTags } from './contact-rows'
import { checkCustomerBeforeSave } from './customer-check'
import { CustomerEditPage } from './customer-edit-page'
import { contactRows, customerHead } from './customer-head'
import { CustomerListPage } from './customer-list-page'
import { CustomerRows, loadCustomerTypeBoxes } from './customer-rows'
import { defaultProperties } from './default-properties'
import { importantFields } from './important-fields'

/** Also those may whom the server knows to work with the customer. */
async function mayEditCustomer({ id, opcode, status }: JsonMap) {
  if (textOf(status) === '1') return false
  if (hasUserRight(10002, textOf(opcode))) return true
  const data = { bill_id: Number(id) }
  const answer = await currentSession().loadData('customer/allowed-edit', { data })
  return isTrue(answer?.allowed_edit)
}

const ofCustomer: BlockKind['query'] = ({ bill }) => ({ bill_id: bill.id })

export default defineModule({
  ...billModuleEntry(moduleIds.customer),
  module_name: 'customer',
  listPath: 'batch-get',
  hasCopies: false,
  fields: { bill_no: 'custno', create_time: 'createDate', auto_no: '' },
  rights: { edit: 10002, return_draft: 10021 },
  hasOwnDeletionTexts: true,
  approvalOption: 10006,
  approval: [['aotReferAudit'], ['aotPass', 10021], ['aotNoPass', 10021], ['aotReturnDraft']],
  mayEdit: mayEditCustomer,
  prepare: (session) => importantFields(session).load(),
  isSecret: (fieldName, customer) => importantFields().isSecret('customer', fieldName, customer),
  loadBoxes: loadCustomerTypeBoxes,
  formulaKey: '{frmCustEdit.FTTblMain}',
  formulaKind: 101,
  head: customerHead,
  checkBeforeSave: checkCustomerBeforeSave,
  listPage: CustomerListPage,
  editPage: CustomerEditPage,
  rows: CustomerRows,
  blocks: {
    contact: {
      type: 'rows',
      path: 'customer/contact',
      query: ofCustomer,
      masterKey: 'customerid',
      detailRoute: '/Spec/view',
      formulaKey: '{frmCustEdit.FTTblLinker}',
      rows: contactRows,
      buildPayload: buildContactPayload,
      rowActions: contactActions,
      // Whoever takes the place of one who has left is to be used.
      copiedWith: { isbreak: undefined },
      tagsOf: contactTags,
      isSecret: (fieldName, { head, session }) =>
        importantFields(session).isSecret('contact', fieldName, head?.data),
    },
    contact_info: {
      type: 'rows',
      path: 'customer/contact-info',
      placeInView: 1,
      query: ofCustomer,
      masterKey: 'customerid',
      detailRoute: '/Spec/view',
      rows: contactRecordRows,
      copiedWith: ownOfContactRecord,
      buildPayload: buildContactPayload,
      blocks: { comment: contactComments },
    },
    preset: defaultProperties,
  },
})
