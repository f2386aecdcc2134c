/*
 * Works out the fields and layouts that show a task's bills, one opened bill and its goods. The
 * task's structure may name the fields itself. Dictionaries for them are loaded for each task,
 * forms only for type 1, and nothing is arranged before both have come. With forms, fields that
 * are named still go before those a form defines.
 */
import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { parseFieldDefinitions, type FieldDefinition } from '@/forms/fields/definition'
import { formLayoutService } from '@/forms/layouts/layout-service'
import { formDefinitions } from '@/forms/structures/form-definitions'
import { collectFormLayoutRequests } from '@/forms/structures/module-forms'
import { arrangeColumns, type RecordColumns } from '../import/record-columns'
import type { CustomTask } from '../model/custom-task'
import { TableForms } from '../model/table-forms'

/** What shows of the bills of a task, and of their goods. */
export interface TaskCards {
  bills: RecordColumns
  /** Of one that was opened. */
  record: RecordColumns
  products: RecordColumns
}

/** A task names what it shows. The user's own list has forms besides, like the lists of modules. */
export async function loadTaskCards({
  task_type,
  module_name,
  structure,
}: CustomTask): Promise<TaskCards> {
  // The place of a group counts, not its key: the first is for bills, the second for goods.
  const [ofBills = [], ofProducts = []] = namedFields(structure)
  const [goods = {}] = isJsonMap(structure.sub) ? listMaps(structure.sub.fix_form) : []
  // A group in the goods' own form wins, even an empty one; the task's second group serves only
  // where there is none.
  const [ofGoods = ofProducts] = namedFields(goods)
  const names = [...ofBills, ...ofGoods].map(({ dict_name }) => dict_name)
  const hasForms = task_type === 1
  await Promise.all([
    dictionaryCache().loadDictionaries(names),
    hasForms && loadForms(structure, `${module_name}/task-field`),
  ])
  const columnsOf = (form: JsonMap, named: FieldDefinition[], use: 'list' | 'view') =>
    hasForms
      ? arrangeByForm(new TableForms(form, currentSession())[use], named)
      : arrangeColumns(named)
  return {
    bills: columnsOf(structure, ofBills, 'list'),
    record: columnsOf(structure, ofBills, 'view'),
    products: { ...columnsOf(goods, ofGoods, 'list'), picture: {} },
  }
}

/**
 * Marks each named field as visible, over whatever the server says of it.
 */
const namedFields = ({ task_field }: JsonMap) =>
  Object.values(isJsonMap(task_field) ? task_field : {}).map((fields) =>
    parseFieldDefinitions(listMaps(fields).map((field) => ({ ...field, is_visible: true }))),
  )

const withDetails = (form: JsonMap): JsonMap[] => [
  form,
  ...listMaps(form.detail_list).flatMap(withDetails),
]

async function loadForms(task: JsonMap, path: string) {
  const forms = withDetails(task)
  const requests = forms.map(({ form_id, task_name }) => {
    return { form_id: Number(form_id ?? 0), name: textOf(task_name), style: 0 }
  })
  await Promise.all([
    formDefinitions().preloadFormDefinitions(requests, path),
    formLayoutService().syncFormLayoutChanges(forms.flatMap(collectFormLayoutRequests)),
  ])
}

function arrangeByForm(
  { definitions, layout }: TableForms['list'],
  named: FieldDefinition[],
): RecordColumns {
  // Without a layout, named fields are arranged as for tasks without forms. With one, they keep
  // that layout but replace the form's definitions.
  if (named.length && !layout?.fields.length) return arrangeColumns(named)
  return { fields: named.length ? named : definitions, layout }
}
