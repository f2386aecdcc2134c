import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { FieldRule } from '@/bills/model/field-rule'

/** A dictionary with the whole rows of its entries. */
export async function loadEntries(name: string) {
  const dictionary = await dictionaryCache().loadDictionary(name)
  if (dictionary) await dictionaryCache().loadFullDictionary(dictionary)
  return dictionary
}

/** Gets what follows from a choice before there is one: without a connection that of the former one would stay. */
export function prepareEntries(name: string) {
  void loadEntries(name).catch(debugLog)
}

/** The chosen entry of a dictionary, by the column with its key: empty without a choice, undefined if it is not there. */
export async function findEntry(
  name: string,
  column: string,
  key: unknown,
): Promise<JsonMap | undefined> {
  if (Number(key ?? 0) === 0) return {}
  const dictionary = await loadEntries(name)
  return dictionary?.items.findLast(({ extra }) => textOf(extra?.[column]) === textOf(key))?.extra
}

/** The company's account at the chosen bank goes into a field. One that isn't known stays as it is. */
export const accountOfBank = (target: string): FieldRule => ({
  async run({ field, item }, { fill }) {
    // One bank can have several: the row that was chosen tells which.
    if (item?.extra?.bankacco) return fill({ [target]: item.extra.bankacco })
    try {
      const account = await findEntry('DictBankAcco', 'bankid', item?.key ?? field.value)
      if (account) fill({ [target]: account.bankacco })
    } catch (error) {
      // That of the former bank would be worse than none.
      fill({ [target]: undefined })
      throw error
    }
  },
})
