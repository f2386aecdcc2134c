import { textOf, type JsonMap } from '@/core/json'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { EditRules } from '@/bills/rules/edit-rules'

/** The entry of a dictionary that has this in one of its columns; nothing where there is none. */
async function findEntry(name: string, column: string, value: unknown): Promise<JsonMap> {
  const dictionary = await dictionaryCache().loadDictionary(name)
  if (dictionary) await dictionaryCache().loadFullDictionary(dictionary)
  const found = dictionary?.items.findLast(({ extra }) => textOf(extra?.[column]) === textOf(value))
  return found?.extra ?? {}
}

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
    bankid: {
      async run({ field, item }, { fill }) {
        const { bankacco } = await findEntry('DictBankAcco', 'bankid', item?.key ?? field.value)
        fill({ bankacco })
      },
    },
  },
}
