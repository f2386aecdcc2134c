import { markRaw, reactive, shallowReactive, toRaw } from 'vue'
import type { JsonMap } from '@/core/json'
import { debugLog, logMessage } from '@/core/log'
import { RequestError } from '@/core/requests'
import { Model } from '@/core/model'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { AutoNumberField } from '../auto-numbers/auto-number-field'
import { asConsequence } from './causes'
import { editorKindOf } from '../fields/editor-kind'
import type { FieldDefinition } from '../fields/definition'
import { readFieldValue } from '../fields/convert'
import { arrangeFields, type FormFields } from './form-fields'
import { FormField, type NewValue } from './form-field'
import type { FieldValue } from '../fields/types'
import type { FormSetField } from '../layouts/form-layout'

export interface FieldChange extends NewValue {
  row: RecordRowModel
}

/**
 * `loaded`: the fields are new; `defaults`: a new record got its defaults; `finished`: nothing that was typed is half a
 * word any more; `beforeSave`: false stops the save.
 */
type RowHookKind = 'loaded' | 'defaults' | 'finished' | 'beforeSave'
type RowHook = (row: RecordRowModel) => boolean | Promise<boolean>

export interface FormContent {
  definitions: readonly FieldDefinition[]
  /** Which fields show, in this order, and how. */
  layout?: readonly FormSetField[]
  data?: JsonMap
  readOnly?: boolean
  /** The module whose records these are, for choices that differ between modules. */
  moduleId?: number
  /** Whether a value is kept from the user: the field, its name in lower case, then doesn't show. */
  isSecret?: (dataKey: string, data: JsonMap) => boolean
}

/** One record while it is shown or edited: the head of a bill or a row of its details. */
export class RecordRowModel extends Model {
  /**
   * The record, its keys in lower case: the values of the fields, and what else the server sent. Editors, cards, tables
   * and formulas all read them here.
   */
  data: JsonMap = shallowReactive<JsonMap>({})
  /** The record as it came, to tell later what others have done to it. */
  received: Readonly<JsonMap> = {}
  /** What was there before, for each field that got a value since the record was loaded. */
  readonly loadedValues: Map<string, FieldValue> = shallowReactive(new Map())
  owner: RecordRowModel | undefined
  /** Whether the server does not have the record as it was put in, even if nobody touches its fields. */
  isUnsaved = false
  /** Whether a save has sent it without an answer, so that the server may have it. */
  mayBeStored = false
  /** Whether it holds what another record does, and lacks only the numbers that each has of its own. */
  isCopy = false
  /** Whether also those messages show that concern fields nobody has touched. */
  showsMessages = false
  moduleId: number | undefined
  /** Whether nobody may change any field. */
  isReadOnly = false
  private form: FormFields = arrangeFields([])
  private secrecy: FormContent['isSecret']
  /** The fields in which the server has sent captions, and the keys of these stand by now. */
  private readonly keyed = markRaw(new Set<string>())
  /** By their places. Of most records in a table nobody ever asks for more than a few. */
  private madeFields: FormField[] = markRaw([])
  private readonly hooks: Record<RowHookKind, RowHook[]> = markRaw({
    loaded: [],
    defaults: [],
    finished: [],
    beforeSave: [],
  })
  private readonly coming = markRaw(new Set<Promise<unknown>>())
  /** What rules know of the record beside its data: each answers what takes that back to where it is now. */
  readonly memories = markRaw(new Set<() => () => void>())
  private readonly changeListeners = markRaw(new Set<(change: FieldChange) => void>())

  constructor(
    /** Above 0 a stored record, below 0 a new one. */
    readonly recordId: number,
    readonly formId: number,
  ) {
    super()
  }

  get isNew() {
    return this.recordId <= 0
  }

  get fields(): FormField[] {
    return this.form.definitions.map((_, place) => this.fieldAt(place))
  }

  /** Whether there is something to save. */
  get isModified() {
    return this.isUnsaved || this.loadedValues.size > 0
  }

  /** Makes the fields anew. */
  rebuildFormFields(content: FormContent) {
    const { definitions, layout, data, readOnly = false, moduleId, isSecret } = content
    if (!definitions.length) void logMessage(`form ${this.formId} has no fields`)
    this.form = arrangeFields(definitions, layout)
    this.madeFields = markRaw([])
    this.isReadOnly = readOnly
    this.moduleId = moduleId
    this.secrecy = isSecret
    this.replaceFormData(data)
    this.startAutoNumbers()
    this.runRowHooks('loaded').catch((error) => debugLog('loaded hook: ', error))
  }

  /** Shows the fields as another form of the record has them, as far as that one does. */
  wearForm({ definitions, layout }: Pick<FormContent, 'definitions' | 'layout'>) {
    for (const look of arrangeFields(definitions, layout).definitions) {
      const { dataKey, field_caption, required, is_readonly, is_visible } = look
      const field = is_visible ? this.findFormField(dataKey) : undefined
      field?.redefine({ field_caption, required, is_readonly, is_visible })
    }
  }

  /** Takes up the record as the server has it now: nothing counts as changed. Fields that it lacks keep their values. */
  applyFormData(data: JsonMap = {}) {
    this.received = data
    const record = this.readRecord(data)
    this.data = shallowReactive(record)
    if (this.isModified) this.forgetChanges()
    this.findKeysOfCaptions()
  }

  /** The same with all of the record: what it lacks is empty now. */
  replaceFormData(data?: JsonMap) {
    this.data = {}
    this.applyFormData(data)
  }

  /** In any letter case. */
  findFormField(name: string | undefined): FormField | undefined {
    const place = name ? this.form.places.get(name.toLowerCase()) : undefined
    return place === undefined ? undefined : this.fieldAt(place)
  }

  isSecret(dataKey: string) {
    return !!this.secrecy?.(dataKey, this.data)
  }

  attachRowToOwner(owner: RecordRowModel) {
    this.owner = owner
  }

  /** Answers a function that removes the hook. */
  addRowHook(kind: RowHookKind, hook: RowHook) {
    const hooks = this.hooks[kind]
    hooks.push(hook)
    return () => {
      const index = hooks.indexOf(hook)
      if (index >= 0) hooks.splice(index, 1)
    }
  }

  /** What follows from a choice may come late: the record is not saved without it. */
  saveAfter(work: Promise<unknown>) {
    this.coming.add(work)
    const end = () => void this.coming.delete(work)
    work.then(end, end)
  }

  /** Whether something that follows from a choice is still to come. */
  get isWaiting() {
    return this.coming.size > 0
  }

  /** Waits until all that follows from former choices has come. */
  async settle() {
    while (this.coming.size) await Promise.allSettled(this.coming)
  }

  /** The user is done with the record: all comes that follows from what he has written. Answers whether none of it failed. */
  async finish() {
    const lacking = () => this.madeFields.filter((field) => field.isIncomplete)
    const known = lacking()
    await this.runRowHooks('finished')
    await this.settle()
    return lacking().every((field) => known.includes(field))
  }

  /** Prepares a new record. What a copy lacks was meant to be empty. */
  async applyDefaultValues() {
    for (const { default_value, dataKey } of this.isCopy ? [] : this.definitions) {
      if (default_value) this.findFormField(dataKey)?.applyDefaultValue()
    }
    for (const autoNumber of this.autoNumbers) await autoNumber.previewAutoNumber()
    if (!this.isCopy) await this.runRowHooks('defaults')
  }

  /** Answers whether the record may be saved. */
  async runBeforeSaveHooks() {
    await this.finish()
    // Captions that the server has sent would be stored in place of their keys.
    const failure = this.lacksKeys && (await this.fetchDictionaries())
    if (failure instanceof RequestError && failure.isLost) throw failure
    // Their dictionaries may have come for another record.
    this.findKeysOfCaptions(this.dependentChoices.map(({ dataKey }) => dataKey))
    for (const autoNumber of this.autoNumbers) await autoNumber.fixAutoNumberBeforeSave()
    return this.runRowHooks('beforeSave')
  }

  /** What comes from another record has captions where that one does. Only now is known what they depend on. */
  findKeysOfImported(filled: readonly FormField[]) {
    for (const key of this.form.dependents) {
      const field = this.findFormField(key)
      if (field && filled.includes(field) && field.findKeysOfCaptions()) {
        this.announceChange({ field })
      }
    }
  }

  /** Answers whether the fields can now show captions. */
  async loadRowDictionaries() {
    return !(await this.fetchDictionaries())
  }

  /** Answers why some have not come. */
  private async fetchDictionaries(): Promise<unknown> {
    const dictionaries = dictionaryCache()
    const late = this.definitions.filter(
      ({ dict_name }) => dict_name && !dictionaries.getCachedDictionary(dict_name),
    )
    try {
      if (late.length) await dictionaries.loadDictionaries(late.map(({ dict_name }) => dict_name))
    } catch (error) {
      debugLog('loadRowDictionaries: ', error)
      return error
    }
    this.findKeysOfCaptions(late.map(({ dataKey }) => dataKey))
    return undefined
  }

  /** Whether it holds choices that depend on others, and whose dictionaries are not there. */
  private get lacksKeys() {
    const dictionaries = dictionaryCache()
    return this.dependentChoices.some(
      ({ dataKey, dict_name }) =>
        this.data[dataKey] && !dictionaries.getCachedDictionary(dict_name),
    )
  }

  /** The choices that depend on others, also where a page has made them so. */
  private get dependentChoices() {
    return this.definitions.filter(
      ({ dict_name, parent_field_name, parent_dict_field_name }) =>
        dict_name && (parent_field_name || parent_dict_field_name),
    )
  }

  /** The first field that the user has to mend; from now on all of them say so. */
  findInvalidField() {
    this.showsMessages = true
    return this.fields.find((field) => editorKindOf(field) && field.message)
  }

  /** Tells of each change at once, within the assignment. Answers a function that ends it. */
  onFieldChange(listener: (change: FieldChange) => void) {
    this.changeListeners.add(listener)
    return () => void this.changeListeners.delete(listener)
  }

  announceChange(change: NewValue) {
    for (const listener of this.changeListeners) {
      try {
        asConsequence(change.field, () => listener({ ...change, row: this }))
      } catch (error) {
        // One rule that fails keeps neither the others from running nor the user from typing.
        debugLog(`change of ${change.field.field_name}: `, error)
      }
    }
  }

  /**
   * What was chosen for the former value has lost its sense, step by step down. It goes before anybody hears of the
   * change, so that what the listeners fill in stays. The `others` have changed along with the field.
   */
  notifyEditorChange(change: NewValue, others: readonly FormField[] = []) {
    const changed = new Set([change.field, ...others])
    const dependents = new Set<FormField>()
    for (const parent of changed) {
      for (const field of this.fields) {
        if (changed.has(field) || !dependsOn(field, parent)) continue
        changed.add(field)
        dependents.add(field)
      }
    }
    const emptied = asConsequence(change.field, () =>
      [...dependents].flatMap((field) => field.dropSelection()),
    )
    for (const field of new Set([...emptied, ...others])) this.announceChange({ field })
    this.announceChange(change)
  }

  /** Also of the fields that nobody has asked for yet: to make all of them takes longest in a long table. */
  private get definitions(): FieldDefinition[] {
    const { form, madeFields } = this
    return form.definitions.map((definition, place) => madeFields[place]?.definition ?? definition)
  }

  private get autoNumbers() {
    return this.madeFields.flatMap(({ autoNumber }) => autoNumber ?? [])
  }

  private fieldAt(place: number) {
    const known = this.madeFields[place]
    if (known) return known
    const definition = this.form.definitions[place]
    if (!definition) throw new RangeError(`no field ${place}`)
    return (this.madeFields[place] = new FormField(reactive(this) as this, definition))
  }

  /** The `others` are those whose choices a page has made depend on another field. */
  private findKeysOfCaptions(others: readonly string[] = []) {
    const data = toRaw(this.data)
    for (const key of new Set([...this.form.dependents, ...others])) {
      if (!data[key] || this.keyed.has(key)) continue
      const field = this.findFormField(key)
      if (field?.findKeysOfCaptions()) this.keyed.add(key)
    }
  }

  private forgetChanges() {
    this.isUnsaved = false
    for (const key of this.loadedValues.keys()) this.findFormField(key)?.forgetEntry()
    this.loadedValues.clear()
  }

  private readRecord(data: JsonMap) {
    const { definitions, places } = this.form
    const record: JsonMap = {}
    for (const [key, value] of Object.entries(this.data)) if (places.has(key)) record[key] = value
    for (const name of Object.keys(data)) {
      const key = name.toLowerCase()
      const definition = definitions[places.get(key) ?? -1]
      record[key] = definition ? readFieldValue(definition, data[name]) : data[name]
      this.keyed.delete(key)
    }
    return record
  }

  private startAutoNumbers() {
    for (const { dataKey, is_custom, dataType, control_string } of this.form.definitions) {
      const isNumbered = is_custom && dataType === 'dtAutoNum' && control_string
      const field = isNumbered ? this.findFormField(dataKey) : undefined
      if (!field) continue
      const childNo = Number.parseInt(control_string.split('|').at(-1) ?? '', 10) || 0
      field.autoNumber = new AutoNumberField({ powerId: 0, childNo, field })
    }
  }

  /** Runs the hooks one after another, up to the first that does not agree. */
  private async runRowHooks(kind: RowHookKind) {
    for (const hook of this.hooks[kind]) if (!(await hook(this))) return false
    return true
  }
}

/** A choice may also name the field that keeps the key of its parent. */
function dependsOn({ definition }: FormField, parent: FormField) {
  const { isFromDictionary, parent_field_name, parent_dict_field_name } = definition
  const name = parent.definition.dataKey
  return (
    isFromDictionary &&
    [parent_field_name, parent_dict_field_name].some((own) => own === name || own === `_${name}`)
  )
}
