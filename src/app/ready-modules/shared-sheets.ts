/** What opens from many pages. */
const sheets = [
  () => import('@/ui/dialogs/DateTimeSheet.vue'),
  () => import('@/ui/dialogs/TextInputSheet.vue'),
  () => import('@/ui/sheets/OptionSheet.vue'),
  () => import('@/ui/sheets/SelectionSheet.vue'),
  () => import('@/ui/menus/action-grid/ActionGrid.vue'),
  () => import('@/dict/picker/DictionarySheet.vue'),
  () => import('@/dict/users/MemberSheet.vue'),
  () => import('@/forms/editors/memo/MemoSheet.vue'),
]

/** Whoever writes something needs them also when the host has gone meanwhile. */
export async function loadSharedSheets() {
  for (const load of sheets) await load()
}
