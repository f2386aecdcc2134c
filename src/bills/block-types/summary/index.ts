import rows from '../rows'
import type { BlockType } from '../../model/block-type'
import SummaryEdit from './SummaryEdit.vue'

export default {
  ...rows,
  name: 'summary',
  edit: SummaryEdit,
  isMadeAtOnce: true,
  isCopied: () => false,
} satisfies BlockType
