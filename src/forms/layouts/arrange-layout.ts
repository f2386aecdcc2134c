import { localizeServerText } from '@/core/translations'
import { screenSize } from '@/ui/theme/screen-size'
import type { FormLayout, FormSetField } from './form-layout'

interface LayoutCell {
  entry: FormSetField
  /** The CSS grid area; without one the field takes the next free place. */
  area?: string
}

interface LayoutGroup {
  name: string
  cells: LayoutCell[]
}

/** The groups of a layout, with the places of their fields: one below the other on phones, in columns on tablets. */
export function arrangeLayout(layout: FormLayout): { columns: number; groups: LayoutGroup[] } {
  const { isPhone } = screenSize
  return {
    columns: isPhone ? 1 : Math.max(0, ...layout.fields.map(({ col_id }) => col_id)) + 1,
    groups: [...layout.groups].map(([name, entries]) => ({
      name: localizeServerText(name),
      cells: isPhone ? entries.map((entry) => ({ entry })) : placeInColumns(entries),
    })),
  }
}

/** Rows in which the group has nothing are left out. Of two fields in one place the second has to move. */
function placeInColumns(entries: readonly FormSetField[]): LayoutCell[] {
  const rows = [...new Set(entries.map(({ row_id }) => row_id))].toSorted((a, b) => a - b)
  const taken = new Set<string>()
  return entries.map((entry) => {
    const area = `${rows.indexOf(entry.row_id) + 1} / ${entry.col_id + 1}`
    if (taken.has(area)) return { entry }
    taken.add(area)
    return { entry, area }
  })
}
