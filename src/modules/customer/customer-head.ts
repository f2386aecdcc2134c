import { textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import type { EditRules } from '@/bills/model/edit-rules'
import { hasUserRight } from '@/bills/rights'
import type { RecordRowModel } from '@/forms/record-row/record-row-model'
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
        controlType: 'ctModuleManaged',
        control_string: '100|100',
      },
    },
  },
  presets: { opcode: { valueIfEmpty: () => currentSession().userName } },
  rules: {
    country: {
      run({ field: { row } }) {
        offerProvinces(row)
        row.findFormField('province')?.setFormFieldValue('')
      },
    },
  },
  async prepare(row) {
    offerProvinces(row)
    await lockImportantFields(row, 'customer', row)
  },
}

export const contactRows: EditRules = {
  fields: {
    opnames: { definition: { dict_name: 'DictUser', editorType: 'etDictMulti' } },
    borndate: { definition: { editorType: 'etDate' } },
  },
  async prepare(row) {
    const hasLeft = row.findFormField('isbreak')
    if (hasLeft && !hasUserRight(10002)) hasLeft.is_readonly = true
    await lockImportantFields(row, 'contact', row.owner)
  },
}

/** Only the home country has provinces of its own; the others share a list of regions. */
function offerProvinces(row: RecordRowModel) {
  const isHome = equalsIgnoringCase(textOf(row.findFormField('country')?.value), 'CHINA')
  row.findFormField('province')?.redefine({ dict_name: isHome ? 'DictProvince' : 'DictHaven' })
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
