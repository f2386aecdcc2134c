/*
 * Joins the view and the editor of comments with the payload builder for rows, so they are saved
 * as rows are.
 */
import { buildRowsPayload } from '../../edit/save/save-body'
import type { BlockType } from '../../model/block-type'
import CommentsEdit from './CommentsEdit.vue'
import CommentsView from './CommentsView.vue'

export default {
  name: 'comments',
  view: CommentsView,
  edit: CommentsEdit,
  buildPayload: buildRowsPayload,
} satisfies BlockType
