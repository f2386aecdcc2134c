import { translateKey } from '@/core/translations'
import { isSameDay, type CalendarFormat } from '@/ui/calendar/calendar-pages'
import { pickDateValue } from '@/ui/dialogs'
import { Page } from '@/ui/page'
import { AgendaEntries } from '../agenda-entries'

const firstDay = new Date(1901, 0, 1)
const lastDay = new Date(2049, 0, 1)

/** The calendar with the user's entries, and those of the chosen day. */
export class AgendaPage extends Page {
  readonly entries = new AgendaEntries()
  readonly firstDay = firstDay
  readonly lastDay = lastDay
  focusedDay = new Date()
  format: CalendarFormat = 'month'

  get title() {
    const { focusedDay } = this
    return `${focusedDay.getFullYear()}/${String(focusedDay.getMonth() + 1).padStart(2, '0')}`
  }

  get weekText() {
    return translateKey('public.weeks', weekNumberOf(this.entries.selectedDay))
  }

  async goToday() {
    await this.goTo(new Date())
  }

  /** Who looked at today still does on the next morning. */
  async followDay(before: Date) {
    if (isSameDay(this.entries.selectedDay, before)) await this.goToday()
  }

  async pickDay() {
    const day = await pickDateValue(this.focusedDay)
    if (!day) return
    this.format = 'month'
    await this.goTo(day < firstDay ? firstDay : day > lastDay ? lastDay : day)
  }

  private async goTo(day: Date) {
    this.focusedDay = day
    this.entries.selectedDay = day
    await this.entries.load({ start: monthsAway(day, -6), end: monthsAway(day, 6) })
  }

  override close() {
    super.close()
    this.entries.close()
  }
}

/** The 31st is the first days of the next month where a month has no such day. */
function monthsAway(day: Date, months: number) {
  return new Date(day.getFullYear(), day.getMonth() + months, day.getDate())
}

/** Weeks begin on Mondays. What lies before the week of the first Thursday belongs to the year's first one, too. */
export function weekNumberOf(day: Date) {
  const [year, month, date] = [day.getFullYear(), day.getMonth(), day.getDate()]
  const days = (Date.UTC(year, month, date) - Date.UTC(year, 0, 1)) / 86_400_000
  return Math.trunc((days - (day.getDay() || 7) + 4) / 7) + 1
}
