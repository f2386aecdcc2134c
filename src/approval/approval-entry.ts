import { formatDateText, parseDateTimeValue } from '@/core/dates'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'

/** A bill of an approval list: what its module's own lists show of it, and beside that what all bills have in common. */
export type ApprovalEntry = JsonMap & {
  flag_id: number
  /** Its number, by which people know it. */
  flag_title: string
}

export function parseApprovalEntry(row: JsonMap): ApprovalEntry {
  const { id, title, created_at, op_name, cust_op_name, data } = row
  return {
    ...(isJsonMap(data) && data),
    flag_id: Number(id ?? 0),
    flag_title: textOf(title),
    flag_created_at: formatDateText(parseDateTimeValue(created_at)),
    flag_op_name: textOf(op_name),
    flag_cust_op_name: textOf(cust_op_name),
  }
}

/** Whether it says more than what all bills have in common: servers need not tell that of every module. */
export const tellsOfModule = (entry: ApprovalEntry) =>
  Object.keys(entry).some((name) => !name.startsWith('flag_'))

const approvalGridColumns = [
  ['flag_title', 'approval.single_number'],
  ['flag_created_at', 'approval.creation_time'],
  ['flag_op_name', 'approval.prepared_by'],
  ['flag_cust_op_name', 'approval.salesman'],
] as const

/** For bills whose module tells nothing better. */
export function buildCommonLayout() {
  const fields = parseFormSetFields(
    approvalGridColumns.map(([field_name, caption], index) => ({
      field_name,
      field_caption: translateKey(caption),
      // Two beside each other on a card.
      row_id: Math.floor(index / 2),
      col_id: index % 2,
    })),
  )
  return Object.assign(new FormLayout(0, 0), { phone: fields, tablet: fields })
}
