import type { BlockType } from '../../model/block-type'
import card from '../card'

export default {
  ...card,
  name: 'cost',
  /** What a bill brings in stands in the same record, but has forms of its own: those of a part without records. */
  findOtherForms: ({ bill }) => bill.blocks.find(({ kind }) => kind.type === 'layout')?.forms,
} satisfies BlockType
