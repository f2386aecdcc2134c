import { h, type VNode } from 'vue'
import { computeRelativeDateRange, relativeRangeKeys } from '@/core/dates/relative-ranges'
import { textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showWarningToast } from '@/ui/overlay'
import { OptionMenu } from './option-menu'
import { createOptionTreeNode } from './option-tree'
import OptionMenuList from './OptionMenuList.vue'

/** A tab above a list: what it is called, what it adds to the list's query, and the panel in which the user chooses. */
export interface ListFilter {
  readonly title: string
  /** False: the tab only tells something. */
  readonly enabled?: boolean
  /** Takes up what the user has made his default. */
  restore(): Promise<void>
  /** What the list's query sends; `askedAt`: when its first page was asked for. */
  toQuery(askedAt: Date): JsonMap
  /** `done` is called once the user has chosen, `close` where his choice changes nothing. */
  panel(done: () => void, close: () => void): VNode
}

interface OptionFilterOptions {
  /** In place of the option's name. */
  title?: () => string | undefined
  enabled?: () => boolean
  toQuery?: (value: unknown) => JsonMap
}

/** One of several options. */
export class OptionFilter extends Model implements ListFilter {
  constructor(
    public menu: OptionMenu,
    private readonly options: OptionFilterOptions = {},
  ) {
    super()
  }

  get value() {
    return this.menu.selected?.value
  }

  get title() {
    return this.options.title?.() ?? this.menu.selected?.name ?? ''
  }

  get enabled() {
    return this.options.enabled?.() ?? true
  }

  restore() {
    return this.menu.restoreDefault()
  }

  toQuery(_askedAt: Date): JsonMap {
    return this.options.toQuery?.(this.value) ?? {}
  }

  panel(done: () => void, _close: () => void) {
    return h(OptionMenuList, { menu: this.menu, onSelect: done })
  }
}

/** When the records were made, or what other date the list goes by. */
export class DateRangeFilter extends OptionFilter {
  /** `hasDate`: whether there is a date to go by. */
  constructor(
    moduleId: number,
    private readonly hasDate = () => true,
  ) {
    // The value of the first option, null, is no restriction.
    const all = createOptionTreeNode({ name: translateKey('common.all'), isSelected: true })
    const ranges = relativeRangeKeys.map((key) =>
      createOptionTreeNode({ name: translateKey(`common.${key}`), value: key }),
    )
    super(new OptionMenu([all, ...ranges], currentSession().preferenceKey(moduleId, 'date_range')))
  }

  /** The user's default restricts nothing where there is no date to go by. */
  override get value() {
    return this.hasDate() ? super.value : undefined
  }

  override get title() {
    return (this.value ? super.title : '') || translateKey('common.show_all')
  }

  /** The first day, and the one after the last. Over midnight "this month" may become another one. */
  rangeAt(askedAt: Date) {
    return computeRelativeDateRange(textOf(this.value), askedAt)
  }

  override toQuery(askedAt: Date) {
    return { date_range: this.rangeAt(askedAt) }
  }

  override panel(done: () => void, close: () => void) {
    return super.panel(() => {
      if (this.hasDate()) return done()
      this.refuse()
      close()
    }, close)
  }

  private refuse() {
    const [all] = this.menu.options
    if (all) void this.menu.choose(all)
    showWarningToast(translateKey('common.date_field_not_set'))
  }
}
