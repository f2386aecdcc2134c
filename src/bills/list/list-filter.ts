import { h, type FunctionalComponent, type VNode } from 'vue'
import { computeRelativeDateRange } from '@/core/dates/relative-ranges'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { createDateRangeMenu } from '@/ui/filter-bar/date-range-menu'
import type { OptionMenu } from '@/ui/filter-bar/option-menu'
import OptionMenuList from '@/ui/filter-bar/OptionMenuList.vue'
import { showWarningToast } from '@/ui/overlay'
import type { BoxMenu } from './box-menu'

/** A tab of a list's filter bar. */
export interface ListFilter {
  readonly title: string
  /** Takes up what the user has made his default. */
  restore(): Promise<void>
  /** What the list's query sends. */
  toQuery(): JsonMap
  /** In which the user chooses; `done` is called once he has. */
  panel(done: () => void): VNode
}

/** What drops down below a tab. */
export const ListFilterPanel: FunctionalComponent<{
  filter: ListFilter | undefined
  done: () => void
}> = ({ filter, done }) => filter?.panel(done)
ListFilterPanel.props = ['filter', 'done']

/** When the records were made, or what other date the list goes by. */
export class DateRangeFilter implements ListFilter {
  readonly menu: OptionMenu

  /** `hasDate`: whether there is a date to go by. */
  constructor(
    moduleId: number,
    private readonly hasDate: () => boolean,
  ) {
    this.menu = createDateRangeMenu(currentSession().preferenceKey(moduleId, 'date_range'))
  }

  get title() {
    const { selected } = this.menu
    return (selected?.value ? selected.name : '') || translateKey('common.show_all')
  }

  restore() {
    return this.menu.restoreDefault()
  }

  toQuery() {
    return { date_range: computeRelativeDateRange(textOf(this.menu.selected?.value)) }
  }

  panel(done: () => void) {
    const onSelect = () => {
      if (!this.hasDate()) this.refuse()
      done()
    }
    return h(OptionMenuList, { menu: this.menu, onSelect })
  }

  private refuse() {
    const [all] = this.menu.options
    if (all) void this.menu.choose(all)
    showWarningToast(translateKey('common.date_field_not_set'))
  }
}

/** Which folder of the list shows. */
export class BoxFilter implements ListFilter {
  constructor(readonly menu: BoxMenu) {}

  get title() {
    return this.menu.selected?.name || translateKey('common.all')
  }

  restore() {
    return this.menu.restoreDefault()
  }

  /** The box of all operators holds whatever the chosen ones have. */
  toQuery() {
    const { current } = this.menu
    return { box_id: current?.box_type === 'bmOperator' ? 0 : current?.box_id }
  }

  panel(done: () => void) {
    return h(OptionMenuList, { menu: this.menu, onSelect: done })
  }
}
