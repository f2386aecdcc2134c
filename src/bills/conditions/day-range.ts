import type { FormField } from '@/forms/record/form-field'
import { showBottomSheetPanel } from '@/ui/dialogs'
import DayRangeSheet from './DayRangeSheet.vue'

/** Days as texts, "yyyy-MM-dd"; an empty one sets no limit. */
export interface DayRange {
  from: string
  to: string
}

/** Lets the user choose the first and the last day together. */
export async function pickDayRange(from: FormField, to: FormField) {
  const range = { from: from.text, to: to.text }
  const captions = { from: from.label, to: to.label }
  const chosen = await showBottomSheetPanel<DayRange>(DayRangeSheet, { range, captions })
  if (!chosen) return
  from.enterValue(chosen.from)
  to.enterValue(chosen.to)
}
