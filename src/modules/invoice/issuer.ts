/*
 * Fills in the tax data and address of the company chosen for an invoice, and the account of the
 * bank chosen.
 */
import type { EditRules } from '@/bills/model/edit-rules'
import {
  accountOfBank,
  askAgainBeforeSave,
  findEntry,
  followEntry,
  prepareEntries,
} from '../common/dictionary-entries'

/** The company that an invoice is made out to, with its bank. */
export const issuerRules: EditRules = {
  prepare(row) {
    prepareEntries('DictCompanyEx')
    askAgainBeforeSave(row, { bankid: 'bankacco' })
  },
  rules: {
    companyid: {
      async run({ field, item }, { fill }) {
        // A chosen item goes first; without one, the company is looked up by the value in the
        // field.
        const company = findEntry('DictCompanyEx', 'companyid', item?.key ?? field.value)
        await followEntry(company, ({ taxcode, address, tel }) =>
          fill({ taxcode, address, tel, bankid: undefined, bankacco: undefined }),
        )
      },
    },
    bankid: accountOfBank('bankacco'),
  },
}
