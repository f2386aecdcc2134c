// What trade bills and their goods have in common. A module spreads it into its own `head` and `rows`.
import { formatDateText, formatDateTimeText } from '@/core/dates'
import { textOf } from '@/core/json'
import { currentSession } from '@/core/session'
import { readSystemOption } from '@/dict/system-options'
import type { FieldLock } from '@/bills/model/edit-rules'
import type { FieldRules, FieldSources } from '@/bills/model/field-rule'
import type { FieldSetup, FieldSetups } from '@/bills/model/field-setups'

const operatorField = (value: () => string): FieldSetup => ({
  readOnly: true,
  valueIfEmpty: ({ isNew }) => (isNew ? value() : undefined),
})

/** Whoever makes a record looks after it, also when somebody else changes it later. */
export const operatorFields: FieldSetups = {
  opcode: operatorField(() => currentSession().userName),
  opname: {
    ...operatorField(() => currentSession().personal_name),
    definition: { dict_name: '' },
  },
}

/** Those whom the user manages in a module can be chosen. */
export const usersOfModule = (moduleId: number): FieldSetup => ({
  fallbackDictionary: 'DictUser',
  definition: {
    userScope: { scopeType: 'ctModuleManaged', scopeText: `${moduleId}|${moduleId}` },
  },
})

/** Where somebody else can be chosen to look after a record, his name goes along with him. */
export const operatorChoice: FieldRules = {
  opcode: { run: ({ field, item }, { fill }) => fill({ opname: item?.value ?? field.text }) },
}

/** The code of whoever is chosen by name, where another field keeps it. */
export const codeOfChosen = (name: string, code: string): FieldRules => ({
  [name]: {
    run({ field, item }, { fill }) {
      const { dictionary, editorType, selectedItems } = field
      // Only the choice itself tells the code of somebody whom the server has found.
      const chosen = item && editorType !== 'etDictMulti' ? [item] : selectedItems
      const isCode = (key: string) => dictionary?.getDictionaryValueByKey(key) !== undefined
      // Imports can bring the name where a choice leaves the code.
      const codes = chosen.map(({ key }) =>
        isCode(key) ? key : (dictionary?.getDictionaryKeyByValue(key) ?? key),
      )
      fill({ [code]: codes.join(';') })
    },
  },
})

export const currentTime = () => formatDateTimeText(new Date())
export const currentDay = () => formatDateText(new Date())

/** A new record is a draft, also where the server doesn't say so. In a stored one an empty status can mean more. */
export const draftFields: FieldSetups = {
  approvestatus: { valueIfEmpty: '0' },
  execstatus: { valueIfEmpty: '0' },
}

export interface CustomerChoice {
  /** The imports that fill the bill from the chosen customer and from the chosen contact. */
  customerImport: number
  /** The number for which customers are offered, if not that of the first part of the import. */
  picker?: number
  contactImport?: number
  /** Fields that take columns of the chosen contact, besides what his import brings. */
  contactFields?: FieldSources
  /** The same; they aren't emptied when the user corrects a name. */
  contactTexts?: FieldSources
  /** Where his name and his key stand, if not as in most bills: a supplier, for example. */
  name?: string
  key?: string
}

/** A bill follows the customer that is chosen for it: his contact is chosen with him. */
export function customerChoice({
  customerImport,
  picker = customerImport * 100 + 1,
  contactImport,
  contactFields,
  contactTexts,
  name = 'custname',
  key = 'custid',
}: CustomerChoice): { fields: FieldSetups; rules: FieldRules } {
  return {
    fields: {
      [name]: {
        definition: { control_string: '' },
        linkedField: key,
        importDetailId: picker,
      },
    },
    rules: {
      [key]: {
        importScheme: customerImport,
        firstEntry: { field: 'linker', dictionary: 'DictCustLinkerFast' },
      },
      linker: { importScheme: contactImport, fill: contactFields, bring: contactTexts },
    },
  }
}

/** What the customs tariff says of a chosen code, by the field that takes it. */
interface CustomsFields {
  code: string
  name: string
  englishName: string
  unit: string
  tax: string
  drawback: string
}

/** Goods take up all that belongs to the customs code that is chosen for them. */
export function customsCodeChoice(fields: CustomsFields): FieldRules {
  const { code, name, englishName, unit, tax, drawback } = fields
  const fill = {
    [code]: 'hsno',
    [name]: 'hsname',
    [englishName]: 'hsename',
    [unit]: 'hsunit',
    [tax]: 'addrate',
    [drawback]: 'backrate',
  }
  return { [code]: { fill } }
}

/** Goods can be counted in any unit that the company knows, and in others. */
export const unitOfDictionary: FieldSetups = {
  goodsunit: { definition: { editorType: 'etDictInput', dict_name: 'DictNumUnt' } },
}

/** The server leaves a blank where nobody has said whether goods are a gift: they are none. */
export const giftOrNot: FieldSetups = {
  isgift: { value: ({ data }) => textOf(data.isgift).trim() || '0' },
}

/** Goods that come from a contract keep its product. The field holds the row that they come from. */
export const lockLinkedProduct = (source = 'contractproductid'): FieldLock => ({
  when: ({ data }) => Number(data[source]) > 0,
  fields: ['goodscode', 'specno'],
})

const ENTRUSTING_OPTION = 10019

/** Only some companies ship for customers who entrust others with it. */
export const hideEntrustingCustomer: FieldLock = {
  when: async () => (await readSystemOption(ENTRUSTING_OPTION)) !== 1,
  fields: ['wtcustname', 'wtid'],
  hidden: true,
}

/** The number of the chosen contact goes into a field of the bill. */
export const contactPhone = (field: string): FieldRules => ({
  linker: { fill: { [field]: 'tel' } },
})
