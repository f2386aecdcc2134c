/*
 * Turns rows of the server's logs into entries of one shape, so that operations, approval steps
 * and changes can be shown alike. Each parser reads its fields as text and looks up a number in a
 * table for the colour, and two of them for a caption as well. A number that the table lacks gives
 * a plain colour instead of an error.
 */
import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'

/** One of the steps that a record has gone through, or has before it. */
export interface LogEntry {
  /**
   * Undefined for steps of the approval flow, which are parsed without a time.
   */
  time: Date | undefined
  title: string
  /**
   * A line may be an empty string, for example when a step has no known result.
   */
  lines: readonly string[]
  /** A colour of the palette. */
  colour: string
  /** All there is to know of it; without any a tap does nothing. */
  details: readonly (readonly [caption: string, text: string])[]
}

/** The colours of the approval's operations, by their numbers. */
const operationColours: Record<string, string> = {
  1: 'tag-orange',
  4: 'tag-blue',
  5: 'danger',
  6: 'danger',
  14: 'success',
  15: 'danger',
}

/**
 * The operation's name comes from the row; only the colour depends on its number. So 14 gives
 * 'success', and an unknown number 'secondary-text'.
 */
export function parseApprovalOperation(row: JsonMap): LogEntry {
  const time = parseDateTimeValue(row.operation_time)
  const [operator, operation, note] = [row.op_name, row.operation_name, row.note].map(textOf)
  return {
    time,
    title: `${operator} -- ${operation}`,
    lines: [`${translateKey('common.approval_comment')}: ${note}`],
    colour: operationColours[textOf(row.operation_type)] ?? 'secondary-text',
    details: [
      [translateKey('common.approval_operator'), operator ?? ''],
      [translateKey('common.approval_operation'), operation ?? ''],
      [translateKey('common.approval_time'), formatDateTimeText(time)],
      [translateKey('common.approval_comment'), note ?? ''],
    ],
  }
}

/** What became of a step of the approval, by its number. */
const approvalResults = [
  { caption: 'common.approved', colour: 'tag-blue' },
  { caption: 'common.approval_pending', colour: 'tag-orange' },
  { caption: 'common.not_approved', colour: 'danger' },
]

export function parseApprovalNode(row: JsonMap): LogEntry {
  const text = (key: string) => textOf(row[key])
  // Number('') is 0, which would show a step without a result as approved. The -1 prevents that:
  // it finds no entry, so the caption stays empty. The text '0' is not empty and still gives
  // approved, '1' gives pending.
  const result = approvalResults[Number(text('approve_result') || -1)]
  const resultCaption = result ? translateKey(result.caption) : ''
  return {
    time: undefined,
    title: `${text('op_name')}(${text('organize_name')}/${text('position_name')})`,
    lines: [`${translateKey('common.approval_level')}: ${text('node_name')}`, resultCaption],
    colour: result?.colour ?? 'secondary-text',
    details: [
      [translateKey('common.approval_user'), text('op_name')],
      [translateKey('common.approval_result_status'), resultCaption],
      [translateKey('common.approval_node'), text('node_name')],
      [translateKey('common.approval_level'), text('level_no')],
      [translateKey('common.approval_user_type'), text('user_type_name')],
      [translateKey('common.approval_user_department'), text('organize_name')],
      [translateKey('common.approval_user_position'), text('position_name')],
    ],
  }
}

/** What somebody did with a record, by the numbers of the log. */
const changeKinds: Record<string, { caption: string; colour: string }> = {
  2: { caption: 'common.add', colour: 'success' },
  4: { caption: 'common.edit', colour: 'primary' },
  6: { caption: 'common.delete', colour: 'danger' },
}

/**
 * With withoutValues the entry still says who did what and when, but the log text is dropped. That
 * empties the details too, so a tap does nothing.
 */
export function parseChange(row: JsonMap, { withoutValues = false } = {}): LogEntry {
  const time = parseDateTimeValue(row.update_time)
  // Type 4 gives the edit caption in 'primary'. An unknown type gets the same colour with an empty
  // caption.
  const kind = changeKinds[textOf(row.type)]
  const caption = kind ? translateKey(kind.caption) : ''
  const operator = textOf(row.op_name)
  const log = withoutValues ? '' : textOf(row.log)
  return {
    time,
    title: `${operator} -- ${caption}`,
    lines: [log],
    colour: kind?.colour ?? 'primary',
    details: log
      ? [
          [translateKey('common.operation_user'), operator],
          [translateKey('common.operation_type'), caption],
          [translateKey('common.operation_time'), formatDateTimeText(time)],
          [translateKey('common.log'), log],
        ]
      : [],
  }
}
