import { markRaw, shallowReactive } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'

export interface DictionaryItem {
  /** What a record stores. */
  key: string
  /** What a user reads. */
  value: string
  /** What the entry belongs to, such as the country of a port. */
  filter: string
  /** The server's whole row, its keys in lower case. */
  extra?: JsonMap
}

/** A named code list of the server. */
export class DictionaryDefinition {
  readonly dict_name: string
  /** The names of the columns in full rows. */
  readonly key_field: string
  readonly value_field: string
  readonly filter_field: string
  /** The version of its entries. */
  readonly edit_num: number
  /** Whether fields keep the keys of their entries; otherwise they keep what is shown. */
  readonly savesKeys: boolean
  /** Whether it is too long to be held: the server searches it page by page. */
  readonly usesSystemNumbers: boolean
  /** Replaced as a whole; never made reactive itself, for it may be long. */
  items: readonly DictionaryItem[] = []
  /** Whether the items carry their whole rows. */
  isFull = false

  constructor(row: JsonMap) {
    this.dict_name = textOf(row.dict_name)
    this.key_field = textOf(row.key_field)
    this.value_field = textOf(row.value_field)
    this.filter_field = textOf(row.filter_field)
    this.edit_num = Number(row.edit_num ?? 0)
    this.savesKeys = textOf(row.save_mode) === '1'
    // Brands are few enough to be held, whatever their definition says.
    this.usesSystemNumbers =
      textOf(row.use_sysNo) === '1' && !equalsIgnoringCase(this.dict_name, 'DictTradeMark')
    return shallowReactive(this)
  }

  setItems(items: DictionaryItem[]) {
    this.items = markRaw(items)
  }

  getDictionaryValueByKey(key: string) {
    return indexOf(this.items).byKey.get(key)?.value
  }

  getDictionaryKeyByValue(value: string) {
    return indexOf(this.items).byValue.get(value)?.key
  }

  /**
   * The entries that a record's text stands for. Those of a dictionary that is not held here are made up of what the
   * record keeps: their captions, and their keys if it has them.
   */
  findSelectedItems(text: string, keys = ''): DictionaryItem[] {
    if (!text) return []
    if (this.usesSystemNumbers) {
      const ids = keys.split(';')
      return text.split(';').map((value, index) => ({ key: ids[index] ?? '', value, filter: '' }))
    }
    const index = indexOf(this.items)
    const found = this.savesKeys ? index.byKey : index.byValue
    return splitMultiValue(text).flatMap((part) => found.get(part) ?? [])
  }

  /** The entries that belong to the value, or to one of several; all of them without a value. */
  filterDictionaryItems(filterValue = '', { multiValue = false } = {}): readonly DictionaryItem[] {
    if (!filterValue) return this.items
    const wanted = filterValue.toLowerCase()
    const parts = new Set(multiValue ? wanted.split(';') : [wanted])
    return [...parts].flatMap((part) =>
      this.items.filter(({ filter }) => filter.toLowerCase() === part),
    )
  }
}

/** The parts of a text that holds several keys or values. */
export function splitMultiValue(text: string) {
  return text.split(text.includes(';') ? ';' : ',')
}

interface ItemIndex {
  byKey: Map<string, DictionaryItem>
  byValue: Map<string, DictionaryItem>
}

const indexes = new WeakMap<readonly DictionaryItem[], ItemIndex>()

function indexOf(items: readonly DictionaryItem[]): ItemIndex {
  const known = indexes.get(items)
  if (known) return known
  // The first of several entries with one key counts, and so it is put in last.
  const reversed = items.toReversed()
  const index = {
    byKey: new Map(reversed.map((item) => [item.key, item])),
    byValue: new Map(reversed.map((item) => [item.value, item])),
  }
  indexes.set(items, index)
  return index
}
