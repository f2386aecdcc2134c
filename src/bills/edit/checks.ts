import { translateKey } from '@/core/translations'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill, BillBlock } from '../model/bill'

/** What keeps a record from being saved, and where the user can mend it. */
export interface Mistake {
  message: string
  field: FormField
  /** The part whose row it is in; missing for the record itself. */
  block?: BillBlock
}

/** The first one, in the order in which the user sees the fields. */
export function findMistake({ head, model, blocks }: Bill): Mistake | undefined {
  if (!head) return undefined
  const number = head.findFormField(model.module.fields.bill_no)
  if (number && editorKindOf(number) && !number.text) {
    return { field: number, message: translateKey('common.bill_no_required') }
  }
  return findRowMistake(head, model.title) ?? findBlockMistake(blocks)
}

/** What isn't saved may lack what it likes. */
function findBlockMistake(blocks: readonly BillBlock[]): Mistake | undefined {
  for (const block of blocks) {
    for (const row of block.table.rows.values()) {
      const mistake = block.isToSave(row) && findRowMistake(row, block.caption_detail)
      if (mistake) return { ...mistake, block }
    }
    const below = findBlockMistake(block.childBlocks)
    if (below) return below
  }
  return undefined
}

export function findRowMistake(row: RecordRowModel, caption: string): Mistake | undefined {
  row.showsMessages ||= row.isNew
  // What a stored record has always lacked keeps nobody from changing the rest of it.
  const isChecked = ({ assigned }: FormField) => row.isNew || assigned
  const isWrong = (one: FormField) => (editorKindOf(one) && one.message) || lacksRecord(one)
  const field = row.fields.find((one) => isChecked(one) && isWrong(one))
  if (!field) return undefined
  const isMissing = field.required && (!field.text || lacksRecord(field))
  const message = isMissing
    ? translateKey('common.table_field_value_required', caption, field.label)
    : `${field.label}: ${field.message}`
  return { field, message }
}

/** 0 is the number of nothing. */
function lacksRecord(field: FormField) {
  return (
    field.required &&
    field.fieldType === 'ftInt' &&
    !field.is_readonly &&
    !!editorKindOf(field) &&
    !Number(field.value)
  )
}
