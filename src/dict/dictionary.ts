import { markRaw, shallowReactive } from 'vue'
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { equalsIgnoringCase } from '@/core/text'
import { localizeServerText } from '@/core/translations'
import { dictionaryKind } from './dictionary-kinds'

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
  /** Whether the items carry their whole rows. Those that the server searches always do. */
  isFull: boolean
  /** Whether there are newer rows than these. */
  isOutdated = false

  constructor(row: JsonMap) {
    this.dict_name = textOf(row.dict_name)
    this.key_field = textOf(row.key_field)
    this.value_field = textOf(row.value_field)
    this.filter_field = textOf(row.filter_field)
    this.edit_num = Number(row.edit_num ?? 0)
    const { searchedBy, keepsKeys } = dictionaryKind(this.dict_name)
    this.usesSystemNumbers = isTrue(row.use_sysNo) && searchedBy !== 'app'
    this.savesKeys = !!keepsKeys || (isTrue(row.save_mode) && !this.usesSystemNumbers)
    this.isFull = this.usesSystemNumbers
    return shallowReactive(this)
  }

  /** Whether its entries belong to one another. */
  get isTree() {
    return /parent/i.test(this.filter_field)
  }

  setItems(items: DictionaryItem[]) {
    this.items = markRaw(items)
  }

  /** The items still serve, but their whole rows have to come anew. */
  forgetRows() {
    this.isFull = this.usesSystemNumbers
  }

  getDictionaryValueByKey(key: string) {
    return this.findByKey(key)?.value
  }

  getDictionaryKeyByValue(value: string) {
    return indexOf(this.items).byValue.get(value)?.key
  }

  /**
   * The entries that a record's text stands for. What the dictionary lacks stays as the record has it. A record can keep
   * the keys beside the captions: only they tell who is meant where two are called the same, or one has another name now.
   * `isOne`: the text is a single choice, whatever stands in it.
   */
  findSelectedItems(text: string, keys = '', { isOne = false } = {}): DictionaryItem[] {
    if (!text) return []
    const parts = isOne ? [text] : this.splitEntries(text)
    const holdsKeys = this.savesKeys && parts.some((part) => this.findEntry(part))
    if ((this.usesSystemNumbers && !this.savesKeys) || (keys && !holdsKeys)) {
      const ownKeys = splitMultiValue(keys)
      // Captions that are unknown here can be joined by "," as well: no key may be left over.
      const captions = parts.length < ownKeys.length ? splitMultiValue(text) : parts
      return pairCaptionsWithKeys(captions, ownKeys, separatorOf(text))
    }
    return parts.map(
      (part) =>
        this.findEntry(part) ?? { key: this.savesKeys ? part : '', value: part, filter: '' },
    )
  }

  /** What a user reads of a record's text. What the dictionary lacks shows as the record has it. */
  captionsOf(text: string): string {
    if (!this.savesKeys) return text
    // Numbers are 0 from the start, and -1 where a choice was taken back: hardly any entry has such a key.
    if (['0', '-1'].includes(text) && !this.findEntry(text)) return ''
    return this.findSelectedItems(text)
      .map(({ value }) => value)
      .join(';')
  }

  /** The entry that a record means by a key, or by a caption if it keeps those. */
  findEntry(text: string): DictionaryItem | undefined {
    return this.savesKeys ? this.findByKey(text) : indexOf(this.items).byValue.get(text)
  }

  private findByKey(key: string) {
    const found = indexOf(this.items).byKey.get(key)
    if (found || !key || !dictionaryKind(this.dict_name).ignoresCase) return found
    return this.items.find((item) => equalsIgnoringCase(item.key, key))
  }

  /**
   * The keys or captions in a text that joins them by ";" or ",", some also behind the last one. A caption may well hold one
   * of the two itself.
   */
  splitEntries(text: string, isEntry = (part: string) => !!this.findEntry(part)): string[] {
    const entries = splitKnown(text, ';', isEntry).flatMap((part) => {
      const parts = isEntry(part) ? [] : splitKnown(part, ',', isEntry)
      return parts.some(isEntry) ? parts : [part]
    })
    return entries.filter(Boolean)
  }

  /** Takes up an entry that is younger than what is held here. */
  addItem(item: DictionaryItem) {
    if (!indexOf(this.items).byKey.has(item.key)) this.setItems([...this.items, item])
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

/** What a user reads of one or several captions. */
export function toShownCaptions(dictionaryName: string, captions: string) {
  const { hasCodes, isOfSystem } = dictionaryKind(dictionaryName)
  const names = hasCodes ? captions.replaceAll(/(^|;)[^;|]*\|/g, '$1') : captions
  return isOfSystem ? names.split(';').map(localizeServerText).join(';') : names
}

/** The parts of a text that holds several keys or values. */
export function splitMultiValue(text: string) {
  return text.split(separatorOf(text))
}

const separatorOf = (text: string) => (text.includes(';') ? ';' : ',')

/** More separators than these are in no key and no caption. */
const MAX_SEPARATORS = 4

function splitKnown(text: string, separator: string, isEntry: (part: string) => boolean) {
  const pieces = text.split(separator)
  const parts: string[] = []
  while (pieces.length) {
    let count = Math.min(pieces.length, MAX_SEPARATORS + 1)
    while (count > 1 && !isEntry(pieces.slice(0, count).join(separator))) count -= 1
    parts.push(pieces.splice(0, count).join(separator))
  }
  return parts
}

/** Where there are more pieces than keys, a caption holds the separator. */
function pairCaptionsWithKeys(
  pieces: string[],
  keys: string[],
  separator: string,
): DictionaryItem[] {
  const count = keys.some(Boolean) ? Math.min(keys.length, pieces.length) : pieces.length
  const captions = [...pieces.slice(0, count - 1), pieces.slice(count - 1).join(separator)]
  return captions
    .map((value, index) => ({ key: keys[index] ?? '', value, filter: '' }))
    .filter(({ key, value }) => key || value)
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
