import { formatNumberText, roundToPrecision } from '@/core/decimals'
import type { JsonMap } from '@/core/json'
import { translateServerText } from '@/core/translations'
import { splitMultiValue, type DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { PickOption } from '@/ui/sheets'
import type { AutoNumberField } from '../auto-numbers/auto-number-field'
import type { FormSetField } from '../layouts/form-layout'
import type { RecordRowModel } from '../record-row/record-row-model'
import { convertFieldValue, formatFieldDateValue, readFieldValue } from './convert'
import { FieldDefinition } from './definition'
import { parseNumberText } from './numbers'
import type { FieldDataType, FieldValue } from './types'
import { standardValidators, type FieldValidator } from './validation'

/** A field with its value while a record is shown or edited. */
export class FormField extends FieldDefinition {
  /** What the record held when it was opened, or the default of a new one. */
  initialValue: FieldValue
  /** Whether the user or the program has given it a value since. */
  assigned = false
  private assignedValue: FieldValue
  /** What is being typed, until the input is left. */
  private typedText: string | undefined

  // What a page may add to the definition.
  validators: FieldValidator[] = []
  /** The choices of a field that offers a fixed few. */
  options: PickOption[] | undefined
  /** Takes the keys of what is chosen here, where this field keeps the captions. */
  linkedField: FormField | undefined
  /** Limits what the dictionary offers where no other field does. */
  filterValue = ''
  importDetailId = 0
  itemFilter: ((item: DictionaryItem) => boolean) | undefined
  itemProvider: (() => readonly DictionaryItem[]) | undefined
  /** The page's own way to choose, in place of the editor's. */
  openPicker: (() => void) | undefined
  /** A CSS colour. */
  valueColor = ''
  /** Whether a search by this field looks for the very text. */
  strictMatch = false
  autoNumber: AutoNumberField | undefined

  constructor(
    definition: JsonMap,
    readonly row?: RecordRowModel,
  ) {
    super(definition)
  }

  get value(): FieldValue {
    return this.assigned ? this.assignedValue : this.initialValue
  }

  /** A value from the program: it is converted, counts as a change, and is announced. */
  setFormFieldValue(value: unknown) {
    this.assign(convertFieldValue(this, value))
    this.row?.announceChange({ field: this })
  }

  /** A value as a record has it: no change, and nobody is told. */
  setFieldValue(value: unknown) {
    this.initialValue = this.readRecordValue(value)
    this.assignedValue = this.initialValue
    this.typedText = undefined
  }

  applyDefaultValue() {
    if (this.default_value && this.initialValue === undefined) {
      this.initialValue = this.readRecordValue(this.default_value)
    }
  }

  /** Shows the field as the layout wants it. */
  applyLayout(entry: FormSetField) {
    this.field_caption = entry.field_caption || this.field_caption
    this.required = entry.is_must_input
    this.is_readonly ||= entry.is_read_only
  }

  // What an editor shows.

  /** The caption in the language in use, with the unit of percentages. */
  get label() {
    const unit = this.fieldType === 'ftFloat' ? units[this.dataType] : undefined
    return translateServerText(this.field_caption) + (unit ?? '')
  }

  /** What the input shows: captions in place of keys, dates in their pattern. */
  get text(): string {
    if (this.typedText !== undefined) return this.typedText
    const { value } = this
    if (value === undefined || value instanceof Uint8Array) return ''
    if (this.isFromDictionary) return this.captionsOf(`${value}`)
    if (this.options) return this.options.find(({ key }) => key === `${value}`)?.text ?? `${value}`
    if (this.fieldType === 'ftDateTime') return formatFieldDateValue(this, value)
    if (typeof value !== 'number') return `${value}`
    const isDecimal = this.fieldType === 'ftFloat'
    return formatNumberText(isDecimal ? roundToPrecision(value, this.precision) : value)
  }

  /** The first thing that is wrong with the input. Nobody can mend a read-only one. */
  get message(): string | undefined {
    if (this.is_readonly) return undefined
    for (const validate of [...standardValidators(this), ...this.validators]) {
      const message = validate(this.text)
      if (message) return message
    }
    return undefined
  }

  /** The message once the user has been here, or has tried to save. */
  get shownMessage() {
    return this.assigned || this.row?.showsMessages ? this.message : undefined
  }

  get dictionary() {
    return this.dict_name ? dictionaryCache.getCachedDictionary(this.dict_name) : undefined
  }

  /** What is chosen of the dictionary. */
  get selectedItems(): DictionaryItem[] {
    const { dictionary, companion, linkedField } = this
    // Where another field takes the keys, only they tell what is chosen.
    const isLinked = dictionary?.savesKeys && !dictionary.usesSystemNumbers && linkedField
    const kept = keysOf(isLinked || this)
    return dictionary?.findSelectedItems(kept, keysOf(companion ?? linkedField)) ?? []
  }

  /** What the dictionary offers depends on it. */
  get parentFilter(): { required: boolean; value: string; multiValue: boolean } {
    const parent = this.row?.findFormField(this.parent_field_name)
    // 0 is the key of no record.
    const parentKeys = parent?.value === 0 ? '' : keysOf(parent)
    return {
      required: !!parent,
      value: parent ? parentKeys : this.filterValue,
      multiValue: parent?.editorType === 'etDictMulti',
    }
  }

  // What the user does in an editor.

  /** Takes each keystroke. The value follows as far as the text is one. */
  enterText(text: string) {
    const isNumber = !this.isFromDictionary && ['ftInt', 'ftFloat'].includes(this.fieldType)
    this.assign(convertFieldValue(this, isNumber ? parseNumberText(text) : text))
    this.typedText = text
    this.row?.takeUserChange({ field: this })
  }

  /** The input is left: it now shows what the field has understood. */
  finishInput() {
    if (!this.message) this.typedText = undefined
  }

  /** Takes what was chosen other than from a dictionary; undefined clears the field. */
  enterValue(value: FieldValue) {
    this.assign(convertFieldValue(this, value))
    this.row?.takeUserChange({ field: this })
  }

  chooseOption({ key, text }: PickOption) {
    this.enterValue(this.editorType === 'etSelectValue' ? text : key)
  }

  /** Takes the chosen entries of the dictionary; none clear the field. */
  applyDictionarySelection(items: readonly DictionaryItem[]) {
    const keys = items.map(({ key }) => key).join(';')
    const captions = items.map(({ value }) => value).join(';')
    const kept = this.keepsKeys ? keys : captions
    const { companion, linkedField } = this
    if (kept === keysOf(this) && (!companion || keys === keysOf(companion))) return
    this.assign(kept || undefined)
    companion?.setFormFieldValue(keys)
    linkedField?.setFormFieldValue(keys)
    this.row?.takeUserChange({ field: this, item: items[0] })
  }

  toggleStrictMatch() {
    this.strictMatch = !this.strictMatch
  }

  clearInput() {
    if (this.isFromDictionary) this.applyDictionarySelection([])
    else this.enterValue(undefined)
  }

  /** What was chosen depended on another field, which has changed. */
  dropSelection() {
    if (this.value === undefined) return
    this.setFormFieldValue(undefined)
    this.companion?.setFormFieldValue(undefined)
    this.linkedField?.setFormFieldValue(undefined)
  }

  /** Keeps the keys where this field keeps the captions of records. */
  private get companion(): FormField | undefined {
    return this.row?.findFormField(`_${this.field_name}`)
  }

  private get keepsKeys() {
    const { dictionary, linkedField } = this
    return !!dictionary?.savesKeys && !dictionary.usesSystemNumbers && !linkedField
  }

  private assign(value: FieldValue) {
    this.assignedValue = value
    this.assigned = true
    this.typedText = undefined
    if (this.row) this.row.data[this.field_name] = value
    this.autoNumber?.forgetAllocation()
  }

  private readRecordValue(value: unknown): FieldValue {
    const kept = readFieldValue(this, value)
    // Where the choice depends on another field, the server sends the caption in place of the key.
    if (typeof kept !== 'string' || !this.parent_field_name || !this.keepsKeys) return kept
    return this.replaceParts(kept, (part) => this.dictionary?.getDictionaryKeyByValue(part))
  }

  private captionsOf(keys: string) {
    const { dictionary } = this
    if (!this.keepsKeys) return keys
    return this.replaceParts(keys, (part) => dictionary?.getDictionaryValueByKey(part))
  }

  /** Puts something else in place of the parts that have it. */
  private replaceParts(text: string, replacementOf: (part: string) => string | undefined) {
    const parts = this.editorType === 'etDictMulti' ? splitMultiValue(text) : text.split(';')
    return parts.map((part) => replacementOf(part) ?? part).join(';')
  }
}

const units: Partial<Record<FieldDataType, string>> = { dtPercentage: '(%)', dtThousandth: '(‰)' }

function keysOf(field: FormField | undefined) {
  const value = field?.value
  return value === undefined || value instanceof Uint8Array ? '' : `${value}`
}
