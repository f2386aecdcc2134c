/*
 * Makes a block type out of that of rows, whose properties the later ones override.
 */
import rows from '../rows'
import type { BlockType } from '../../model/block-type'
import { confirmSums } from './confirm-sums'
import SummaryEdit from './SummaryEdit.vue'

export default {
  ...rows,
  name: 'summary',
  edit: SummaryEdit,
  isMadeAtOnce: true,
  isCopied: () => false,
  confirmSave: confirmSums,
} satisfies BlockType
