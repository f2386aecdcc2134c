import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { FieldRule } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/** Gets what follows from a choice before there is one: without a connection that of the former one would stay. */
export function prepareEntries(name: string) {
  void dictionaryCache().loadDictionary(name, { withRows: true }).catch(debugLog)
}

/**
 * The chosen entry of a dictionary, by the column with its key: empty without a choice, or if the server hasn't told what
 * belongs to it; undefined if it is not there.
 */
export async function findEntry(
  name: string,
  column: string,
  key: unknown,
): Promise<JsonMap | undefined> {
  // A choice that was taken back can be -1.
  if (Number(key ?? 0) <= 0) return {}
  const dictionary = await dictionaryCache().loadDictionary(name, { withRows: true })
  if (dictionary && !dictionary.isFull) return {}
  return dictionary?.items.findLast(({ extra }) => textOf(extra?.[column]) === textOf(key))?.extra
}

/**
 * Lets fields follow a chosen entry. One that isn't known changes nothing; if it is not to be had, `take` gets an empty one:
 * what belongs to the former choice would be worse than none.
 */
export async function followEntry(
  finding: ReturnType<typeof findEntry>,
  take: (entry: JsonMap) => void,
) {
  const entry = await finding.catch((error: unknown) => {
    take({})
    throw error
  })
  if (entry) take(entry)
}

/**
 * What has not come for a choice is asked for once more before a save, unless somebody has written it himself. `texts`:
 * where it goes, by the fields in which one chooses; empty where that is no single text.
 */
export function askAgainBeforeSave(row: RecordRowModel, texts: Readonly<Record<string, string>>) {
  row.addRowHook('finished', () => {
    for (const field of row.fields.filter(({ isIncomplete }) => isIncomplete)) {
      const text = texts[field.definition.dataKey]
      const isOpen = text !== undefined && !row.findFormField(text)?.value
      if (isOpen) field.setFormFieldValue(field.value)
    }
    return true
  })
}

/** The company's account at the chosen bank goes into a field. */
export const accountOfBank = (target: string): FieldRule => ({
  async run({ field, item }, { fill }) {
    // One bank can have several: the row that was chosen tells which.
    if (item?.extra?.bankacco) return fill({ [target]: item.extra.bankacco })
    const bank = findEntry('DictBankAcco', 'bankid', item?.key ?? field.value)
    await followEntry(bank, ({ bankacco }) => fill({ [target]: bankacco }))
  },
})
