import { parseDateTimeValue } from '@/core/dates'
import { isTrue } from '@/core/json'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { findEntriesOf } from '@/bills/rules/field-rules'
import type { EditRules } from '@/bills/model/edit-rules'
import { isOpen } from '@/bills/model/field-setups'
import type { Mistake } from '@/bills/model/module'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { currentTime } from '../common/trade-rules'

/** Stands for no time at all. */
const NO_TIME = '1900-01-01 00:00:00'
const CONTACTS = 'DictCustLinkerFast'
const LEAST_NOTICE = 60_000

/** What was said to a customer, by whom and when, wherever it is written down. */
const contactRecord = {
  fields: {
    isfinished: { definition: { fieldType: 'ftBool' }, hidden: true },
    reminded: { hidden: true },
    linker: { definition: { dict_name: CONTACTS } },
  },
  presets: {
    opcode: { valueIfEmpty: () => currentSession().userName },
    opname: { valueIfEmpty: () => currentSession().personal_name },
    contacttime: { valueIfEmpty: currentTime },
  },
  rules: {
    remindtime: {
      run({ field: { row, value } }) {
        const isSet = value !== undefined
        row.findFormField('reminded')?.setFormFieldValue(isSet)
        // Nobody is reminded of what is done.
        if (isSet) row.findFormField('isfinished')?.setFormFieldValue(false)
      },
    },
  },
} satisfies EditRules

/** Each record has its own author and times, and nobody has dealt with a new one yet. */
export const ownOfContactRecord = {
  opcode: undefined,
  opname: undefined,
  contacttime: undefined,
  remindtime: undefined,
  isfinished: undefined,
  reminded: undefined,
}

/** A record of its own: its customer is chosen, and his first contact with him. */
export const contactRecordHead: EditRules = {
  fields: {
    ...contactRecord.fields,
    custname: { definition: { dict_name: 'DictCustFast', parent_field_name: 'custid' } },
    linker: { definition: { dict_name: CONTACTS, parent_dict_field_name: 'custid' } },
  },
  presets: contactRecord.presets,
  rules: {
    ...contactRecord.rules,
    custid: { importScheme: 900001, firstEntry: { field: 'linker', dictionary: CONTACTS } },
  },
  async prepare(row) {
    markReminder(row)
    const customerId = Number(row.data.custid ?? 0)
    if (!customerId) return
    offerContactsOf(row, customerId)
    if (!row.isNew) return
    const name = row.findFormField('custname')
    if (name?.value) name.is_readonly = true
    await chooseFirstContact(row, customerId)
  },
}

/** A row of a customer. */
export const contactRecordRows: EditRules = {
  fields: {
    ...contactRecord.fields,
    custid: { valueIfEmpty: ({ owner }) => customerIdOf(owner) },
    custname: {
      readOnly: true,
      valueIfEmpty: ({ owner }) => owner?.findFormField('custname')?.value,
    },
  },
  presets: contactRecord.presets,
  rules: contactRecord.rules,
  async prepare(row) {
    markReminder(row)
    const customerId = customerIdOf(row.owner)
    // Without a number the server would offer the contacts of all customers.
    offerContactsOf(row, customerId ?? -1)
    if (row.isNew && customerId) await chooseFirstContact(row, customerId)
  },
}

/** A new customer has none yet. */
function customerIdOf(customer: RecordRowModel | undefined) {
  return customer && customer.recordId > 0 ? customer.recordId : undefined
}

/** A reminder that lies in the past would never come. One that has come stays as it is. */
export function findPastReminder(records: Iterable<RecordRowModel>): Mistake | undefined {
  for (const record of records) {
    const field = record.findFormField('remindtime')
    const time = field?.assigned && parseDateTimeValue(field.value)
    if (!field || !time || time.getTime() - Date.now() >= LEAST_NOTICE) continue
    return { field, message: translateKey('message.remind_time_error') }
  }
  return undefined
}

/** Who corrects what is done already doesn't want to hear of it again. */
function markReminder(row: RecordRowModel) {
  const time = row.findFormField('remindtime')?.value
  const isDue = time && time !== NO_TIME && !isTrue(row.data.isfinished)
  if (isDue) row.findFormField('reminded')?.setFieldValue(true)
}

/** The form need not have a field for the customer that would tell whose they are. */
function offerContactsOf(row: RecordRowModel, customerId: number) {
  const linker = row.findFormField('linker')
  if (linker) linker.filterValue = `${customerId}`
}

async function chooseFirstContact(row: RecordRowModel, customerId: number) {
  const linker = row.findFormField('linker')
  if (!linker || !isOpen(linker, row)) return
  // The user can choose one himself.
  const [first] = (await findEntriesOf(CONTACTS, `${customerId}`).catch(debugLog)) ?? []
  if (first) linker.applyDictionarySelection([first])
}
