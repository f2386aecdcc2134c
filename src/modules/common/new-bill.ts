import { textOf, type JsonMap } from '@/core/json'
import { hasUserRight } from '@/bills/rights'
import type { RecordValues } from '@/bills/model/module'
import {
  BillEditRouteArgs,
  type RecordListener,
  type SourceBillSpec,
} from '@/bills/model/route-args'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { openModulePage } from '@/bills/registry/module-handlers'
import type { ChosenBill, CustomTask } from '@/bills/model/custom-task'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'

interface Beginning {
  kind?: string
  values?: RecordValues
  source?: SourceBillSpec
  opener?: RecordListener
}

/** Opens a new bill of a module. */
export const openNewBill = (moduleId: number, { opener, ...beginning }: Beginning) =>
  openModulePage(
    billModuleEntry(moduleId).routes.edit ?? '',
    new BillEditRouteArgs(-1, opener, beginning),
  )

/** A kind of bill that a module makes from what waits in a work list. */
interface TaskOffer {
  title: string
  kind: string
  /** In lists that the company has set up: the number by which one says that it is for this kind alone. */
  onlyFor?: number
  /** In the module's own list: the right for the owner of the bill, and the import, unless the bill doesn't fit. */
  right: number
  importFor: (bill: JsonMap) => number | undefined
}

/**
 * What a module makes from the bills of its work lists: those of the company, and its own with what waits for the user.
 * `ownValues`: what a bill from its own list begins with. Where the others come from their import tells.
 */
export const offersOfTasks =
  (moduleId: number, ownValues: RecordValues, offers: readonly TaskOffer[]) =>
  (task: CustomTask, { id, record, productIds, opener }: ChosenBill): ActionMenuEntry[] => {
    const isOwnList = task.task_type === 1
    const isForKind = ({ onlyFor }: TaskOffer) =>
      !onlyFor || [0, onlyFor].includes(task.import_ext_type)
    const isOffered = (offer: TaskOffer) =>
      isOwnList
        ? hasUserRight(offer.right, textOf(record.opcode))
        : task.task_type === 0 && hasUserRight(task.tag_num) && isForKind(offer)
    return offers.filter(isOffered).flatMap(({ title, kind, importFor }) => {
      const importKind = isOwnList ? importFor(record) : task.import_kind
      if (importKind === undefined) return []
      const source = { importKind, ids: [id], rowIds: productIds }
      // The company need not have set up an import: then the bill begins empty.
      const beginning = { kind, opener, ...(isOwnList && { values: ownValues }) }
      const open = () => openNewBill(moduleId, importKind ? { ...beginning, source } : beginning)
      return menuEntry(title, 'input', open)
    })
  }
