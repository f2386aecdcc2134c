import { markRaw, shallowReactive } from 'vue'
import type { JsonMap } from '@/core/json'
import { debugLog, logMessage } from '@/core/log'
import { Model } from '@/core/model'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { AutoNumberField } from '../auto-numbers/auto-number-field'
import { editorKindOf } from '../editors/editor-kind'
import { FormField } from '../fields/form-field'
import type { FormSetField } from '../layouts/form-layout'

/** A new value of a field, with the entry that was picked for it. */
export interface FieldChange {
  field: FormField
  item?: DictionaryItem
}

/** `loaded`: the fields are new; `defaults`: a new record got its defaults; `beforeSave`: false stops the save. */
export type RowHookKind = 'loaded' | 'defaults' | 'beforeSave'
export type RowHook = (row: RecordRowModel) => boolean | Promise<boolean>

export interface FormContent {
  /** The server's field definitions. */
  definitions: readonly JsonMap[]
  /** Which fields show, in this order, and how. */
  layout?: readonly FormSetField[]
  data?: JsonMap
  readOnly?: boolean
}

/** One record while it is shown or edited: the head of a bill or a row of its details. */
export class RecordRowModel extends Model {
  fields: FormField[] = shallowReactive([])
  /** The record as the server sent it, with what was changed since. */
  data: JsonMap = shallowReactive<JsonMap>({})
  owner: RecordRowModel | undefined
  childRows: RecordRowModel[] = shallowReactive([])
  /** Whether also those messages show that concern fields nobody has touched. */
  showsMessages = false
  private fieldsByName = new Map<string, FormField>()
  private readonly hooks: Record<RowHookKind, RowHook[]> = {
    loaded: [],
    defaults: [],
    beforeSave: [],
  }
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

  /** Makes the fields anew: those of the layout in its order, behind them the others, which stay hidden. */
  rebuildFormFields({ definitions, layout = [], data = {}, readOnly = false }: FormContent) {
    const fields = definitions.flatMap((definition) => {
      const field = new FormField(definition, this)
      if (field.field_name) return [field]
      void logMessage('field definition without a name', JSON.stringify(definition))
      return []
    })
    if (!fields.length) void logMessage(`form ${this.formId} has no fields`)
    this.fieldsByName = new Map(fields.toReversed().map((field) => [nameKey(field), field]))
    this.fields = shallowReactive(layout.length ? this.layOut(fields, layout) : fields)
    for (const field of fields) field.is_readonly ||= readOnly
    this.applyFormData(data)
    this.startAutoNumbers()
    void this.runHooks('loaded')
  }

  /** Takes up a record. Fields that it lacks keep their values. */
  applyFormData(data: JsonMap = {}) {
    this.data = shallowReactive<JsonMap>({})
    for (const [name, value] of Object.entries(data)) {
      const field = this.findFormField(name)
      field?.setFieldValue(value)
      this.data[field?.field_name ?? name] = value
    }
  }

  /** In any letter case. */
  findFormField(name: string | undefined): FormField | undefined {
    return name ? this.fieldsByName.get(name.toLowerCase()) : undefined
  }

  attachRowToOwner(owner: RecordRowModel) {
    this.owner = owner
    if (!owner.childRows.includes(this)) owner.childRows.push(this)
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

  /** Prepares a new record. */
  async applyDefaultValues() {
    for (const field of this.fields) field.applyDefaultValue()
    for (const { autoNumber } of this.fields) await autoNumber?.previewAutoNumber()
    await this.runHooks('defaults')
  }

  /** Answers whether the record may be saved. */
  async runBeforeSaveHooks() {
    for (const { autoNumber } of this.fields) await autoNumber?.fixAutoNumberBeforeSave()
    return this.runHooks('beforeSave')
  }

  /** Answers whether the fields can now show captions. */
  async loadRowDictionaries() {
    try {
      await dictionaryCache.loadDictionaries(this.fields.map(({ dict_name }) => dict_name))
      return true
    } catch (error) {
      debugLog('loadRowDictionaries: ', error)
      return false
    }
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

  announceChange(change: FieldChange) {
    for (const listener of this.changeListeners) listener(change)
  }

  /** What was chosen for the field's former value has lost its sense, step by step down. */
  takeUserChange(change: FieldChange) {
    this.announceChange(change)
    const changed = new Set([change.field])
    for (const parent of changed) {
      for (const field of this.fields) if (dependsOn(field, parent)) changed.add(field)
    }
    changed.delete(change.field)
    for (const field of changed) field.dropSelection()
  }

  private layOut(fields: readonly FormField[], layout: readonly FormSetField[]) {
    const names = layout.map(({ field_name }) => field_name)
    const places = new Map(fields.map((field) => [field, names.indexOf(nameKey(field))]))
    for (const [field, place] of places) {
      const entry = layout[place]
      if (entry) field.applyLayout(entry)
      else field.is_visible = false
    }
    const placeOf = (field: FormField) => places.get(field) ?? -1
    const laidOut = fields.filter((field) => placeOf(field) >= 0)
    const others = fields.filter((field) => placeOf(field) < 0)
    return [...laidOut.toSorted((a, b) => placeOf(a) - placeOf(b)), ...others]
  }

  private startAutoNumbers() {
    for (const field of this.fields) {
      if (!field.is_custom || field.dataType !== 'dtAutoNum' || !field.control_string) continue
      const childNo = Number.parseInt(field.control_string.split('|').at(-1) ?? '', 10) || 0
      field.autoNumber = new AutoNumberField({ powerId: 0, childNo, field, row: this })
    }
  }

  /** Runs the hooks one after another, up to the first that does not agree. */
  private async runHooks(kind: RowHookKind) {
    for (const hook of this.hooks[kind]) if (!(await hook(this))) return false
    return true
  }
}

const nameKey = ({ field_name }: FormField) => field_name.toLowerCase()

/** A choice may also name the field that keeps the key of its parent. */
function dependsOn({ isFromDictionary, parent_field_name }: FormField, parent: FormField) {
  const name = nameKey(parent)
  return isFromDictionary && [name, `_${name}`].includes(parent_field_name)
}
