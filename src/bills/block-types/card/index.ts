/*
 * Describes a part shown as one card, which is copied whatever the block holds and saved with the
 * payload builder that `rows` uses.
 */
import { buildRowsPayload } from '../../edit/save/save-body'
import type { BlockType } from '../../model/block-type'
import CardEdit from './CardEdit.vue'
import CardView from './CardView.vue'

export default {
  name: 'card',
  isCard: true,
  view: CardView,
  edit: CardEdit,
  isCopied: () => true,
  buildPayload: buildRowsPayload,
} satisfies BlockType
