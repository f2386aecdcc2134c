import { showBottomSheetPanel } from '@/ui/dialogs'
import type { PickOption } from '@/ui/sheets'
import { MemberPicker, type MemberPickerOptions } from './member-picker'

interface UserPickerOptions extends MemberPickerOptions {
  title?: string
  /** OK also works with nobody chosen. */
  allowEmpty?: boolean
}

/** Lets the user choose among the company's users: their codes and names; undefined when he did not. */
export async function openUserPicker({ title, allowEmpty, ...options }: UserPickerOptions = {}) {
  const { default: sheet } = await import('./MemberSheet.vue')
  const picker = new MemberPicker(options)
  return showBottomSheetPanel<PickOption[]>(sheet, { picker, title, allowEmpty }, { height: '80%' })
}
