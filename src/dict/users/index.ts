import { showBottomSheetPanel } from '@/ui/dialogs'
import type { PickOption } from '@/ui/sheets'
import { MemberPicker, type MemberPickerOptions } from './member-picker'

/** Lets the user choose among the company's users: their codes and names; undefined when he did not. */
export async function openMemberPicker({
  title,
  ...options
}: MemberPickerOptions & { title?: string }) {
  const { default: sheet } = await import('./MemberSheet.vue')
  const picker = new MemberPicker(options)
  return showBottomSheetPanel<PickOption[]>(sheet, { picker, title }, { height: '80%' })
}
