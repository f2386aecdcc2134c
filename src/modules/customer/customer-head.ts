import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import type { EditRules } from '@/bills/model/edit-rules'
import { hasUserRight } from '@/bills/rights'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { validateEmailList } from '@/forms/validators'
import { operatorChoice, usersOfModule } from '../common/trade-rules'
import { importantFields } from './important-fields'

/** Whoever holds it changes the important fields of every customer that he sees. */
const ALL_FIELDS_RIGHT = 10011

export const customerHead: EditRules = {
  fields: {
    province: { definition: { parent_dict_field_name: 'country' } },
    mainproduct: { definition: { editorType: 'etDictMulti' } },
    summary: { definition: { editorType: 'etMemo' } },
    opcode: usersOfModule(moduleIds.customer),
  },
  presets: {
    opcode: { valueIfEmpty: () => currentSession().userName },
    opname: { valueIfEmpty: () => currentSession().personal_name },
  },
  rules: {
    ...operatorChoice,
    country: {
      run({ row, field: { dict_name } }, { fill }) {
        if (!equalsIgnoringCase(dict_name, 'DictCountry')) return
        offerProvinces(row)
        fill({ province: '' })
      },
    },
  },
  async prepare(row) {
    // Without them all but the province can be edited.
    await dictionaryCache().loadDictionaries(Object.values(regions)).catch(debugLog)
    offerProvinces(row)
    lockImportantFields(row, 'customer', row)
  },
  /** The form can name a country for new customers, which comes after everything else. */
  follow(row) {
    row.addRowHook('defaults', () => {
      offerProvinces(row)
      return true
    })
  },
}

/** Colleagues are kept by their codes, and the form doesn't say so. */
const USERS = 'DictUser'

export const namesOfUsers = (codes: string) =>
  dictionaryCache().getCachedDictionary(USERS)?.captionsOf(codes) ?? codes

export const contactRows: EditRules = {
  fields: {
    opnames: {
      definition: { dict_name: USERS, editorType: 'etDictMulti' },
      readOnly: false,
    },
    borndate: { definition: { editorType: 'etDate' } },
    linkemail: { validators: [validateEmailList] },
    isbreak: { definition: { fieldType: 'ftBool' } },
  },
  prepare(row) {
    const hasLeft = row.findFormField('isbreak')
    if (hasLeft && !hasUserRight(10002)) hasLeft.is_readonly = true
    lockImportantFields(row, 'contact', row.owner)
  },
}

/** Only the home country has provinces of its own; the others share a list of regions. */
const regions = { home: 'DictProvince', abroad: 'DictHaven' }

function offerProvinces(row: RecordRowModel) {
  const isHome = equalsIgnoringCase(textOf(row.data.country), 'CHINA')
  row.findFormField('province')?.redefine({ dict_name: isHome ? regions.home : regions.abroad })
}

function lockImportantFields(
  row: RecordRowModel,
  form: 'customer' | 'contact',
  customer: RecordRowModel | undefined,
) {
  const important = importantFields()
  if (!important.limitsOf(customer?.data).locked || hasUserRight(ALL_FIELDS_RIGHT)) return
  for (const name of important.namesOf(form)) {
    const field = row.findFormField(name)
    if (field) field.is_readonly = true
  }
}
