// What trade bills and their goods have in common. A module spreads it into its own `head` and `rows`.
import { formatDateTimeText } from '@/core/dates'
import { currentSession } from '@/core/session'
import type { FieldRules, FieldSources } from '@/formulas/field-rules'
import type { FieldSetup, FieldSetups } from '@/formulas/field-setups'

/** Whoever makes a record looks after it, also when somebody else changes it later. */
export const operatorFields: FieldSetups = {
  opcode: {
    definition: { dict_name: '' },
    readOnly: true,
    valueIfEmpty: () => currentSession().userName,
  },
  opname: { readOnly: true, valueIfEmpty: () => currentSession().personal_name },
}

/** One may choose, or type what the dictionary lacks. */
export const typedChoice: FieldSetup = { definition: { editorType: 'etDictInput' } }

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
