/*
 * Keeps the agendas of all users in one list in memory and sends reminders from it. The list is
 * made from the sample plans at the first access; a user reads and changes no more of it than he
 * has made or has to do. The time of a reminder is worked out when an entry is saved, and remind()
 * compares it with the clock and hands the due ones to the message box.
 */
import { Refusal } from '../calls.ts'
import { plannedEntries } from '../data/agenda.ts'
import { customers } from '../data/customers.ts'
import { messageTypes } from '../data/messages.ts'
import { employees, nameOfUser } from '../data/users.ts'
import { formatDateTime } from '../texts.ts'
import type { MessageBox } from './message-box.ts'

/** As the wire has it; times are what the clock shows. */
interface SentEntry {
  [field: string]: unknown
  title: string
  created_by: string
  to_user: string
  start_time: string
  end_time: string
  is_reminder?: boolean | null
  reminder_time?: string | null
  is_assign: boolean
  /** Codes of users, joined by ",". */
  assign_to: string
}

interface AgendaEntry extends SentEntry {
  id: number
}

/** What the users have planned, for themselves and for others. */
export class Agenda {
  private known?: AgendaEntry[]
  /**
   * Holds the objects, not their ids: put() stores a new object, which therefore counts as not yet
   * reminded.
   */
  private readonly reminded = new Set<AgendaEntry>()

  constructor(private readonly messages: MessageBox) {}

  /** Those that a user has made, and those that are delegated to him. */
  entriesOf(code: string, { from, to }: { from: string; to: string }) {
    // Times are strings that sort as they run. "2024-03-05 24" comes after 23:59 of that day, so
    // the last day counts in full, and an entry that merely overlaps the range is found, too.
    return this.entries.filter(
      (entry) =>
        this.isSeenBy(entry, code) && entry.start_time <= `${to} 24` && entry.end_time >= from,
    )
  }

  /** A changed entry may remind once more. */
  put(code: string, sent: SentEntry, id?: number): AgendaEntry {
    // Without an id nothing is found and the entry is added. An id that the user may not see is
    // refused like an unknown one.
    const old = this.entries.findIndex((entry) => entry.id === id && this.isSeenBy(entry, code))
    if (id !== undefined && old < 0) {
      throw new Refusal(404, { zh: '没有这个日程', en: 'There is no such entry' })
    }
    const now = formatDateTime(Date.now())
    // What follows the spread wins over what was sent. A new entry gets the highest id plus one,
    // or 1 in an empty list.
    const entry: AgendaEntry = {
      ...sent,
      id: id ?? Math.max(0, ...this.entries.map((other) => other.id)) + 1,
      reminder_time: reminderTimeOf(sent),
      created_at: sent.created_at ?? now,
      saved_at: now,
    }
    if (old < 0) this.entries.push(entry)
    else this.entries[old] = entry
    return entry
  }

  /** Reminds everybody whose time has come; a real server does so by itself. */
  remind() {
    const now = formatDateTime(Date.now())
    const yesterday = formatDateTime(Date.now() - 86_400_000)
    for (const entry of this.entries) {
      const { reminder_time, title, start_time, content, customer, customer_id } = entry
      // A reminder may come up to a day late; one that was due three days ago is passed over.
      if (!reminder_time || reminder_time > now || reminder_time < yesterday) continue
      if (this.reminded.has(entry)) continue
      this.reminded.add(entry)
      const link = customer_id ? ` [link]t=${customer}|m=100|i=${customer_id}[/link]` : ''
      for (const to of peopleOf(entry)) {
        this.messages.send({
          to,
          type: messageTypes.reminder,
          moduleId: 0,
          from: nameOfUser(entry.created_by),
          title: `${start_time.slice(5, 16)} ${title}`,
          content: `${content}${link}`,
          time: Date.parse(reminder_time),
        })
      }
    }
  }

  private isSeenBy(entry: AgendaEntry, code: string) {
    return entry.created_by === code || peopleOf(entry).includes(code)
  }

  private get entries() {
    // Ids run on from user to user: with 10 plans, the second user has 11 to 20.
    this.known ??= employees.flatMap(({ code }, person) =>
      plannedEntries.map((plan, index) =>
        planFor(code, person * plannedEntries.length + index + 1, plan),
      ),
    )
    return this.known
  }
}

/** Who has to do it. */
const peopleOf = ({ is_assign, assign_to, to_user }: AgendaEntry) =>
  is_assign ? assign_to.split(',') : [to_user]

/** A day earlier is the same time on the day before, whatever the clocks do in between. */
function reminderTimeOf(entry: SentEntry) {
  if (!entry.is_reminder) return null
  // Unit 2 counts days, 1 hours and anything else minutes: a count of 2 before 10:00 gives 08:00
  // with unit 1 and 09:58 with unit 0.
  const count = Number(entry.reminder_count ?? 0)
  const time = new Date(entry.start_time)
  if (entry.reminder_unit === 2) time.setDate(time.getDate() - count)
  else time.setMinutes(time.getMinutes() - count * (entry.reminder_unit === 1 ? 60 : 1))
  return formatDateTime(time)
}

function planFor(code: string, id: number, plan: (typeof plannedEntries)[number]): AgendaEntry {
  // Plans give days as distances from today; setDate carries them over the end of a month.
  const dayAt = (distance: number) => {
    const date = new Date()
    date.setDate(date.getDate() + distance)
    return formatDateTime(date).slice(0, 10)
  }
  const { day, from, to, lastDay = day, title, content, customerId, reminder, level = '' } = plan
  const entry = {
    message_id: null,
    customer_id: customerId ?? null,
    customer: customers().find((customer) => customer.id === customerId)?.name ?? '',
    title,
    content,
    created_by: code,
    created_at: formatDateTime(Date.now() - 40 * 86_400_000),
    to_user: code,
    start_time: `${dayAt(day)} ${from}`,
    end_time: `${dayAt(lastDay)} ${to}`,
    finish_time: null,
    is_read: false,
    read_at: null,
    is_reminder: reminder !== undefined,
    reminder_unit: 0,
    reminder_count: reminder ?? 0,
    repeat_reminder: false,
    repeat_interval: 0,
    exec_status: '0',
    is_assign: false,
    guid: '',
    exec_type: '',
    level,
    schedule_type: '',
    annotation: '',
    annotation_by: '',
    saved_at: null,
    assign_to: '',
    daily_reminder: 0,
  }
  return { ...entry, id, reminder_time: reminderTimeOf(entry) }
}
