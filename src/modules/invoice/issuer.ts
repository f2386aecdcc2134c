import type { EditRules } from '@/bills/rules/edit-rules'
import { accountOfBank, findEntry } from '../common/dictionary-entries'

/** The company that an invoice is made out to, with its bank. */
export const issuerRules: EditRules = {
  rules: {
    companyid: {
      async run({ field, item }, { fill }) {
        const key = item?.key ?? field.value
        const { taxcode, address, tel } = await findEntry('DictCompanyEx', 'companyid', key)
        fill({ taxcode, address, tel, bankid: undefined, bankacco: undefined })
      },
    },
    bankid: accountOfBank('bankacco'),
  },
}
