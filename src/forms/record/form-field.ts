import { reactive } from 'vue'
import { formatNumberText, roundToPrecision } from '@/core/decimals'
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { splitMultiValue, type DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { PickOption } from '@/ui/sheets'
import type { AutoNumberField, NumberedRecord } from '../auto-numbers/auto-number-field'
import { findKeyOfCaption } from './caption-keys'
import { asConsequence, currentCause, type ValueLack, type ValueOrigin } from './causes'
import {
  convertFieldValue,
  formatFieldDateValue,
  readFieldValue,
  readTypedText,
} from '../fields/convert'
import type { FieldDefinition } from '../fields/definition'
import type { FieldValue } from '../fields/types'
import { standardValidators, type FieldValidator } from '../validators/field-validators'

const noValidators: readonly FieldValidator[] = []

/** What a field needs of the record that it belongs to. */
interface FieldRecord extends NumberedRecord {
  /** The values of its fields, by their names in lower case. */
  readonly data: JsonMap
  /** What was there before, for each field that got a value since the record was loaded. */
  readonly loadedValues: Map<string, FieldValue>
  readonly recordId: number
  readonly moduleId: number | undefined
  readonly isReadOnly: boolean
  /** Whether the value of a field, named in lower case, is kept from the user. */
  isSecret(dataKey: string): boolean
  /** Whether also those messages show that concern fields nobody has touched. */
  readonly showsMessages: boolean
  findFormField(name: string | undefined): FormField | undefined
  /** Tells whoever follows the record. */
  announceChange(change: NewValue): void
  /** The user has changed the field, and the `others` along with it. */
  notifyEditorChange(change: NewValue, others?: readonly FormField[]): void
}

/** A new value of a field, with the entry that was picked for it. */
export interface NewValue {
  field: FormField
  item?: DictionaryItem
  /** It was made in an older version of the record, and had its consequences there. */
  isCarried?: true
}

/** A field of one record. Its value stands in the data of the record. */
export class FormField {
  /** What is being typed, until the input is left. */
  private typedText: string | undefined
  private givenLink: FormField | undefined
  /** What the page has said of it, whatever its form says. */
  private readonly wanted: Partial<Record<'is_visible' | 'is_readonly' | 'required', boolean>> = {}

  /** Replaced, never changed: who remembers it can give it back. */
  origin: ValueOrigin = {}

  // What a page may want besides.
  validators: readonly FieldValidator[] = noValidators
  /** The choices of a field that offers a fixed few. */
  options: PickOption[] | undefined
  /** Limits what the dictionary offers where no other field does. */
  filterValue = ''
  importDetailId = 0
  itemFilter: ((item: DictionaryItem) => boolean) | undefined
  dictionaryItemProvider: (() => readonly DictionaryItem[]) | undefined
  /** The page's own way to choose, in place of the editor's. */
  openPicker: (() => void) | undefined
  /** Other fields, with the columns of the chosen entry that they take. */
  filledFields: Readonly<Record<string, string>> = {}
  /** A button beside the input, where a page has a second way to fill the field. */
  sideAction: { title: string; run: () => unknown } | undefined
  /** A CSS colour. */
  valueColor = ''
  /** Whether a search by this field looks for the very text. */
  strictMatch = false
  autoNumber: AutoNumberField | undefined

  constructor(
    readonly row: FieldRecord,
    /** Shared with the same field of other records. */
    public definition: FieldDefinition,
  ) {
    return reactive(this) as this
  }

  /** Nobody sees what is kept from him. */
  get is_visible() {
    const { wanted, definition, row } = this
    return (wanted.is_visible ?? definition.is_visible) && !row.isSecret(definition.dataKey)
  }

  set is_visible(value) {
    this.wanted.is_visible = value
  }

  get is_readonly() {
    const { wanted, definition, row, autoNumber } = this
    if (autoNumber?.isLocked) return true
    return wanted.is_readonly ?? (definition.is_readonly || row.isReadOnly)
  }

  set is_readonly(value) {
    this.wanted.is_readonly = value
  }

  get required() {
    return this.wanted.required ?? this.definition.required
  }

  set required(value) {
    this.wanted.required = value
  }

  /** The one whose change has led to the new value; missing where somebody has written that himself. */
  get cause() {
    return this.origin.cause
  }

  /** Whether something that follows from its value has not come: the same can then be chosen again. */
  get isIncomplete() {
    return !!this.origin.lack?.isIncomplete
  }

  set isIncomplete(isIncomplete) {
    this.noteLack({ isIncomplete })
  }

  /** Whether the record still holds what belongs to its former value: nobody can save that. Who goes back to that one can. */
  get isUnanswered() {
    const unanswered = this.origin.lack?.unanswered
    return !!unanswered && unanswered.value === this.value
  }

  set isUnanswered(isUnanswered) {
    this.noteLack({ unanswered: isUnanswered ? { value: this.value } : undefined })
  }

  /** Why the program could not fill it: told as long as it is empty. */
  get emptyReason() {
    return this.origin.lack?.emptyReason ?? ''
  }

  set emptyReason(emptyReason) {
    this.noteLack({ emptyReason })
  }

  get field_name() {
    return this.definition.field_name
  }

  get dict_name() {
    return this.definition.dict_name
  }

  get isFromDictionary() {
    return this.definition.isFromDictionary
  }

  get fieldType() {
    return this.definition.fieldType
  }

  get editorType() {
    return this.definition.editorType
  }

  get precision() {
    return this.definition.precision
  }

  get label() {
    return this.definition.label
  }

  /**
   * Takes the keys of what is chosen here, where this field keeps the captions. Forms call the key that belongs to a
   * name, such as "custid" to "custname", its parent.
   */
  get linkedField(): FormField | undefined {
    const { ownKey, definition } = this
    const isParent = ownKey?.definition.dataKey === definition.parent_field_name
    return this.givenLink ?? (isParent ? ownKey : undefined)
  }

  set linkedField(field) {
    this.givenLink = field
  }

  /** Changes the definition for this record, such as the dictionary that a field chooses from. */
  redefine(changes: Partial<FieldDefinition>) {
    this.definition = this.definition.with(changes)
  }

  /** Offers a fixed few, whatever the form says: it may name a dictionary for them, or call their numbers flags. */
  offer(options: PickOption[], editorType: 'etSelectKey' | 'etSelectValue' = 'etSelectKey') {
    const fieldType = this.fieldType === 'ftInt' ? 'ftInt' : 'ftString'
    this.redefine({ editorType, fieldType, dict_name: '' })
    this.options = options
  }

  get value(): FieldValue {
    return toFieldValue(this.row.data[this.definition.dataKey])
  }

  /** What the record held when it was opened or saved, or the default of a new one. */
  get loadedValue(): FieldValue {
    return this.assigned ? this.row.loadedValues.get(this.definition.dataKey) : this.value
  }

  /** Whether the user or the program has given it a value since. */
  get assigned() {
    return this.row.loadedValues.has(this.definition.dataKey)
  }

  /** Whether the user has had a hand in that. */
  get isChangedByUser() {
    return this.assigned && !!this.origin.isEntered
  }

  /** A value from the program: it is converted, counts as a change, and is announced. */
  setFormFieldValue(value: unknown) {
    this.assign(convertFieldValue(this.definition, value))
    this.row.announceChange({ field: this })
  }

  /** The same with the field of another version of the record: its value is right already, and keeps its origin. */
  takeOver({ value, typedText, row, origin: { isEntered, cause, lack } }: FormField) {
    this.assign(value)
    this.typedText = typedText
    const causeHere = cause?.row === row ? this.row.findFormField(cause.field_name) : cause
    this.origin = { isEntered, cause: causeHere, lack }
    this.row.announceChange({ field: this })
  }

  /** A value that follows from other fields, and does so anew when these change. */
  workOut(value: unknown) {
    this.assign(convertFieldValue(this.definition, value))
    this.origin = { ...this.origin, workedOut: { value: this.value } }
    this.row.announceChange({ field: this })
  }

  /** Whether its new value is nobody's own, but follows from other fields. */
  get isWorkedOut() {
    // What it came from may since have been worked out itself, and would no longer lead to it.
    return this.holdsResult && !this.cause?.holdsResult
  }

  /** It follows from nothing any more: what was worked out last stays, as if the user had written it. */
  keepResult() {
    this.origin = { ...this.origin, workedOut: undefined }
  }

  /** A value as a record has it: no change, and nobody is told. */
  setFieldValue(value: unknown) {
    this.keep(readFieldValue(this.definition, value))
  }

  applyDefaultValue() {
    const { default_value } = this.definition
    if (default_value && this.value === undefined) this.setFieldValue(default_value)
  }

  /** Where the choice depends on another field, the server sends the caption in place of the key. Answers whether it did. */
  findKeysOfCaptions() {
    const { value, dictionary } = this
    if (typeof value !== 'string' || !dictionary || !this.keepsKeys) return false
    const { parent, definition } = this
    // The form can lack that field. A name whose key is missing stays a name.
    const { dataKey, parent_field_name } = definition
    if (!parent && (!parent_field_name || dataKey.endsWith('name'))) return false
    const parents = splitMultiValue(parent?.keys ?? '').filter(Boolean)
    // Entries can be called by numbers, too. A column for numbers holds only keys, and so does what was written here.
    const holdsKeys = this.fieldType === 'ftInt' || this.row.isNew || this.assigned
    const keyOf = (text: string) =>
      holdsKeys && dictionary.findEntry(text) ? text : findKeyOfCaption(dictionary, text, parents)
    // A comma can just as well belong to a caption.
    const listed = dictionary.splitEntries(value, (text) => keyOf(text) !== undefined).map(keyOf)
    const isList = listed.every((key) => key !== undefined)
    this.row.data[dataKey] = isList ? listed.join(';') : joinParts(value.split(';'), keyOf)
    return this.value !== value
  }

  // What an editor shows.

  /** What the input shows: captions in place of keys, dates in their pattern. */
  get text(): string {
    if (this.typedText !== undefined) return this.typedText
    const { value, definition } = this
    if (value === undefined || value instanceof Uint8Array) return ''
    if (definition.isFromDictionary) return this.captions
    if (this.options) return this.chosenOption?.text ?? this.keys
    if (definition.fieldType === 'ftDateTime') return formatFieldDateValue(definition, value)
    if (typeof value !== 'number') return `${value}`
    const { precision } = definition
    return formatNumberText(precision ? roundToPrecision(value, precision) : value)
  }

  /** Whether the input is used right now, and the value may be half a word. */
  get isBeingTyped() {
    return this.typedText !== undefined
  }

  /** A choice is made in the field with the caption, and its data belong to that with the key. */
  private get isHeld() {
    return this.isUnanswered || !!this.linkedField?.isUnanswered
  }

  /** The first thing that is wrong with the input. Nobody can mend a read-only one. */
  get message(): string | undefined {
    if (this.is_readonly) return undefined
    if (this.isHeld) return translateKey('common.choose_again')
    if (this.emptyReason && !this.text) return this.emptyReason
    for (const validate of [...standardValidators(this), ...this.validators]) {
      const message = validate(this.text)
      if (message) return message
    }
    return undefined
  }

  /** The message once the user has been here, or has tried to save. Why the program has failed is told at once. */
  get shownMessage() {
    const { isChangedByUser, isHeld, emptyReason, row } = this
    const isDue = isChangedByUser || isHeld || emptyReason || row.showsMessages
    return isDue ? this.message : undefined
  }

  get dictionary() {
    const { dict_name } = this.definition
    return dict_name ? dictionaryCache().getCachedDictionary(dict_name) : undefined
  }

  /** Whether the value holds the keys of what is chosen, and not the captions. */
  get keepsKeys() {
    const { dictionary, linkedField } = this
    return !!dictionary?.savesKeys && !linkedField
  }

  /** What is chosen of the dictionary. */
  get selectedItems(): DictionaryItem[] {
    const { dictionary, companion, linkedField } = this
    // Where another field takes the keys, only they tell what is chosen.
    const isLinked = dictionary?.savesKeys && linkedField
    const kept = (isLinked || this).keys
    // What somebody has typed can hold a separator.
    const isOne = this.editorType === 'etDictInput'
    return dictionary?.findSelectedItems(kept, (companion ?? linkedField)?.keys, { isOne }) ?? []
  }

  /** The field whose value limits what the dictionary offers. A record and its id can both stand for it. */
  get parent(): FormField | undefined {
    const { parent_dict_field_name, parent_field_name } = this.definition
    const { linkedField } = this
    const parents = [parent_dict_field_name, parent_field_name]
      .flatMap((name) => this.row.findFormField(name) ?? [])
      .filter((field) => field !== linkedField)
    return parents.find(({ keys }) => keys) ?? parents.at(-1)
  }

  /** What the user has to choose first, if he sees it: the name of a record or the number of a product, not their keys. */
  get parentLabel(): string | undefined {
    const { parent, definition, row } = this
    const key = parent?.definition.dataKey
    const nameOfKey = key === 'productid' ? 'goodscode' : key?.replace(/id$/, 'name')
    const names = [definition.parent_field_name.replace(/^_/, ''), nameOfKey]
    const parents = [...names.map((name) => row.findFormField(name)), parent]
    return parents.find((field) => field?.is_visible)?.label
  }

  get parentFilter(): { required: boolean; value: string; multiValue: boolean } {
    const { parent } = this
    return {
      required: !!parent,
      value: parent ? parent.keys || parent.keysOfChoice : this.filterValue,
      multiValue: parent?.editorType === 'etDictMulti',
    }
  }

  // What the user does in an editor.

  /** Takes each keystroke. The value follows as far as the text is one. */
  enterText(text: string) {
    this.assign(readTypedText(this.definition, text))
    this.typedText = text
    this.announceEntry()
  }

  /** The input is left: it now shows what the field has understood. */
  finishInput() {
    if (!this.message) this.forgetTypedText()
  }

  forgetTypedText() {
    this.typedText = undefined
  }

  /** What it holds is the record's own from now on. */
  forgetEntry() {
    this.forgetTypedText()
    this.origin = { lack: this.origin.lack }
  }

  /** Takes what was chosen other than from a dictionary; undefined clears the field. */
  enterValue(value: FieldValue) {
    const [before, entered] = [this.value, value].map((one) =>
      convertFieldValue(this.definition, one),
    )
    // Who only looks at a long text or a date and confirms it has changed nothing.
    if (entered !== before || this.isBeingTyped || this.isIncomplete) this.take(entered)
  }

  /** Which of the fixed few the field holds. */
  get chosenOption(): PickOption | undefined {
    return this.options?.find((option) => this.valueOfOption(option) === `${this.value}`)
  }

  chooseOption(option: PickOption) {
    this.enterValue(this.valueOfOption(option))
  }

  /** Takes the chosen entries of the dictionary; none clear the field. */
  applyDictionarySelection(items: readonly DictionaryItem[]) {
    const keys = items.map(({ key }) => key).join(';')
    const captions = items.map(({ value }) => value).join(';')
    const kept = this.keepsKeys ? keys : captions
    const others = this.keyFields
    const isSame = kept === this.keys && keys === this.chosenKeys
    const isIncomplete = [this, ...others].some((field) => field.isIncomplete)
    if (isSame && !isIncomplete) return this.fillLacking(items[0])
    this.assign(kept || undefined)
    for (const field of others) field.assign(convertFieldValue(field.definition, keys))
    this.announceEntry(items[0], others)
  }

  /** Whoever has written its name, such as an import, may not have known what else belongs to the entry. */
  private fillLacking(item: DictionaryItem | undefined) {
    for (const [name, column] of Object.entries(this.filledFields)) {
      const field = this.row.findFormField(name)
      const value = item?.extra?.[column]
      if (value && field && !field.text) {
        asConsequence(this, () => field.setFormFieldValue(value))
      }
    }
  }

  toggleStrictMatch() {
    this.strictMatch = !this.strictMatch
  }

  clearInput() {
    if (this.isFromDictionary) this.applyDictionarySelection([])
    else this.take(undefined)
  }

  /** What was chosen depended on another field, which has changed. Answers the fields that are empty now. */
  dropSelection(): FormField[] {
    const filled = [this, ...this.keyFields].filter(({ value }) => value !== undefined)
    for (const field of filled) field.assign(undefined)
    return filled
  }

  private get holdsResult() {
    const { assigned, origin, value } = this
    return assigned && !!origin.workedOut && origin.workedOut.value === value
  }

  private noteLack(lack: ValueLack) {
    this.origin = { ...this.origin, lack: { ...this.origin.lack, ...lack } }
  }

  private take(value: FieldValue) {
    this.assign(value)
    this.announceEntry()
  }

  private announceEntry(item?: DictionaryItem, others?: readonly FormField[]) {
    this.origin = { ...this.origin, isEntered: true }
    this.row.notifyEditorChange({ field: this, item }, others)
  }

  private valueOfOption({ key, text }: PickOption) {
    return this.editorType === 'etSelectValue' ? text : key
  }

  /** Keeps the keys where this field keeps the captions of records. */
  private get companion(): FormField | undefined {
    return this.row.findFormField(`_${this.field_name}`)
  }

  /** The key of the record that a name stands for, such as "custid" to "custname". */
  private get ownKey(): FormField | undefined {
    const { dataKey } = this.definition
    return dataKey.endsWith('name')
      ? this.row.findFormField(dataKey.replace(/name$/, 'id'))
      : undefined
  }

  /** The fields that take the keys of what is chosen here. Some forms keep that of a record twice. */
  get keyFields(): FormField[] {
    const { companion, linkedField, ownKey } = this
    return [companion, linkedField, companion && ownKey].filter((field) => field !== undefined)
  }

  /** What is chosen, as text. */
  private get keys(): string {
    const { value, dictionary } = this
    if (value === undefined || value instanceof Uint8Array) return ''
    const text = `${value}`
    if (text !== '0' || this.fieldType !== 'ftInt') return text
    // Whole numbers are 0 from the start, and that is the key of hardly any entry.
    return dictionary?.findEntry(text) ? text : ''
  }

  /** Those in the field that this one is the companion of. A default value stands only there. */
  private get keysOfChoice(): string {
    const { dataKey } = this.definition
    const choice = dataKey.startsWith('_') ? this.row.findFormField(dataKey.slice(1)) : undefined
    return choice?.keepsKeys ? choice.keys : ''
  }

  /** Those of what is chosen, as far as the record has them: a caption alone can stand for several entries. */
  private get chosenKeys(): string {
    const { companion, linkedField, selectedItems } = this
    const holder = this.keepsKeys ? this : (companion ?? linkedField)
    return holder?.keys ?? selectedItems.map(({ key }) => key).join(';')
  }

  private keep(value: FieldValue) {
    const { dataKey } = this.definition
    this.row.data[dataKey] = value
    this.row.loadedValues.delete(dataKey)
    this.typedText = undefined
  }

  private assign(value: FieldValue) {
    const { dataKey } = this.definition
    if (!this.assigned) this.row.loadedValues.set(dataKey, this.value)
    this.row.data[dataKey] = value
    this.typedText = undefined
    const cause = currentCause()
    const { emptyReason, origin } = this
    const { isEntered } = origin
    this.origin = { isEntered, cause: cause === this ? undefined : cause, lack: { emptyReason } }
    this.autoNumber?.forgetAllocation()
  }

  private get captions(): string {
    const { keys, dictionary, linkedField } = this
    return (linkedField ? undefined : dictionary?.captionsOf(keys)) ?? keys
  }
}

/** Puts something else in place of the parts that have it. */
function joinParts(parts: readonly string[], replacementOf: (part: string) => string | undefined) {
  return parts.map((part) => replacementOf(part) ?? part).join(';')
}

function toFieldValue(value: unknown): FieldValue {
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') {
    return value
  }
  return value instanceof Uint8Array ? value : undefined
}
