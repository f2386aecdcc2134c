import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import type { RecordListener } from './route-args'

/** A work list that a company has set up: bills of other modules, from which those of this one are made. */
export interface CustomTask {
  /** 1: the bills of the module itself that wait for the user. */
  task_type: number
  task_id: number
  task_name: string
  /** The module's part of the server's paths. */
  module_name: string
  /** The import that makes a bill from the chosen one. */
  import_kind: number
  /** The right that it needs. */
  tag_num: number
  /** 0: finished products and accessories, 1: only products, 2: only accessories. */
  import_ext_type: number
  /** The field of its bills that names them, in lower case. */
  bill_id_name: string
  hasProducts: boolean
  /** As the server sends it: its fields and forms, and those of its goods under "sub". */
  structure: JsonMap
}

/** The bill of a task that the user has chosen, as the list shows it. */
export interface ChosenBill {
  id: string
  record: JsonMap
  /** Those of its goods that he wants; none: all. */
  productIds: readonly string[]
  /** Hears of what is made from it. */
  opener: RecordListener
}

export async function loadCustomTasks(session: UserSession, module_name: string) {
  const answer = await session.loadData(`${module_name}/task-structure`)
  return listMaps(answer?.custom_task).map((task) => parseTaskStructure(task, module_name))
}

function parseTaskStructure(task: JsonMap, module_name: string): CustomTask {
  const { task_type, task_id, task_name, import_kind, tag_num, import_ext_type } = task
  const { bill_id_name } = isJsonMap(task.import_interface) ? task.import_interface : {}
  const isByImport = Number(task_type) === 0 && task.form_type === 'main'
  return {
    task_type: Number(task_type),
    task_id: Number(task_id),
    task_name: textOf(task_name),
    module_name,
    import_kind: Number(import_kind ?? 0),
    tag_num: Number(tag_num ?? 0),
    import_ext_type: Number(import_ext_type ?? 0),
    bill_id_name: (isByImport && textOf(bill_id_name).toLowerCase()) || 'id',
    hasProducts: isJsonMap(task.sub) && listMaps(task.sub.fix_form).length > 0,
    structure: task,
  }
}
