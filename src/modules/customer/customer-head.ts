import { textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import type { EditRules } from '@/bills/rules/edit-rules'
import { currentTime } from '../common/trade-rules'
import { hasUserRight } from '@/bills/rights'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { validateEmailList } from '@/forms/validators'
import { findEntriesOf } from '@/bills/rules/field-rules'
import { importantFields, limitsOf } from './important-fields'

/** Whoever holds it sees and changes the important fields of every customer. */
const ALL_FIELDS_RIGHT = 10011

export const customerHead: EditRules = {
  fields: {
    province: { definition: { parent_dict_field_name: 'country' } },
    mainproduct: { definition: { editorType: 'etDictMulti' } },
    summary: { definition: { editorType: 'etMemo' } },
    opcode: {
      definition: {
        dict_name: 'DictUser',
        userScope: { scopeType: 'ctModuleManaged', scopeText: '100|100' },
      },
    },
  },
  presets: { opcode: { valueIfEmpty: () => currentSession().userName } },
  rules: {
    country: {
      run({ row, field: { dict_name } }) {
        if (!equalsIgnoringCase(dict_name, 'DictCountry')) return
        offerProvinces(row)
        row.findFormField('province')?.setFormFieldValue('')
      },
    },
  },
  async prepare(row) {
    await dictionaryCache().loadDictionaries(Object.values(regions))
    offerProvinces(row)
    await lockImportantFields(row, 'customer', row)
  },
}

export const contactRows: EditRules = {
  fields: {
    opnames: {
      definition: { dict_name: 'DictUser', editorType: 'etDictMulti' },
      readOnly: false,
    },
    borndate: { definition: { editorType: 'etDate' } },
    linkemail: { validators: [validateEmailList] },
    isbreak: { definition: { fieldType: 'ftBool' } },
  },
  async prepare(row) {
    const hasLeft = row.findFormField('isbreak')
    if (hasLeft && !hasUserRight(10002)) hasLeft.is_readonly = true
    await lockImportantFields(row, 'contact', row.owner)
  },
}

/** Stands for no time at all. */
const NO_TIME = '1900-01-01 00:00:00'
const CONTACTS = 'DictCustLinkerFast'

/** What was said to a customer and by whom. */
export const contactRecordRows: EditRules = {
  fields: {
    isfinished: { definition: { fieldType: 'ftBool' }, hidden: true },
    reminded: { hidden: true },
    custname: { readOnly: true },
    linker: { definition: { dict_name: CONTACTS } },
  },
  presets: {
    custid: { valueIfEmpty: ({ owner }) => customerIdOf(owner) },
    custname: { valueIfEmpty: ({ owner }) => owner?.findFormField('custname')?.value },
    opcode: { valueIfEmpty: () => currentSession().userName },
    opname: { valueIfEmpty: () => currentSession().personal_name },
    contacttime: { valueIfEmpty: currentTime },
  },
  rules: {
    remindtime: {
      run: ({ field: { row, value } }) =>
        row.findFormField('reminded')?.setFormFieldValue(value !== undefined),
    },
  },
  async prepare(row) {
    const remindTime = row.findFormField('remindtime')?.value
    if (remindTime && remindTime !== NO_TIME) row.findFormField('reminded')?.setFieldValue(true)
    const linker = row.findFormField('linker')
    const customerId = customerIdOf(row.owner)
    if (!linker || !customerId) return
    linker.filterValue = `${customerId}`
    if (!row.isNew || linker.value) return
    const [first] = await findEntriesOf(CONTACTS, linker.filterValue)
    if (first) linker.applyDictionarySelection([first])
  },
}

/** A new customer has none yet. */
function customerIdOf(customer: RecordRowModel | undefined) {
  return customer && customer.recordId > 0 ? customer.recordId : undefined
}

/** Only the home country has provinces of its own; the others share a list of regions. */
const regions = { home: 'DictProvince', abroad: 'DictHaven' }

function offerProvinces(row: RecordRowModel) {
  const isHome = equalsIgnoringCase(textOf(row.findFormField('country')?.value), 'CHINA')
  row.findFormField('province')?.redefine({ dict_name: isHome ? regions.home : regions.abroad })
}

async function lockImportantFields(
  row: RecordRowModel,
  form: 'customer' | 'contact',
  customer: RecordRowModel | undefined,
) {
  const { locked, hidden } = limitsOf(customer?.data ?? {})
  if (!locked || hasUserRight(ALL_FIELDS_RIGHT)) return
  const important = importantFields()
  await important.load()
  for (const name of important.namesOf(form)) {
    const field = row.findFormField(name)
    if (!field) continue
    field.is_readonly = true
    if (hidden) field.is_visible = false
  }
}
