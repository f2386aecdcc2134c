import { markRaw } from 'vue'
import { formatDateText, formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { onAppEvent } from '@/core/events'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import { pages } from '@/ui/page-stack/pages'
import {
  isOnDay,
  newAgendaRecord,
  parseAgendaRecord,
  toDateRange,
  type AgendaRecord,
  type DayRange,
} from './agenda-record'

/** The user's entries around the days that he looks at, and the day that he has chosen among them. */
export class AgendaEntries extends Model {
  /** Why the last answer didn't come. */
  error = ''
  /** A text: its midnight would be another day as soon as the user is in another time zone. */
  private day = formatDateText(new Date())
  private entries: readonly AgendaRecord[] = []
  private range: DayRange | undefined
  private readonly answered: ReturnType<typeof toDateRange>[] = []
  private loading = new AbortController()
  private readonly session = currentSession()
  private readonly stopFollowing = onAppEvent('agendaChanged', () => void this.followChange())

  get selectedDay() {
    return parseDateTimeValue(this.day) ?? new Date()
  }

  set selectedDay(date) {
    this.day = formatDateText(date)
  }

  /** The server has told what the chosen day brings: without entries it is a free one. */
  get isFilled() {
    const { day } = this
    return this.answered.some(({ begin_date, end_date }) => begin_date <= day && day < end_date)
  }

  get ofSelectedDay() {
    const { day } = this
    return this.entries
      .filter((entry) => isOnDay(entry, day))
      .toSorted((a, b) => (a.start_time ?? '').localeCompare(b.start_time ?? ''))
  }

  /** One mark for each day on which something begins or ends. */
  countMarks(date: Date) {
    const day = formatDateText(date)
    return this.entries.some((entry) => isOnDay(entry, day)) ? 1 : 0
  }

  async load(range: DayRange) {
    this.range = range
    this.loading.abort()
    this.loading = new AbortController()
    const { signal } = this.loading
    await this.renew(range, signal)
    // Whoever chooses a day and turns the page at once has left before its entries came.
    if (!signal.aborted && !this.error && !this.isFilled) await this.renewSelectedDay(signal)
  }

  private renewSelectedDay(signal: AbortSignal) {
    return this.renew({ start: this.selectedDay, end: this.selectedDay }, signal)
  }

  /** What lies outside of the range stays, so that the chosen day keeps its entries while the user looks elsewhere. */
  private async renew(range: DayRange, signal: AbortSignal) {
    const data = toDateRange(range)
    try {
      const answer = await this.session.loadDataList('agenda/get', { data, signal })
      if (signal.aborted) return
      const found = answer.map(parseAgendaRecord)
      const ids = new Set(found.map(({ id }) => id))
      const others = this.entries.filter(
        ({ id, start_time, end_time }) =>
          !ids.has(id) &&
          ((start_time ?? '') >= data.end_date || (end_time ?? start_time ?? '') < data.begin_date),
      )
      this.entries = markRaw([...others, ...found])
      this.answered.push(data)
      this.error = ''
    } catch (error) {
      if (!signal.aborted) this.error = reasonOf(error)
    }
  }

  async reload() {
    if (this.range) await this.load(this.range)
  }

  close() {
    this.loading.abort()
    this.stopFollowing()
  }

  add() {
    return this.open(newAgendaRecord())
  }

  open(entry: AgendaRecord) {
    return pages.push('/agenda/edit', entry)
  }

  /** Entries are also made elsewhere, such as on a calendar above this one. */
  async followChange() {
    // The chosen day may lie outside of what the calendar shows.
    await this.renewSelectedDay(this.session.signal)
    await this.reload()
  }
}

/** How far an entry is. */
export function stateOf({ start_time, end_time }: AgendaRecord) {
  const now = formatDateTimeText(new Date())
  if (now >= (end_time ?? start_time ?? '')) return 'past'
  return now > (start_time ?? '') ? 'running' : 'coming'
}
