import { Model } from '@/core/model'
import { equalsIgnoringCase } from '@/core/text'

/** A field that a text can be searched in. */
export interface QuickSearchField {
  id: number
  name: string
  /** As the server sends it. */
  caption: string
}

/** One condition of a search; without a field the text may stand in any. */
export interface SearchChip {
  field?: QuickSearchField
  text: string
}

interface FieldSearchOptions {
  search: (chips: SearchChip[]) => void
  /** A new condition takes the place of the one before, and removing it waits for the next search. */
  single?: boolean
}

/** What the user searches for: conditions with a field each, or one text for all fields. */
export class FieldSearch extends Model {
  /** What is being typed. */
  text = ''
  chips: SearchChip[] = []
  /** Whether the owner shows what a search has found. */
  private searched = false
  private started = false

  constructor(private readonly options: FieldSearchOptions) {
    super()
  }

  /**
   * Searches for what the page was opened with, unless the user has searched while the fields were loading. A name that
   * no field has stands for all fields.
   */
  start(text: string, fields: readonly QuickSearchField[], fieldName?: string) {
    if (this.started) return
    const field = fields.find(({ name }) => equalsIgnoringCase(name, fieldName))
    // What the user is typing by now stays.
    if (!field) this.text ||= text
    this.chips = [{ field, text }]
    this.search()
  }

  /** Makes the typed text a condition. Keyboards that complete words put a blank behind them. */
  chooseField(field?: QuickSearchField) {
    const kept = field && !this.options.single ? this.chips.filter((chip) => chip.field) : []
    this.chips = [...kept, { field, text: this.text.trim() }]
    if (field) this.text = ''
    this.search()
  }

  submit() {
    if (this.text.trim()) return this.chooseField()
    // Whoever has emptied the text no longer searches for it.
    this.chips = this.chips.filter((chip) => chip.field)
    if (this.chips.length || this.searched) this.search()
  }

  remove(chip: SearchChip) {
    this.chips = this.chips.filter((other) => other !== chip)
    if (!this.options.single) this.search()
  }

  private search() {
    this.started = true
    this.searched = this.chips.length > 0
    this.options.search([...this.chips])
  }
}
