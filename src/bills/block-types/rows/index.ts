import { buildRowsPayload } from '../../edit/save/save-body'
import type { BlockType } from '../../model/block-type'
import RowsEdit from './RowsEdit.vue'
import RowsView from './RowsView.vue'

export default {
  name: 'rows',
  view: RowsView,
  edit: RowsEdit,
  // Rows that nobody can put in come with what the new record is made of.
  isCopied: ({ mayAddRecords }) => mayAddRecords,
  buildPayload: buildRowsPayload,
} satisfies BlockType
