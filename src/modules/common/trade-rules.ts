// What trade bills and their goods have in common. A module spreads it into its own `head` and `rows`.
import { formatDateTimeText } from '@/core/dates'
import { currentSession } from '@/core/session'
import type { FieldRules, FieldSources } from '@/bills/rules/field-rules'
import type { FieldSetups } from '@/bills/rules/field-setups'

/** Whoever makes a record looks after it, also when somebody else changes it later. */
export const operatorFields: FieldSetups = {
  opcode: {
    definition: { dict_name: '' },
    readOnly: true,
    valueIfEmpty: () => currentSession().userName,
  },
  opname: {
    definition: { dict_name: '' },
    readOnly: true,
    valueIfEmpty: () => currentSession().personal_name,
  },
}

export const currentTime = () => formatDateTimeText(new Date())

interface CustomerChoice {
  /** The imports that fill the bill from the chosen customer and from the chosen contact. */
  customerImport: number
  contactImport?: number
  /** Fields that take columns of the first contact, besides the contact's own. */
  contactFields?: FieldSources
}

/** A bill follows the customer that is chosen for it: his contact is chosen with him. */
export function customerChoice({ customerImport, contactImport, contactFields }: CustomerChoice): {
  fields: FieldSetups
  rules: FieldRules
} {
  return {
    fields: {
      custname: {
        definition: { control_string: '' },
        linkedField: 'custid',
        importDetailId: customerImport * 100 + 1,
      },
    },
    rules: {
      custid: {
        importScheme: customerImport,
        firstEntry: { field: 'linker', dictionary: 'DictCustLinkerFast', fill: contactFields },
      },
      ...(contactImport && { linker: { importScheme: contactImport } }),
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
