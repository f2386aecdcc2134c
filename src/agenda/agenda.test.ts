/*
 * Checks the agenda from its records up to the calendar and the edit form, against a sample server
 * whose store and received requests the tests can read. `edit` opens a form on a record and hands
 * back a way to enter values; `lastBody` tells what was last sent to a path. The store outlives a
 * single test, so entries that are looked up again lie on days that no other test saves to.
 * `server.disturb` with a second argument makes a path fail or lose its answer, and without one
 * puts it right again. Expected messages are bare translation keys.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { formatDateText } from '@/core/dates'
import { login, startSignedInSession } from '@/core/session'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { AgendaEntries } from './agenda-entries'
import {
  agendaRecordToMap,
  isAllDayAgenda,
  newAgendaRecord,
  parseAgendaRecord,
  type AgendaRecord,
} from './agenda-record'
import { AgendaPage, weekNumberOf } from './calendar/agenda-page'
import { AgendaEditPage } from './edit/agenda-edit-page'

const server = await connectSampleServer()

// Two dictionaries are told before the sign-in that records don't save their keys. The form must
// send keys for level and assignees all the same, which a later test checks.
beforeAll(async () => {
  for (const dictionary of server.store.dictionaries) {
    if (['DictMessExecLvl', 'DictUser'].includes(dictionary.name)) dictionary.savesKeys = false
  }
  await startSignedInSession(await login('demo123', 'demo'))
})
// Time zone, clock, disturbances and overlay are shared by the whole file. One left behind would
// change the dates, answers or messages that the next test sees.
afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
  for (const path of ['agenda/add', 'agenda/edit']) server.disturb(path)
  overlay.hide()
})

/**
 * Undefined when nothing was sent to the path. Bodies of earlier tests count too, so a test has to
 * send its own request before it asks.
 */
const lastBody = (path: string) => server.requests.findLast((sent) => sent.path === path)?.body

/**
 * Opens the form as the app would and insists that it has loaded. `data` is the row's own object,
 * so it shows later changes without being fetched again.
 */
async function edit(record: AgendaRecord) {
  const finish = vi.fn()
  const page = new AgendaEditPage(record, finish)
  await page.start()
  expect(page.loadError).toBe('')
  // Values are entered in the order in which they are written, and each may change other fields: a
  // start time must come before `all_day`, which takes its day from it. A name without a field is
  // passed over silently.
  const enter = (values: Record<string, string | number | boolean>) => {
    for (const [name, value] of Object.entries(values))
      page.row.findFormField(name)?.enterValue(value)
  }
  return { page, finish, enter, data: page.row.data }
}

describe('an entry', () => {
  it.each(['Asia/Shanghai', 'Europe/Berlin', 'America/Santiago'])(
    'goes back to the server with the times that it came with: %s',
    (zone) => {
      vi.stubEnv('TZ', zone)
      // In Berlin and in Santiago the clocks skip one of these hours.
      const times = { start_time: '2024-03-31 02:30:00', end_time: '2024-09-08 00:30:00' }
      // 'x' is no moment, so it is read as null and goes back as null instead of as the text.
      const record = parseAgendaRecord({ ...times, finish_time: 'x', to_user: 'demo' })
      expect(agendaRecordToMap(record)).toMatchObject({ ...times, finish_time: null })
    },
  )

  it('belongs to its owner as long as it is not delegated', () => {
    const map = { to_user: 'demo', assign_to: 'buyer,boss' }
    // Without `is_assign` the record drops the assignees that came with it, and on the way back
    // the owner 'demo' takes their place.
    const own = parseAgendaRecord(map)
    expect([own.is_assign, own.assign_to, agendaRecordToMap(own).assign_to]).toEqual([
      false,
      '',
      'demo',
    ])
    const delegated = parseAgendaRecord({ ...map, is_assign: true })
    expect(agendaRecordToMap(delegated).assign_to).toBe('buyer,boss')
    // An id that is a text is refused with an error that names the field, not turned into a
    // number.
    expect(() => parseAgendaRecord({ id: '5' })).toThrow('id')
  })

  // The limits are compared as texts: '23:59:00' passes '23:59' because a longer text sorts after
  // its own beginning, while '00:00:02' is already past '00:00:01'. Start and end must also share
  // their day.
  it.each([
    ['05-10 00:00:01', '05-10 23:59:59', true],
    ['05-10 00:00:00', '05-10 23:59:00', true],
    ['05-10 00:00:02', '05-10 23:59:59', false],
    ['05-10 00:00:01', '05-11 23:59:59', false],
    ['05-10 09:00:00', '05-10 10:00:00', false],
  ])('from %s to %s takes all day: %s', (start, end, isAllDay) => {
    const times = { start_time: `2024-${start}`, end_time: `2024-${end}` }
    expect(isAllDayAgenda(times)).toBe(isAllDay)
  })

  it('begins now and ends an hour later, also in the hour that comes twice', () => {
    vi.stubEnv('TZ', 'Europe/Berlin')
    // Faking the date alone leaves real timers running, so that awaited work still goes on.
    vi.useFakeTimers({ toFake: ['Date'] })
    // This is 02:30 in Berlin in summer time, half an hour before the clocks go back from 03:00 to
    // 02:00. Adding 60 minutes of elapsed time would give 02:30 again; raising the hour on the
    // clock gives 03:30.
    vi.setSystemTime('2026-10-25T00:30:00Z')
    expect(newAgendaRecord()).toMatchObject({
      start_time: '2026-10-25 02:30:00',
      end_time: '2026-10-25 03:30:00',
    })
  })
})

describe('the form', () => {
  it('takes the whole day, reminds the day before and delegates', async () => {
    vi.stubEnv('TZ', 'Europe/Berlin')
    const { page, finish, enter, data } = await edit(newAgendaRecord())
    enter({ start_time: '2027-03-28 14:35:20', all_day: true })
    expect(data).toMatchObject({
      start_time: '2027-03-28 00:00:01',
      end_time: '2027-03-28 23:59:59',
    })
    // An end on the day before is no whole day any more, so the switch goes off by itself, and the
    // end's validator then stops the save.
    enter({ end_time: '2027-03-27 10:00:00' })
    expect(data.all_day).toBe('0')
    enter({ title: 'Fair', content: 'Booth 12', is_reminder: true, reminder_count: 1 })
    await page.saveAgendaRecord()
    expect(page.row.findInvalidField()?.field_name).toBe('end_time')

    // Clearing the unit makes it 0, minutes, rather than empty, and counts as a change by the
    // user.
    const unit = page.row.findFormField('reminder_unit')
    unit?.clearInput()
    expect([unit?.value, unit?.assigned]).toEqual([0, true])
    // Switching the whole day on again also repairs the end. What still stops the save is a
    // delegation to nobody, which is checked apart from the fields.
    enter({ all_day: true, reminder_unit: 2, is_assign: true })
    await page.saveAgendaRecord()
    expect(overlay.content?.text).toBe('agenda.delegator_cannot_be_empty')
    expect(finish).not.toHaveBeenCalled()

    enter({ assign_to: 'buyer;boss' })
    // After the status 500 the entry isn't found on the server, so the second try adds it again.
    // That one arrives but its answer is lost, which leaves the page to find out by itself.
    for (const disturbance of [{ status: 500 }, { loseAnswer: true }]) {
      server.disturb('agenda/add', disturbance)
      await page.saveAgendaRecord()
      expect(finish).not.toHaveBeenCalled()
    }
    expect(lastBody('agenda/add')).toMatchObject({ id: null, assign_to: 'buyer,boss', level: '' })
    // The title differs from what was sent, so the entry has to be found by the values of the last
    // try. The save then goes to 'agenda/edit', although 'agenda/add' is still disturbed.
    enter({ title: 'Spring fair' })
    await page.saveAgendaRecord()
    expect(finish).toHaveBeenCalledOnce()
    // The server had it by then, with what only it knows.
    expect(lastBody('agenda/edit')).toMatchObject({ created_at: expect.any(String) })

    const days = { from: '2027-03-28', to: '2027-03-28' }
    // That night is an hour shorter.
    expect(server.store.agenda.entriesOf('buyer', days)).toMatchObject([
      { title: 'Spring fair', reminder_time: '2027-03-27 00:00:01' },
    ])
    // Being neither owner nor assignee, this user gets nothing.
    expect(server.store.agenda.entriesOf('linyue', days)).toEqual([])
  })

  it('moves the end of an entry that begins on another day', async () => {
    // The entry lasts two and a half hours. Each step below depends on the length that the step
    // before has left.
    const times = { start_time: '2031-05-11 09:00:00', end_time: '2031-05-11 11:30:00' }
    const { enter, data } = await edit({ ...newAgendaRecord(), ...times })
    // The new start lies after the old end, so the end follows: 14:00 plus 2:30 is 16:30.
    enter({ start_time: '2031-05-14 14:00:00' })
    expect(data.end_time).toBe('2031-05-14 16:30:00')
    // Within the day the start moves alone, and the length shrinks to an hour and a half.
    enter({ start_time: '2031-05-14 15:00:00' })
    expect(data.end_time).toBe('2031-05-14 16:30:00')
    // Going back to another day takes the short entry along, now with its hour and a half.
    enter({ start_time: '2031-05-12 15:00:00' })
    expect(data.end_time).toBe('2031-05-12 16:30:00')
    // From 05-12 15:00 to 05-15 12:00 is 69 hours. An entry of a day or more keeps its end when
    // the start moves to an earlier day.
    enter({ end_time: '2031-05-15 12:00:00' })
    enter({ start_time: '2031-05-11 15:00:00' })
    expect(data.end_time).toBe('2031-05-15 12:00:00')
    // The end now comes before the start, so there is no length to keep. The next start, 05-07
    // 22:00, leaves the end alone and makes the length 14 hours.
    enter({ end_time: '2031-05-08 12:00:00' })
    enter({ start_time: '2031-05-07 22:00:00' })
    expect(data.end_time).toBe('2031-05-08 12:00:00')
    // Both 05-07 and 05-08 belong to the entry by now. 05-06 is neither, so the end moves to 22:00
    // plus 14 hours.
    enter({ start_time: '2031-05-06 22:00:00' })
    expect(data.end_time).toBe('2031-05-07 12:00:00')
    enter({ all_day: true })
    // A whole day lasts 23:59:58, from 00:00:01 to 23:59:59. Counted from midnight it ends a
    // second earlier, which still passes as a whole day.
    enter({ start_time: '2031-05-16 00:00:00' })
    expect(data).toMatchObject({ end_time: '2031-05-16 23:59:58', all_day: '1' })
  })

  it('saves an entry once though the answers to the first two tries got lost', async () => {
    const { page, finish, enter } = await edit(newAgendaRecord())
    enter({ start_time: '2031-05-11 09:00:00', end_time: '2031-05-11 10:00:00' })
    enter({ title: 'Fair', content: 'Booth 12' })
    // The server stores 'Fair', but the page doesn't learn the id.
    server.disturb('agenda/add', { loseAnswer: true })
    await page.saveAgendaRecord()
    enter({ title: 'Spring fair' })
    // The second try finds 'Fair' and renames it, again without an answer. The third can't look
    // for 'Fair' any more and relies on the id that the second has found.
    server.disturb('agenda/edit', { loseAnswer: true })
    await page.saveAgendaRecord()
    for (const path of ['agenda/add', 'agenda/edit']) server.disturb(path)
    await page.saveAgendaRecord()
    expect(finish).toHaveBeenCalledOnce()
    const days = { from: '2031-05-11', to: '2031-05-11' }
    expect(server.store.agenda.entriesOf('demo', days)).toMatchObject([{ title: 'Spring fair' }])
  })

  it('sends keys, also of a dictionary whose captions records keep elsewhere', async () => {
    // The record holds keys, while the form has to show the captions that belong to them.
    const choices = { level: '3', exec_type: '2', is_assign: true, assign_to: 'buyer,boss' }
    const { page, enter } = await edit({ ...newAgendaRecord(), ...choices })
    const [level, kind] = ['level', 'exec_type'].map((name) => page.row.findFormField(name))
    expect([level?.text, kind?.text]).toEqual(['紧急', '会议'])
    for (const field of [level, kind]) {
      const [first] = field?.options ?? []
      if (first) field?.chooseOption(first)
    }
    const assignees = page.row.fields.find(({ dict_name }) => dict_name === 'DictUser')
    const [buyer, boss] = assignees?.selectedItems ?? []
    expect([buyer?.key, boss?.key]).toEqual(['buyer', 'boss'])
    expect(assignees?.text).toBe(`${buyer?.value};${boss?.value}`)
    // Choosing through the visible field must also change the hidden `assign_to`, since that is
    // the one that is sent.
    assignees?.applyDictionarySelection(buyer ? [buyer] : [])
    enter({ title: 'Fair', content: 'Booth 12' })
    await page.saveAgendaRecord()
    expect(lastBody('agenda/add')).toMatchObject({ level: '1', exec_type: '1', assign_to: 'buyer' })
  })

  it.each([
    { savesKeys: false, searched: ['name'] },
    { savesKeys: true, searched: [] },
  ])('keeps a customer as his dictionary wants it: %j', async (kind) => {
    const dictionary = server.store.dictionaries.find(({ name }) => name === 'DictCustFast')
    const [{ id = 0, name = '' } = {}] = dictionary?.rows() ?? []
    Object.assign(dictionary ?? {}, kind)
    // A page takes the session that is current when it is made, so the sign-in comes after the
    // change to the dictionary and before `edit`.
    await startSignedInSession(await login('demo123', 'demo'))
    const { page, enter } = await edit(newAgendaRecord())
    enter({ title: 'Fair', content: 'Booth 12' })
    const chosen = { key: `${id}`, value: `${name}`, filter: '' }
    page.row.findFormField('customer')?.applyDictionarySelection([chosen])
    await page.saveAgendaRecord()
    const sent = lastBody('agenda/add')
    // The key arrives as `customer_id` in both cases. Only `customer` differs: the name, or the
    // key as a text.
    expect(sent).toMatchObject({ customer_id: id, customer: kind.savesKeys ? `${id}` : name })

    // Opened again from what was sent, the form must show the name, whichever of the two was
    // stored.
    const stored = await edit({ ...newAgendaRecord(), ...Object(sent) })
    const customer = stored.page.row.findFormField('customer')
    expect(customer?.text).toBe(name)
    expect(customer?.selectedItems).toMatchObject([{ key: `${id}`, value: name }])
    // Clearing the visible field has to clear the id as well, or the entry would keep a customer
    // that nobody sees.
    customer?.clearInput()
    await stored.page.saveAgendaRecord()
    expect(lastBody('agenda/add')).toMatchObject({ customer_id: null, customer: null })
  })

  it('sends what it does not show as it came, and asks before it drops a change', async () => {
    const [entry] = server.store.agenda.entriesOf('demo', { from: '2000-01-01', to: '2100-01-01' })
    const { page, finish, enter } = await edit(parseAgendaRecord(entry ?? {}))
    expect(await page.confirmLeave()).toBe(true)
    const lead = page.row.findFormField('reminder_count')
    // The form doesn't accept this number. Once the reminder is off, the field is hidden, so it
    // must neither block the save nor be sent: the entry keeps the count it came with.
    lead?.enterText('99999999999')
    enter({ title: 'Other', is_reminder: false })
    expect(lead?.is_visible).toBe(false)
    await page.saveAgendaRecord()
    expect(finish).toHaveBeenCalledOnce()
    // Compares the whole body, so a field that got lost or was added on the way through the form
    // would show.
    expect(lastBody('agenda/edit')).toEqual({
      ...entry,
      title: 'Other',
      is_reminder: false,
      assign_to: 'demo',
    })
  })

  it('keeps what was changed on another device meanwhile', async () => {
    const made = await edit(newAgendaRecord())
    made.enter({ title: 'Fair', content: 'Booth 12', start_time: '2031-12-25 09:00:00' })
    made.enter({ end_time: '2031-12-25 10:00:00' })
    await made.page.saveAgendaRecord()
    const entryOf = (from: string) => {
      const [entry] = server.store.agenda.entriesOf('demo', { from, to: from })
      return parseAgendaRecord(entry ?? {})
    }
    // Both forms start from the same state, like two devices that opened the entry before either
    // saved.
    const [here, there] = [await edit(entryOf('2031-12-25')), await edit(entryOf('2031-12-25'))]
    // More than a year away, so the search within six months of the old start misses it and the
    // wider one has to find it.
    there.enter({ start_time: '2033-01-05 14:00:00', end_time: '2033-01-05 15:00:00' })
    await there.page.saveAgendaRecord()
    here.enter({ content: 'Booth 14' })
    await here.page.saveAgendaRecord()
    const moved = { start_time: '2033-01-05 14:00:00', end_time: '2033-01-05 15:00:00' }
    expect(entryOf('2033-01-05')).toMatchObject({ ...moved, content: 'Booth 14' })

    // Half of a time would not fit to the other half.
    here.enter({ end_time: '2031-12-25 11:00:00' })
    await here.page.saveAgendaRecord()
    const times = { start_time: '2031-12-25 09:00:00', end_time: '2031-12-25 11:00:00' }
    expect(entryOf('2031-12-25')).toMatchObject(times)

    // Nor would colleagues to whom it is no longer delegated.
    here.enter({ is_assign: true, assign_to: 'buyer' })
    await here.page.saveAgendaRecord()
    const [one, other] = [await edit(entryOf('2031-12-25')), await edit(entryOf('2031-12-25'))]
    one.enter({ is_assign: false })
    await one.page.saveAgendaRecord()
    // Only the assignees change here. Had the switch not gone along, the newest state would say
    // "not delegated" and the names would be dropped.
    other.enter({ assign_to: 'buyer;boss' })
    await other.page.saveAgendaRecord()
    expect(entryOf('2031-12-25')).toMatchObject({ is_assign: true, assign_to: 'buyer,boss' })

    // What somebody has deleted is not written back.
    const gone = await edit({ ...entryOf('2031-12-25'), id: 99_999 })
    gone.enter({ content: 'Booth 15' })
    await gone.page.saveAgendaRecord()
    expect(gone.finish).not.toHaveBeenCalled()
    expect(overlay.content?.text).toBe('common.bill_not_exist')
  })
})

describe('the calendar', () => {
  it('lists an entry on its first and its last day, also while another month is shown', async () => {
    const entries = new AgendaEntries()
    const put = (title: string, start: string, end: string) =>
      server.store.agenda.put('demo', {
        ...agendaRecordToMap({ ...newAgendaRecord(), title, start_time: start, end_time: end }),
        title,
        created_by: 'demo',
        to_user: 'demo',
        start_time: start,
        end_time: end,
        is_assign: false,
        assign_to: 'demo',
      })
    // The later entry is put in first, so that the right order can only come from sorting. On the
    // 31st 'trip' leads, as it began on the 29th.
    put('later', '2030-01-31 15:00:00', '2030-01-31 16:00:00')
    put('trip', '2030-01-29 09:00:00', '2030-01-31 08:00:00')
    const titles = () => entries.ofSelectedDay.map(({ title }) => title)
    const january = { start: new Date(2029, 11, 30), end: new Date(2030, 1, 2) }
    await entries.load(january)
    // The 30th lies in the middle of the trip and gets no mark.
    const marked = [28, 29, 30, 31].filter((day) => entries.countMarks(new Date(2030, 0, day)))
    expect(marked).toEqual([29, 31])
    entries.selectedDay = new Date(2030, 0, 31)
    expect(titles()).toEqual(['trip', 'later'])
    // He flies west.
    vi.stubEnv('TZ', 'America/New_York')
    expect(titles()).toEqual(['trip', 'later'])
    expect(formatDateText(entries.selectedDay)).toBe('2030-01-31')
    vi.unstubAllEnvs()

    // January's entries lie outside of March, so the new answer must not push them out.
    await entries.load({ start: new Date(2030, 2, 1), end: new Date(2030, 2, 31) })
    expect(titles()).toEqual(['trip', 'later'])
    const later = entries.ofSelectedDay[1]
    if (!later) throw new Error('no entry')
    const { page, enter } = await edit(later)
    enter({ title: 'changed', content: 'Booth 12' })
    await page.saveAgendaRecord()
    // Saving announces the change but doesn't wait for the list to be loaded again, hence the
    // waiting here.
    await vi.waitFor(() => expect(titles()).toEqual(['trip', 'changed']))
    // The server has it, and the user may leave it at that.
    server.disturb('agenda/edit', { loseAnswer: true })
    enter({ title: 'changed again' })
    await page.saveAgendaRecord()
    await vi.waitFor(() => expect(titles()).toEqual(['trip', 'changed again']))

    // He goes on to the next month while the list is still loading.
    const following = entries.followChange()
    await entries.load({ start: new Date(2030, 3, 1), end: new Date(2030, 3, 30) })
    await following
    expect(lastBody('agenda/get')).toEqual({ begin_date: '2030-04-01', end_date: '2030-05-01' })
  })

  it('calls a day free only once the server has told so', async () => {
    const entries = new AgendaEntries()
    const month = (index: number) => ({
      start: new Date(2032, index, 1),
      end: new Date(2032, index + 1, 0),
    })
    await entries.load(month(0))
    entries.selectedDay = new Date(2032, 0, 31)
    expect(entries.isFilled).toBe(true)

    // February is still on its way when its 20th is chosen, so the day can't be called free yet.
    const loading = entries.load(month(1))
    entries.selectedDay = new Date(2032, 1, 20)
    expect(entries.isFilled).toBe(false)
    // He turns the page before the month has come.
    await entries.load(month(2))
    await loading
    expect(entries.isFilled).toBe(true)
    expect(lastBody('agenda/get')).toEqual({ begin_date: '2032-02-20', end_date: '2032-02-21' })
  })

  it('asks for half a year on both sides of a day, whatever the months have', async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    vi.setSystemTime('2024-08-31T12:00:00')
    const page = new AgendaPage()
    await page.goToday()
    // Six months before 08-31 is 02-31, which becomes 03-02 in a leap year. Six months after it is
    // 03-03, and the end is the day after that.
    expect(lastBody('agenda/get')).toEqual({ begin_date: '2024-03-02', end_date: '2025-03-04' })
    expect([page.title, formatDateText(page.entries.selectedDay)]).toEqual([
      '2024/08',
      '2024-08-31',
    ])
  })

  // The fourth case, 2027-01-04, is a Monday: three days into the year, less 1, plus 4 makes 6,
  // and 6 / 7 cut down plus 1 is week 1. For 2024-12-30 it is (364 - 1 + 4) / 7, cut to 52, plus
  // 1.
  it.each([
    ['2024-01-01', 1],
    ['2023-01-01', 1],
    ['2024-12-30', 53],
    ['2027-01-04', 1],
    ['2026-12-31', 53],
    ['2024-04-01', 14],
  ])('%s is in week %i', (day, week) => {
    // With a time the text is read as local midnight. A bare date would be read as UTC and be the
    // day before to the west of it.
    expect(weekNumberOf(new Date(`${day}T00:00`))).toBe(week)
  })
})
