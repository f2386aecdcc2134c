import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { FieldType } from '@/forms/fields/types'
import { sortSettings, type SortSettings } from './sort-settings'

/** A choice in the menu. */
export interface SortMenuRow {
  caption: string
  /** A glyph's name. That of the field by which the list is sorted tells the direction. */
  icon?: string | undefined
  isChosen: boolean
  choose: () => void
}

export interface SortMenuSection {
  title: string
  /** A glyph's name. */
  icon: string
  rows: readonly SortMenuRow[]
}

interface SortFieldEntry {
  field_name: string
  caption: string
  fieldType: FieldType
}

interface SortFilterMenuOptions {
  /** Names the list's settings. */
  listKey: string
  /** By these the list sorts, and filters, as long as the user has chosen no other field. */
  idField: string
  dateField: string
  fields: () => readonly FieldDefinition[]
}

/** What makes a field's name one that only the system reads. */
const internalNames = /id|editmode|_|is|status/
const rarelySorted: readonly FieldType[] = ['ftBool', 'ftImage', 'ftText']
const LONGEST_TEXT = 256

/** By what a list is sorted, and which date its date range is about. */
export class SortFilterMenu extends Model {
  settings: SortSettings = { sort_field: '', sort_asc: false, date_field: '', show_mode: 'list' }
  private readonly store = sortSettings(currentSession())

  constructor(private readonly options: SortFilterMenuOptions) {
    super()
  }

  get dateField() {
    const { date_field } = this.settings
    return this.has(date_field) ? date_field : this.options.dateField
  }

  get sections(): SortMenuSection[] {
    return [this.dateSection, this.sortSection].filter(({ rows }) => rows.length > 0)
  }

  get dateSection(): SortMenuSection {
    const dates = this.fields.filter(({ fieldType }) => fieldType === 'ftDateTime')
    return {
      title: translateKey('common.filter_date'),
      icon: 'event',
      rows: dates.map(({ field_name, label }) => ({
        caption: label,
        isChosen: equalsIgnoringCase(field_name, this.dateField),
        choose: () => this.change({ date_field: field_name }),
      })),
    }
  }

  get sortSection() {
    return this.buildSortSection(isUsuallySorted)
  }

  /** For lists that can also be sorted by flags and long texts. */
  get fullSortSection() {
    return this.buildSortSection(({ fieldType }) => fieldType !== 'ftImage')
  }

  private buildSortSection(isOffered: (field: FieldDefinition) => boolean): SortMenuSection {
    const { idField } = this.options
    const entries: SortFieldEntry[] = [
      { field_name: idField, caption: translateKey('common.sort_default'), fieldType: 'ftString' },
      ...this.fields
        .filter((field) => !internalNames.test(field.field_name) && isOffered(field))
        .map(({ field_name, label, fieldType }) => ({ field_name, caption: label, fieldType })),
    ]
    // A form may write the name in capitals, and so have the first one once more.
    const chosen = entries.find((entry) =>
      equalsIgnoringCase(entry.field_name, this.sorting.field_name),
    )
    return {
      title: translateKey('common.sort_order'),
      icon: 'sort',
      rows: entries.map((entry) => {
        const isChosen = entry === chosen
        const arrow = this.sorting.order ? 'arrow_downward' : 'arrow_upward'
        return {
          caption: entry.caption,
          icon: isChosen && entry.field_name !== idField ? arrow : undefined,
          isChosen,
          choose: () => this.chooseSortEntry(entry, isChosen),
        }
      }),
    }
  }

  /** What a list's query sends. */
  toQuery() {
    return { sort: [this.sorting], date_field: this.dateField }
  }

  async restore() {
    this.settings = await this.store.read(this.options.listKey)
  }

  change(changes: Partial<SortSettings>) {
    this.settings = { ...this.settings, ...changes }
    this.store.write(this.options.listKey, this.settings).catch(debugLog)
  }

  /** The order of the records themselves is always the newest first. A second tap turns any other one round. */
  private chooseSortEntry({ field_name, fieldType }: SortFieldEntry, isChosen: boolean) {
    const sort_asc = isChosen ? !this.settings.sort_asc : fieldType !== 'ftDateTime'
    this.change({
      sort_field: field_name,
      sort_asc: field_name !== this.options.idField && sort_asc,
    })
  }

  private get sorting() {
    const { sort_field, sort_asc } = this.settings
    if (this.has(sort_field)) return { field_name: sort_field, order: sort_asc ? 0 : 1 }
    return { field_name: this.options.idField, order: 1 }
  }

  /** The company may have taken a field away since the user chose it, or his right to see it. */
  private has(name: string) {
    return this.fields.some(({ field_name }) => equalsIgnoringCase(field_name, name))
  }

  /**
   * Also those that the list hides, unless only the system knows them: they have no caption. To the date by which the list
   * is filtered at first everybody must find back.
   */
  private get fields() {
    const { fields, dateField } = this.options
    return fields().filter(
      ({ is_visible, field_caption, field_name }) =>
        is_visible || field_caption !== field_name || equalsIgnoringCase(field_name, dateField),
    )
  }
}

function isUsuallySorted({ fieldType, length }: FieldDefinition) {
  if (rarelySorted.includes(fieldType)) return false
  return fieldType !== 'ftString' || (length !== 1 && length <= LONGEST_TEXT)
}
