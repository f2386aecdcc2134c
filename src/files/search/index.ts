import { isTrue, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import { QueryScheme } from '@/bills/conditions/query-scheme'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { fieldTypes, type FieldType } from '@/forms/fields/types'
import { showBottomSheetPanel } from '@/ui/dialogs'
import { boxes } from '../boxes'

/** By what the library can be searched. */
export interface FileSearchCriteria {
  /** The tree of directories; 0: all. */
  kind: number
  /** What the server is sent. */
  request: JsonMap
  /** The same, to be read. */
  summary: readonly string[]
  /** What the user fills in, to change them. */
  form: QueryScheme
}

const trees = [boxes.company, boxes.own, boxes.shared]

const condition = (name: string, type: FieldType, caption: string, more: JsonMap = {}) => ({
  field_name: name,
  field_type: fieldTypes.indexOf(type),
  field_caption: translateKey(`file.${caption}`),
  ...more,
})

/** Lets the user tell what he looks for; undefined when he doesn't search. */
export async function askForFileSearch(
  form = buildFileSearchFields(),
): Promise<FileSearchCriteria | undefined> {
  const { default: sheet } = await import('@/bills/search/ConditionSheet.vue')
  const source = async () => {
    await dictionaryCache().loadDictionary('DictUser')
    return form
  }
  const props = { title: translateKey('file.file_search'), source }
  const filledIn = await showBottomSheetPanel<QueryScheme>(sheet, props, { height: '90%' })
  return filledIn && readCriteria(filledIn)
}

class FileSearchForm extends QueryScheme {
  override get problem(): string {
    return readCriteria(this) ? '' : translateKey('file.criteria_not_empty')
  }
}

function buildFileSearchFields() {
  const users = { input_mode: 1, is_multi_select: '1' }
  const form = new FileSearchForm({
    fields: [
      condition('kind', 'ftInt', 'directory_type'),
      condition('name', 'ftString', 'file_name'),
      condition('summary', 'ftString', 'document_annotation'),
      condition('op_code', 'ftString', 'staff', users),
      // The second one of the same name is the last day.
      condition('create_time', 'ftDateTime', 'start_date_of_creation'),
      condition('create_time', 'ftDateTime', 'expiration_date_of_creation'),
      condition('edit_time', 'ftDateTime', 'date_modified_from'),
      condition('edit_time', 'ftDateTime', 'deadline_for_modification'),
      condition('file_only', 'ftBool', 'file_only'),
    ],
  })
  const kinds = trees.map(({ value, name }) => ({ key: `${value}`, text: translateKey(name) }))
  const kind = form.row.findFormField('kind')
  kind?.offer(kinds)
  // Most often one looks into one's own directories.
  kind?.setFieldValue(boxes.own.value)
  // These are typed, never scanned.
  for (const name of ['name', 'summary']) {
    form.row.findFormField(name)?.redefine({ controlType: 'ctSingleLine' })
  }
  return form
}

/** Undefined when nothing is asked for; that only files are wanted is no question by itself. */
function readCriteria(form: QueryScheme): FileSearchCriteria | undefined {
  const { row } = form
  const { kind, name, summary: note, file_only } = row.data
  const dayOf = (field: string) => row.findFormField(field)?.text || null
  // The field keeps their names where the dictionary wants it so.
  const staff = row.findFormField('op_code')?.selectedItems ?? []
  const asked = {
    name: textOf(name).trim() || null,
    summary: textOf(note).trim() || null,
    kind: Number(kind ?? 0) || null,
    op_code: staff.map(({ key, value }) => key || value).join(',') || null,
    create_time_begin: dayOf('create_time'),
    create_time_end: dayOf('create_time+'),
    edit_time_begin: dayOf('edit_time'),
    edit_time_end: dayOf('edit_time+'),
  }
  if (!Object.values(asked).some(Boolean)) return undefined
  const request = { ...asked, parent_id: null, file_only: isTrue(file_only), full_path: true }
  return { kind: asked.kind ?? 0, request, summary: form.summary, form }
}
