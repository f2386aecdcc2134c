/*
 * Defines the module of the contact records by laying its own settings over the catalogue entry,
 * whose equal keys they replace. Forms and server paths belong to the message module, while
 * list_id keeps the id of the contact records. The head brings its own rules, and the same file
 * supplies the check that runs before a save.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { image_info } from '@/bills/model/block-kind'
import { isLive } from '@/bills/model/standing'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { hasUserRight } from '@/bills/rights'
import { ModuleForms } from '@/forms/structures/module-forms'
import { normalizeContactFields } from './contact-fields'
import { contactRecordComments } from './contact-comments'
import { contactRecordHead, findPastReminder } from './contact-record'
import { ContactRecordRows } from './contact-rows'
import { ContactRecordViewPage } from './contact-view-page'
import { finishedMarks } from './finished-mark'

const EDIT_RIGHT = 90011

class ContactRecordForms extends ModuleForms {
  override getStructurePath() {
    return 'message/structure-contact-info'
  }

  override getFieldListPath() {
    return 'message/field-list-contact-info'
  }
}

export default defineModule({
  ...billModuleEntry(moduleIds.contactRecord),
  module_id: moduleIds.message,
  list_id: moduleIds.contactRecord,
  module_name: 'contact_info',
  audit_type: 0,
  log_catalog_id: 90001,
  listPath: 'batch-get',
  paths: {
    'batch-get': 'message/batch-contact-info',
    query: 'message/query-contact',
    'quick-query': 'message/quick-query-contact',
    save: 'message/save-contact-info',
  },
  createForms: () => new ContactRecordForms(moduleIds.message, 'contact_info'),
  // Resolves to an empty list without asking the server.
  loadBoxes: async () => [],
  fields: {
    bill_no: '',
    create_time: 'contacttime',
    approve_flow: '',
    approve_status: 'status',
    exec_status: 'status',
    auto_no: '',
  },
  rights: { edit: EDIT_RIGHT, delete: 90012, garbage: 90012, isDeletionApart: true },
  // The right alone is not enough: a record that is no longer live can't be edited by anybody.
  mayEdit: (record) => isLive(record) && hasUserRight(EDIT_RIGHT),
  hasCopies: false,
  actions: finishedMarks,
  formulaKey: '{frmCustContactEdit.FTTable1}',
  formulaKind: 0,
  head: contactRecordHead,
  savedWith: normalizeContactFields,
  // No mistake comes back as undefined and is turned into true. A reminder 30 seconds ahead falls
  // short of the 60,000 ms of notice, so its mistake is returned instead; a bill without a head
  // has nothing to check.
  checkBeforeSave: ({ head }) => findPastReminder(head ? [head] : []) ?? true,
  rows: ContactRecordRows,
  viewPage: ContactRecordViewPage,
  blocks: { comment: contactRecordComments, image_info: { ...image_info, isOnlyToView: true } },
})
