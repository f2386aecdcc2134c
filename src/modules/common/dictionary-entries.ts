import { textOf, type JsonMap } from '@/core/json'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { FieldRule } from '@/bills/rules/field-rules'

/** The entry of a dictionary that has this in one of its columns; nothing where there is none. */
export async function findEntry(name: string, column: string, value: unknown): Promise<JsonMap> {
  const dictionary = await dictionaryCache().loadDictionary(name)
  if (dictionary) await dictionaryCache().loadFullDictionary(dictionary)
  const found = dictionary?.items.findLast(({ extra }) => textOf(extra?.[column]) === textOf(value))
  return found?.extra ?? {}
}

/** The company's account at the chosen bank goes into a field. */
export const accountOfBank = (target: string): FieldRule => ({
  async run({ field, item }, { fill }) {
    const { bankacco } = await findEntry('DictBankAcco', 'bankid', item?.key ?? field.value)
    fill({ [target]: bankacco })
  },
})
