import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { BillBlock } from '../model/bill-block'
import type { EditedBill } from './edited-bill'

/** What a component needs to edit a part of a bill. */
export interface BlockEditProps {
  edited: EditedBill
  block: BillBlock
  /** Only what belongs to this row of the part above. */
  parent?: RecordRowModel
}
