import rows from '../rows'
import type { BlockType } from '../../model/block-type'
import SummaryEdit from './SummaryEdit.vue'

export default {
  ...rows,
  name: 'summary',
  edit: SummaryEdit,
  isCopied: () => false,
} satisfies BlockType
