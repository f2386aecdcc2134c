import { isTrue, type JsonMap } from '@/core/json'
import { deviceNumber } from '@/forms/layouts/form-layout'
import { BillListPage } from '@/bills/list/bill-list-page'
import { BoxFilter } from '@/bills/list/box-filter'
import { BoxMenu } from '@/bills/list/box-menu'
import type { SortMenuSection } from '@/bills/list/sort-filter-menu'
import type { ModuleModel } from '@/bills/model/module-model'
import { DateRangeFilter } from '@/ui/filter-bar/list-filter'
import { finishedBox, toDoBox, withStatuses } from './follow-up-rows'
import { hasConfig, kindNumber } from './tracking-config'

/** The follow-ups of one kind, box by box. */
export class TrackingListPage extends BillListPage {
  /** The server has its own order. */
  override get menuSections(): readonly SortMenuSection[] {
    return []
  }

  /** They are deleted one by one. */
  protected override get mayClearRows() {
    return false
  }

  protected override createFilters({ boxes }: ModuleModel) {
    const { track_id = 0, fields } = this.module
    const number = kindNumber(track_id)
    const boxType = boxes[0]?.box_type
    this.boxes = new BoxMenu(boxes, { preferenceKey: '', boxType, isFlat: true })
    return [
      new DateRangeFilter(number, () => !!fields.create_time),
      ...(boxes.length ? [new BoxFilter(this.boxes)] : []),
    ]
  }

  protected override buildListQuery(askedAt: Date): JsonMap {
    const { track_id, fields } = this.module
    const [dates] = this.filters
    return {
      track_id,
      box_id: this.boxes?.current?.box_id,
      date_field: fields.create_time,
      date_range: ['', ''],
      ...dates?.toQuery(askedAt),
      device: deviceNumber(),
    }
  }

  protected override belongs(row: JsonMap) {
    const { module } = this
    if (!hasConfig(module)) return undefined
    // What people make goes from box to box as it is approved.
    if (module.config.source === 'app') return super.belongs(withStatuses(row))
    const box = this.boxes?.current?.box_id
    const mark = row[module.config.finish_field]
    // Not every kind says which of its records are finished.
    if (mark === undefined || (box !== toDoBox && box !== finishedBox)) return undefined
    return isTrue(mark) === (box === finishedBox)
  }
}
