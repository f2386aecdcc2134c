/*
 * Lets the user make or change an entry of the agenda and saves it without losing what others did
 * meanwhile. Loading turns the record into a row of fields and ties them together; from then on
 * `followChange` keeps times, whole day and visible fields in step. A save checks the row, then
 * fetches the server's newest state and lays the user's changes over it. `record` becomes what the
 * server has and `sent` keeps a new entry whose answer may be lost, so that another try edits
 * instead of adding twice.
 */
import { addMonths, formatDateText, formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { fireAppEvent } from '@/core/events'
import { isTrue, textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { openUserPicker } from '@/dict/users'
import { FieldDefinition } from '@/forms/fields/definition'
import { fieldTypes, type FieldType } from '@/forms/fields/types'
import { checkForm } from '@/forms/form-view/reveal-field'
import { RecordRowModel, type FieldChange } from '@/forms/record/record-row-model'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import { showErrorToast, showSuccessToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import {
  agendaRecordToMap,
  isAllDayAgenda,
  parseAgendaRecord,
  toDateRange,
  wholeDayOf,
  type AgendaRecord,
  type DayRange,
} from '../agenda-record'

function field(
  field_name: string,
  type: FieldType,
  caption: string,
  options: { required?: boolean; length?: number; dict_name?: string; control_type?: number } = {},
) {
  // The definition wants the type as its position in `fieldTypes`, so the order of that list
  // matters here.
  const data_type = fieldTypes.indexOf(type)
  return new FieldDefinition({
    field_name,
    data_type,
    field_caption: translateKey(caption),
    ...options,
  })
}

const DAY = 24 * 60 * 60 * 1000
const SINGLE_LINE = 1
const SEVERAL = 5

/**
 * A function, so that the captions are translated anew for each page that loads. `all_day`,
 * `assignees` and `_customer` exist only in the form and have to be turned back into the entry's
 * own fields before it is sent.
 */
const buildDefinitions = () => [
  field('title', 'ftString', 'public.title', { required: true, control_type: SINGLE_LINE }),
  field('customer', 'ftString', 'agenda.customer', { dict_name: 'DictCustFast' }),
  field('start_time', 'ftDateTime', 'agenda.starting_time', { required: true }),
  field('end_time', 'ftDateTime', 'agenda.end_time', { required: true }),
  field('all_day', 'ftBool', 'agenda.all_day_event'),
  field('content', 'ftString', 'agenda.act_content', { required: true, length: 3000 }),
  field('is_reminder', 'ftBool', 'agenda.reminder_when'),
  field('reminder_count', 'ftInt', 'agenda.in_advance'),
  field('reminder_unit', 'ftInt', 'agenda.in_advance'),
  field('level', 'ftString', 'agenda.execution_level', { dict_name: 'DictMessExecLvl' }),
  field('schedule_type', 'ftString', 'agenda.executive_nature', { dict_name: 'DictMessPlanType' }),
  field('exec_type', 'ftString', 'agenda.action_category', { dict_name: 'DictMessExecType' }),
  field('is_assign', 'ftBool', 'agenda.whether_to_delegate'),
  field('assignees', 'ftString', 'agenda.assignee', {
    dict_name: 'DictUser',
    control_type: SEVERAL,
  }),
  field('assign_to', 'ftString', 'agenda.assignee').with({ is_visible: false }),
  // Takes the key also where the customer's own field keeps the name.
  field('_customer', 'ftInt', 'agenda.customer_id'),
]

/** What only makes sense together. */
const groups = [
  ['customer', '_customer'],
  ['start_time', 'end_time'],
  ['is_reminder', 'reminder_count', 'reminder_unit'],
  ['is_assign', 'assign_to'],
]

/** Makes an entry of the agenda or changes one. */
export class AgendaEditPage extends Page {
  readonly row: RecordRowModel
  /**
   * Set while a save is running: it keeps a second one from starting and the page from being left.
   */
  private saving = false
  /** Milliseconds between its times; missing while the end comes first. */
  private length: number | undefined
  /** A new entry on its way. The server may have it though its answer got lost. */
  private sent: AgendaRecord | undefined
  private readonly session = currentSession()

  /** `finish` closes the page once the entry is saved. */
  constructor(
    private record: AgendaRecord,
    private readonly finish: () => void,
  ) {
    super()
    this.row = new RecordRowModel(record.id ?? -1, 0)
  }

  get title() {
    return translateKey(this.row.isNew ? 'agenda.new_schedule' : 'agenda.edit_schedule')
  }

  /**
   * The order counts: names can be looked up only after the dictionaries have come, fields tied
   * together only after they are built, and changes are followed only once everything is in place.
   */
  protected override async load() {
    const { row, record } = this
    const definitions = buildDefinitions()
    const dictionaries = dictionaryCache(this.session)
    await dictionaries.loadDictionaries(definitions.map((each) => each.dict_name))
    const users = dictionaries.getCachedDictionary('DictUser')
    // The entry joins codes by "," and the form by ";": 'buyer,boss' becomes 'buyer;boss'. A code
    // that the dictionary doesn't know stands for its own name.
    const codes = textOf(record.assign_to).split(',')
    const names = codes.map((code) => users?.getDictionaryValueByKey(code) ?? code)
    const chosen = { assign_to: codes.join(';'), assignees: names.join(';') }
    row.rebuildFormFields({
      definitions,
      data: {
        ...record,
        ...chosen,
        _customer: record.customer_id,
        all_day: isAllDayAgenda(record),
      },
    })
    this.setUpFields()
    row.onFieldChange((change) => this.followChange(change))
  }

  private setUpFields() {
    const names = ['end_time', 'reminder_unit', 'assignees']
    const [end, unit, assignee] = names.map((name) => this.row.findFormField(name))
    if (!end || !unit || !assignee) return
    // The user picks by name in `assignees`, and the link passes the codes on to the hidden
    // `assign_to`.
    assignee.linkedField = this.row.findFormField('assign_to')
    // The texts run from year to second with fixed widths, so comparing them compares the moments.
    // Equal times pass, and an empty end is left to the rule that it is required. The start is
    // read at each check, as it may have changed.
    end.validators = [
      (text) =>
        text && text < this.times.start_time ? translateKey('agenda.end_before_start') : undefined,
    ]
    // The position is the key, and it must stay the number that the entry stores: 0 for minutes, 1
    // for hours, 2 for days.
    unit.offer(
      ['minute', 'hour', 'day'].map((name, index) => ({
        key: `${index}`,
        text: translateKey(`public.${name}`),
      })),
    )
    // Entries hold their keys, whatever the dictionary says of other records.
    for (const name of ['level', 'schedule_type', 'exec_type']) {
      const choice = this.row.findFormField(name)
      const items = choice?.dictionary?.items.map(({ key, value }) => ({ key, text: value }))
      if (items) choice?.offer(items)
    }
    assignee.openPicker = async () => {
      const chosen = await openUserPicker({
        title: assignee.label,
        selection: assignee.selectedItems.map(({ key, value }) => ({ key, text: value })),
        multiple: true,
        allowEmpty: true,
        excludeSelf: true,
      })
      // No answer from the picker leaves the assignees as they are, while an empty selection
      // clears them.
      const items = chosen?.map(({ key, text }) => ({ key, value: text, filter: '' }))
      if (items) assignee.applyDictionarySelection(items)
    }
    // Nothing moves on this first call; it only notes the length that the entry came with.
    this.keepLength()
    this.showDependents()
  }

  /** What belongs to a switch is there as long as that is on. */
  private showDependents() {
    const dependents = {
      reminder_count: 'is_reminder',
      reminder_unit: 'is_reminder',
      assignees: 'is_assign',
    }
    for (const [name, owner] of Object.entries(dependents)) {
      const dependent = this.row.findFormField(name)
      if (dependent) dependent.is_visible = isTrue(this.row.data[owner])
    }
  }

  private followChange({ field }: FieldChange) {
    const { field_name, value } = field
    const { data } = this.row
    const isTime = field_name === 'start_time' || field_name === 'end_time'
    // Switching the whole day on sets both times. Switching it off leaves them as they are.
    if (field_name === 'all_day' && isTrue(value)) this.takeWholeDay(textOf(data.start_time))
    else if (isTime) {
      // The end has to be moved first, because whether the entry takes the whole day is judged by
      // both times.
      this.keepLength({ movesEnd: field_name === 'start_time' })
      this.row.findFormField('all_day')?.setFieldValue(isAllDayAgenda(this.times))
    }
    // Without a unit its number says nothing.
    else if (field_name === 'reminder_unit' && value === undefined) field.setFormFieldValue(0)
    else this.showDependents()
  }

  /** Whoever moves an entry past its end, or one that is shorter than a day to another day, moves all of it. */
  private keepLength({ movesEnd = false } = {}) {
    const { start_time, end_time } = this.times
    const [start, end] = [start_time, end_time].map(parseDateTimeValue)
    // While a time is missing, the last known length stays for when both are there again.
    if (!start || !end) return
    const { length } = this
    if (movesEnd && length !== undefined) {
      // The start has already changed, so its old day is worked out from the end and the old
      // length. For 22:00 to 12:00 on the next day both days count as the entry's own.
      const known = [new Date(end.getTime() - length), end].map(formatDateText)
      const leavesDay = length < DAY && !known.includes(formatDateText(start))
      if (end < start || leavesDay) {
        const moved = formatDateTimeText(new Date(start.getTime() + length))
        // Returns before the length is measured again, since moving the end keeps it. With two and
        // a half hours, a start at 14:00 gives an end at 16:30.
        return this.row.findFormField('end_time')?.setFormFieldValue(moved)
      }
    }
    this.length = end < start ? undefined : end.getTime() - start.getTime()
  }

  private takeWholeDay(moment: string) {
    if (!moment) return
    // The start comes first and may drag the end along. The end is set after it and so has the
    // last word.
    for (const [name, time] of Object.entries(wholeDayOf(moment))) {
      this.row.findFormField(name)?.setFormFieldValue(time)
    }
  }

  private get times() {
    const { start_time, end_time } = this.row.data
    return { start_time: textOf(start_time), end_time: textOf(end_time) }
  }

  /** The entry with what the user has changed. */
  private withChanges(entry: AgendaRecord) {
    // Takes the fields that the user has set and the partners of those, with their values from the
    // form, so that a pair of times never mixes this form with another device. An empty value
    // becomes null, which clears the field instead of leaving it out.
    const changes = this.row.fields
      .filter(({ assigned, field_name }) => assigned || this.isPartnerChanged(field_name))
      // Only what is hidden by now can still be wrong.
      .filter(({ message }) => !message)
      .map(({ field_name, fieldType, value = null }) => [
        field_name,
        fieldType === 'ftBool' ? isTrue(value) : value,
      ])
    // Starts from the entry's own customer id, so that it survives when the customer wasn't
    // touched.
    const changed = { ...entry, _customer: entry.customer_id, ...Object.fromEntries(changes) }
    // Reading the result as if it came from the server brings the times into one form and drops
    // the assignees of an entry that isn't delegated.
    return parseAgendaRecord({
      ...changed,
      customer_id: changed._customer,
      assign_to: textOf(changed.assign_to).replaceAll(';', ','),
    })
  }

  private isPartnerChanged(name: string) {
    // A field outside of the groups has no partners and counts only by its own change.
    const group = groups.find((names) => names.includes(name)) ?? []
    return group.some((partner) => this.row.findFormField(partner)?.assigned)
  }

  async saveAgendaRecord() {
    if (this.saving || !checkForm(this.row)) return
    const edited = this.withChanges(this.record)
    // The assignees can't simply be a required field, as they matter only while the switch is on.
    if (edited.is_assign && !edited.assign_to) {
      showErrorToast(translateKey('agenda.delegator_cannot_be_empty'))
      return
    }
    this.saving = true
    const waiting = translateKey('public.saving')
    const tellChange = () => fireAppEvent('agendaChanged')
    // A try may fail here although the server has stored the entry, so `recheck` gets the means to
    // have the calendar look again.
    const isSaved = await runOperation(() => this.send(edited), { waiting, recheck: tellChange })
    // Released after a failure as well, so that the user can try again on the same form.
    this.saving = false
    if (!isSaved) return
    showSuccessToast(translateKey('agenda.successfully_saved'))
    tellChange()
    this.finish()
  }

  private async send(entry: AgendaRecord) {
    const { record } = this
    const known = record.id ? await this.findNewest(record) : await this.findSentEntry()
    if (known) {
      // Its next answer may get lost, too, and then it is no longer as it was sent.
      this.record = known
      // Applies the form to the state just found, not to the one that `entry` was built from,
      // which may be outdated.
      return this.post('agenda/edit', this.withChanges(known))
    }
    // Remembered before it is posted: if the answer gets lost, the next try needs it to recognise
    // the entry.
    this.sent = entry
    return this.post('agenda/add', entry)
  }

  private async post(path: string, entry: AgendaRecord) {
    // A failed write has to throw, because whatever gets past this line is reported as saved.
    await this.session.writeData(path, { data: agendaRecordToMap(entry) })
    return true
  }

  /** The entry may have been changed on another device, and moved far away or deleted. */
  private async findNewest(record: AgendaRecord) {
    const day = parseDateTimeValue(record.start_time) ?? new Date()
    // Looks near the known start first and goes a hundred years either way only if the entry isn't
    // there, which spares the large answer in the usual case.
    for (const months of [6, 1200]) {
      const range = { start: addMonths(day, -months), end: addMonths(day, months) }
      const newest = (await this.loadEntries(range)).find(({ id }) => id === record.id)
      if (newest) return newest
    }
    throw new Error(translateKey('common.bill_not_exist'))
  }

  private async findSentEntry() {
    const { sent } = this
    // Before the first try nothing has been sent, so there is no start and the entry is added.
    const start = parseDateTimeValue(sent?.start_time)
    if (!sent || !start) return undefined
    // Without an id the entry is recognised by what was sent, not by what the form says now, which
    // the user may have changed since.
    const told = ['title', 'content', 'start_time', 'end_time', 'created_by'] as const
    const entries = await this.loadEntries({ start, end: start })
    // Who signs in as "Demo" may be "demo" to the server.
    return entries.find((entry) =>
      told.every((name) => equalsIgnoringCase(entry[name], sent[name])),
    )
  }

  private async loadEntries(range: DayRange) {
    const data = toDateRange(range)
    // Parsed like all entries, so that their times can be compared as texts with those that were
    // sent.
    return (await this.session.loadDataList('agenda/get', { data })).map(parseAgendaRecord)
  }

  /**
   * True lets the page close. After "yes" the answer is still false, because a successful save
   * closes the page through `finish` and a failed one must leave it open.
   */
  async confirmLeave() {
    if (this.saving) return false
    if (!this.row.isModified) return true
    const answer = await showSaveConfirmDialog()
    if (answer === 'yes') await this.saveAgendaRecord()
    return answer === 'no'
  }
}
