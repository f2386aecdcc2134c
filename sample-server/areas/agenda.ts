/*
 * Lists, adds and changes the agenda entries of the calling user. Adding and editing share one
 * table of fields and go through `save`, which checks the two times before it stores anything;
 * they differ in that editing requires an id and passes it on.
 */
import { call, malformedField, type Area } from '../calls.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'

/**
 * Without `as const` the kinds would widen to plain strings, and the type of the body could not be
 * derived from them.
 */
const entryFields = {
  message_id: 'integer?',
  customer_id: 'integer?',
  customer: 'text?',
  title: 'text',
  content: 'text',
  created_by: 'text',
  created_at: 'text?',
  to_user: 'text',
  start_time: 'text',
  end_time: 'text',
  finish_time: 'text?',
  is_read: 'flag?',
  read_at: 'text?',
  is_reminder: 'flag?',
  reminder_time: 'text?',
  reminder_unit: 'integer?',
  reminder_count: 'integer?',
  repeat_reminder: 'flag?',
  repeat_interval: 'integer?',
  exec_status: 'text?',
  is_assign: 'flag',
  guid: 'text?',
  exec_type: 'text?',
  level: 'text?',
  schedule_type: 'text?',
  annotation: 'text?',
  annotation_by: 'text?',
  saved_at: 'text?',
  assign_to: 'text',
  daily_reminder: 'integer?',
} as const

export default ({ agenda }: Store): Area => {
  // `id` is set by the edit call alone; adding leaves it out, even when the body carries one.
  const save = ({ user }: Account, entry: Parameters<typeof agenda.put>[1], id?: number) => {
    for (const name of ['start_time', 'end_time'] as const) {
      // "2024-05-01 09:30:00" passes, while "2024-05-01T09:30:00" and "2024-5-1 9:30" don't. The
      // first field that fails ends the call, the start before the end.
      if (/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(entry[name])) continue
      throw malformedField(name, { zh: '日期时间', en: 'a date with its time' })
    }
    // Stored under the caller's code, the same one that 'agenda/get' reads by, whatever
    // `created_by` and `to_user` say.
    return agenda.put(user.code, entry, id)
  }

  return {
    'agenda/get': call({ begin_date: 'text', end_date: 'text' }, ({ body, account }) => ({
      data: agenda.entriesOf(account.user.code, { from: body.begin_date, to: body.end_date }),
    })),

    'agenda/add': call({ ...entryFields, id: 'integer?' }, ({ body, account }) =>
      save(account, body),
    ),

    'agenda/edit': call({ ...entryFields, id: 'integer' }, ({ body, account }) =>
      save(account, body, body.id),
    ),
  }
}
