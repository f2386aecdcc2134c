import { nextTick } from 'vue'
import { textOf } from '@/core/json'
import { translateKey } from '@/core/translations'
import { editorKindOf } from '@/forms/fields/editor-kind'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import type { Bill } from '../model/bill'
import type { BillBlock } from '../model/bill-block'
import type { CheckResult, Mistake } from '../model/module'
import type { EditedBill } from './edited-bill'

/** The first one, in the order in which the user sees the fields. */
export function findMistake({ head, model, blocks }: Bill): Mistake | undefined {
  if (!head) return undefined
  const number = head.findFormField(model.module.fields.bill_no)
  if (number && editorKindOf(number) && !number.text) {
    return { field: number, message: translateKey('common.bill_no_required', number.label) }
  }
  return findRowMistake(head, model.title) ?? findBlockMistake(blocks)
}

/** Answers whether the record may be saved, or what the user has to mend first; false: he has been told why not. */
export async function checkBeforeSave(
  { bill, engine, imports }: EditedBill,
  signal?: AbortSignal,
): Promise<CheckResult> {
  if (!engine) return true
  // What follows from other records does so a moment later.
  await nextTick()
  await engine.finishCalculation()
  for (const row of bill.recordsToSave) if (!(await row.runBeforeSaveHooks())) return false
  // They have waited for what follows from the last choices.
  await engine.finishCalculation()
  // What follows may ask the user, who may have given up the save by now.
  if (signal?.aborted) return false
  const result = findMistake(bill) ?? (await bill.model.module.checkBeforeSave?.(bill)) ?? true
  if (result !== true) return result
  for (const block of bill.blocks) {
    if ((await block.type.confirmSave?.(block, signal)) === false) return false
  }
  return imports.left.confirm(bill, signal)
}

/** What isn't saved may lack what it likes. */
function findBlockMistake(blocks: readonly BillBlock[]): Mistake | undefined {
  for (const block of blocks) {
    for (const row of block.table.rows.values()) {
      const mistake = block.isToSave(row) && findRowMistake(row, block.caption_detail)
      if (!mistake) continue
      return { ...mistake, message: nameGoods(block.ownerOf(row), mistake.message), block }
    }
    const below = findBlockMistake(block.childBlocks)
    if (below) return below
  }
  return undefined
}

/** The page of a row below goods doesn't say which ones these are. */
function nameGoods(goods: RecordRowModel | undefined, message: string) {
  const { goodscode, specno } = goods?.data ?? {}
  return [goodscode, specno, message].map(textOf).filter(Boolean).join(' ')
}

/** `mayLack`: what is still to come is not missed yet. */
export function findRowMistake(
  row: RecordRowModel,
  caption: string,
  mayLack = (_field: FormField) => false,
): Mistake | undefined {
  row.showsMessages ||= row.isNew
  // What a stored record has always lacked keeps nobody from changing the rest of it.
  const isChecked = ({ assigned }: FormField) => row.isNew || assigned
  const isWrong = (one: FormField) => editorKindOf(one) && (one.message || lacksAnswer(one))
  const field = row.fields.find((one) => isChecked(one) && isWrong(one) && !mayLack(one))
  if (!field) return undefined
  const message = lacksAnswer(field)
    ? translateKey('common.table_field_value_required', caption, field.label)
    : `${field.label}: ${field.message}`
  return { field, message }
}

/** Whole numbers are 0 from the start. What somebody has written or chosen is an answer, though, and a switch always is. */
function lacksAnswer(field: FormField) {
  const { required, is_readonly, fieldType, assigned, text, value } = field
  if (!required || is_readonly || editorKindOf(field) === 'switch') return false
  // A picture has no text.
  if (value instanceof Uint8Array) return false
  return !text || (fieldType === 'ftInt' && text === '0' && !assigned)
}
