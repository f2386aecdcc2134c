import { addDays, formatDateText, formatDateTimeText } from '@/core/dates'
import type { JsonMap } from '@/core/json'
import { readFields, writeFields, type FieldValues } from '@/core/record-fields'
import { currentSession } from '@/core/session'
import { formatFieldDateValue } from '@/forms/fields/convert'

const fields = {
  /** Missing as long as the server does not have the entry. */
  id: 'integer',
  message_id: 'integer',
  customer_id: 'integer',
  customer: 'text',
  title: 'text',
  content: 'text',
  created_by: 'text',
  created_at: 'text',
  to_user: 'text',
  start_time: 'text',
  end_time: 'text',
  finish_time: 'text',
  is_read: 'flag',
  read_at: 'text',
  is_reminder: 'flag',
  reminder_time: 'text',
  /** 0: minutes; 1: hours; 2: days. */
  reminder_unit: 'integer',
  reminder_count: 'integer',
  repeat_reminder: 'flag',
  repeat_interval: 'integer',
  exec_status: 'text',
  /** It is delegated to others. */
  is_assign: 'flag',
  guid: 'text',
  exec_type: 'text',
  level: 'text',
  schedule_type: 'text',
  annotation: 'text',
  annotation_by: 'text',
  saved_at: 'text',
  /** To whom: the users' codes, joined by ",". */
  assign_to: 'text',
  daily_reminder: 'integer',
} as const

const moments = [
  'created_at',
  'start_time',
  'end_time',
  'finish_time',
  'read_at',
  'reminder_time',
  'saved_at',
] as const

/**
 * An entry of the agenda. Its times are what the clock on the wall shows, "yyyy-MM-dd HH:mm:ss", and stay texts: nine
 * o'clock is nine o'clock wherever the user travels, also on a day on which the clocks change.
 */
export type AgendaRecord = FieldValues<typeof fields>

export function parseAgendaRecord(map: JsonMap): AgendaRecord {
  const times = moments.map((name) => [name, readMoment(map[name])])
  const is_assign = map.is_assign ?? false
  const assign_to = is_assign === true ? map.assign_to : ''
  return readFields({ ...map, ...Object.fromEntries(times), is_assign, assign_to }, fields)
}

/** An entry that is delegated to nobody goes to its owner. */
export function agendaRecordToMap(record: AgendaRecord): JsonMap {
  const { is_assign, assign_to, to_user } = record
  return writeFields({ ...record, assign_to: is_assign ? assign_to : to_user }, fields)
}

/** One hour from now on, for the user himself. */
export function newAgendaRecord(): AgendaRecord {
  const { userName } = currentSession()
  const start = new Date()
  const end = new Date(start)
  end.setHours(start.getHours() + 1)
  return readFields(
    {
      created_by: userName,
      to_user: userName,
      start_time: formatDateTimeText(start),
      end_time: formatDateTimeText(end),
      is_read: false,
      is_reminder: false,
      reminder_unit: 0,
      reminder_count: 0,
      repeat_reminder: false,
      repeat_interval: 0,
      exec_status: '0',
      is_assign: false,
      guid: '',
      exec_type: '',
      level: '',
      schedule_type: '',
      annotation: '',
      annotation_by: '',
      assign_to: '',
      daily_reminder: 0,
    },
    fields,
  )
}

type Times = Pick<AgendaRecord, 'start_time' | 'end_time'>

/** The times of an entry that takes the whole day of a moment. */
export function wholeDayOf(moment: string) {
  const day = dayOf(moment)
  return { start_time: `${day} 00:00:01`, end_time: `${day} 23:59:59` }
}

export function isAllDayAgenda({ start_time, end_time }: Times) {
  if (!start_time || !end_time || dayOf(start_time) !== dayOf(end_time)) return false
  return timeOf(start_time) <= '00:00:01' && timeOf(end_time) >= '23:59'
}

/** Entries stand on the days on which they begin and end, not on those between. */
export function isOnDay({ start_time, end_time }: Times, day: string) {
  return [start_time, end_time].some((time) => time?.startsWith(day))
}

export interface DayRange {
  start: Date
  end: Date
}

/** What the server is asked for, with the day after the last one. */
export function toDateRange({ start, end }: DayRange) {
  return { begin_date: formatDateText(start), end_date: formatDateText(addDays(end, 1)) }
}

const dayOf = (moment: string) => moment.slice(0, 10)
const timeOf = (moment: string) => moment.slice(11)
const readMoment = (value: unknown) =>
  formatFieldDateValue({ editorType: 'etDateTime' }, value) || null
