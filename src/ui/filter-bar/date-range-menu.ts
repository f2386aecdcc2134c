import { relativeRangeKeys } from '@/core/dates/relative-ranges'
import { translateKey } from '@/core/translations'
import { OptionMenu } from './option-menu'
import { createOptionTreeNode } from './option-tree'

/** The relative date ranges by which a list can be filtered; the value of the first option, null, is no restriction. */
export function createDateRangeMenu(preferenceKey: string) {
  const all = createOptionTreeNode({ name: translateKey('common.all'), isSelected: true })
  const ranges = relativeRangeKeys.map((key) =>
    createOptionTreeNode({ name: translateKey(`common.${key}`), value: key }),
  )
  return new OptionMenu([all, ...ranges], preferenceKey)
}
