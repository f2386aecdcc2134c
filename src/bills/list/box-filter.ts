import { translateKey } from '@/core/translations'
import { OptionFilter } from '@/ui/filter-bar/list-filter'
import type { BoxMenu } from './box-menu'

/** Which folder of the list shows. */
export class BoxFilter extends OptionFilter {
  constructor(private readonly boxes: BoxMenu) {
    super(boxes)
  }

  override get title() {
    return super.title || translateKey('common.all')
  }

  /** The box of all operators holds whatever the chosen ones have. */
  override toQuery() {
    const { current } = this.boxes
    return { box_id: current?.box_type === 'bmOperator' ? 0 : current?.box_id }
  }
}
