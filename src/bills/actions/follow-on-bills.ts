import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { loadCached } from '@/forms/load-cached'
import { billModuleEntry } from '@/modules/registry/catalogue'
import { openModulePage } from '@/modules/registry/module-handlers'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { prepareOperation } from '@/ui/overlay/run-operation'
import type { BillModule } from '../model/module'
import { BillEditRouteArgs } from '../model/route-args'
import { hasUserRight } from '../rights'

/** A bill of another module that carries on what one bill has begun. */
export interface FollowOnBill {
  /** What the entry is called: a translation key, and one for what stands in brackets. */
  title: readonly [string, string?]
  module_id: number
  /** All that the user must hold for the owner of the bill. */
  rights: readonly number[]
  /** The import that fills the new bill where the server names none under the title. */
  importKind: number
  /** Under which title the server names it, if not under that of the entry. */
  importTitle?: string
}

const RUNNING = '1'

/** Only what is approved and under way is carried on. */
export const isUnderWay = ({ fields }: BillModule, record: JsonMap) =>
  ['2', '3'].includes(textOf(record[fields.approve_status])) &&
  textOf(record[fields.exec_status]) === RUNNING

/** What can be made of a record, as far as the user may do it. */
export function buildFollowOnMenu(module: BillModule, record: JsonMap): ActionMenuEntry[] {
  if (!isUnderWay(module, record)) return []
  const owner = textOf(record[module.fields.op_code])
  return (module.followOns ?? [])
    .filter(({ rights }) => rights.every((right) => hasUserRight(right, owner)))
    .map((bill) => ({
      title: titleOf(bill.title),
      icon: 'forward',
      action: () => openFollowOn(module, bill, Number(record[module.fields.id])),
    }))
}

async function openFollowOn(module: BillModule, bill: FollowOnBill, id: number) {
  const importKind = await prepareOperation(() => findImportKind(module, bill))
  const { edit = '' } = billModuleEntry(bill.module_id).routes
  const options = importKind && { source: { importKind, ids: [id] } }
  if (options) await openModulePage(edit, new BillEditRouteArgs(-1, undefined, options))
}

/** The company can set up an import of its own under the title. */
async function findImportKind({ module_id }: BillModule, bill: FollowOnBill) {
  const caption = titleOf(bill.importTitle ? [bill.importTitle] : bill.title)
  const events = await loadCached('common/import-event', () =>
    currentSession().loadDataList('common/import-event'),
  )
  const event = events.find(
    ({ moduleid, sourcemoduleid, modulefunc }) =>
      Number(moduleid) === bill.module_id &&
      Number(sourcemoduleid) === module_id &&
      equalsIgnoringCase(textOf(modulefunc), caption),
  )
  return Number(event?.importkind ?? bill.importKind)
}

function titleOf([key, addition]: FollowOnBill['title']) {
  return translateKey(key) + (addition ? `(${translateKey(addition)})` : '')
}
