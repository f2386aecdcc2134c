/*
 * Declares the customer module: its rights, checks, pages and rows, and the blocks for contacts,
 * contact records and properties that depend on the type. Preparing it loads the names of the
 * important fields, which the later questions about secrets answer from memory. Before saving, the
 * contact records are checked first and the customer himself after them.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import type { BlockKind } from '@/bills/model/block-kind'
import { billModuleEntry } from '@/bills/registry/catalogue'
import {
  contactRecordRows,
  findPastReminder,
  ownOfContactRecord,
} from '../contact-info/contact-record'
import { contactComments } from './contact-comments'
import { buildContactPayload } from './contact-payload'
import { contactActions, contactTags } from './contact-rows'
import { checkCustomerBeforeSave } from './customer-check'
import { CustomerEditPage } from './customer-edit-page'
import { contactRows, customerHead, namesOfUsers } from './customer-head'
import { CustomerListPage } from './customer-list-page'
import { CustomerRows, loadCustomerTypeBoxes } from './customer-rows'
import { defaultProperties } from './default-properties'
import { mayEditCustomer } from './edit-right'
import { importantFields } from './important-fields'

function checkBeforeSave(bill: Bill) {
  const block = bill.findBlock('contact_info')
  // Without the block there is no mistake to find, and the check of the customer follows.
  const mistake = block && findPastReminder(block.table.rows.values())
  // The block goes along to tell where the mistake is. While there is one, the customer's own
  // check is not reached.
  return mistake ? { ...mistake, block } : checkCustomerBeforeSave(bill)
}

/**
 * A function, because the id differs from bill to bill.
 */
const ofCustomer: BlockKind['query'] = ({ bill }) => ({ bill_id: bill.id })

/**
 * The keys under blocks are also names in use: checkBeforeSave looks for 'contact_info', and the
 * properties are sent as 'preset'. The edit right 10002 is the same number that mayEditCustomer
 * asks for.
 */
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
  // Has to be done before fields are shown: isSecret cannot wait for the server, and with no names
  // loaded it finds nothing secret.
  prepare: (session) => importantFields(session).load(),
  // The names are kept in lower case and compared exactly, so fieldName must be in lower case too.
  isSecret: (fieldName, customer) => importantFields().isSecret('customer', fieldName, customer),
  // Goes by the flags alone: '0100' gives true whichever fields are listed as important.
  hasSecrets: (customer) => importantFields().limitsOf(customer).hidden,
  loadBoxes: loadCustomerTypeBoxes,
  formulaKey: '{frmCustEdit.FTTblMain}',
  formulaKind: 101,
  head: customerHead,
  checkBeforeSave,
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
      // Whoever takes the place of one who has left is to be used, and is compared with him.
      copiedWith: { isbreak: undefined, linkid: undefined },
      tagsOf: contactTags,
      rewrite: (text, fieldName) => (fieldName === 'opnames' ? namesOfUsers(text) : text),
      // The flags are those of the customer in the head, not of the contact's row; only the list
      // of names is that for contacts.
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
