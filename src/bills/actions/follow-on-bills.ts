/*
 * Offers the bills that can be made from a record as menu entries, filtered by the record's state
 * and the user's rights. Choosing one first settles the import kind, then opens the target
 * module's edit page with the record's id as its source. Whatever is saved or changed there comes
 * back to the listener as a change of the source record.
 */
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { loadCached } from '@/core/session/load-cached'
import { billModuleEntry } from '../registry/catalogue'
import { openModulePage } from '../registry/module-handlers'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showRefusalOrThrow } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import type { BillModule, FollowOnBill } from '../model/module'
import { BillEditRouteArgs, type RecordListener } from '../model/route-args'
import { hasUserRight } from '../rights'
import { isFor } from './module-actions'

/** What can be made of a record, as far as the user may do it. `listener`: shows how much of it is left. */
export function buildFollowOnMenu(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const owner = textOf(record[module.fields.op_code])
  // An empty `rights` list passes, since `every` holds for no elements.
  return (module.followOns ?? [])
    .filter((bill) => isFor(module, record, bill))
    .filter(({ rights }) => rights.every((right) => hasUserRight(right, owner)))
    .map((bill) => ({
      title: titleOf(bill.title),
      icon: 'input',
      action: () => openFollowOn(module, bill, Number(record[module.fields.id]), listener),
    }))
}

async function openFollowOn(
  module: BillModule,
  bill: FollowOnBill,
  id: number,
  listener: RecordListener,
) {
  const importKind = await waitForResult(() => findImportKind(module, bill))
  const { edit = '' } = billModuleEntry(bill.module_id).routes
  // An import kind that is undefined or 0 makes `options` falsy, and then no page opens.
  const options = importKind && {
    kind: bill.kind,
    values: bill.values,
    source: { importKind, ids: [id] },
  }
  // Only the server knows what a new bill leaves of the record, or gives back.
  const tellChange = () => listener.onRowsChanged([id], {})
  // Both callbacks drop their arguments, which concern the new bill, and name the source record
  // instead.
  const opener = { onRecordSaved: tellChange, onRowsChanged: tellChange }
  if (options) await openModulePage(edit, new BillEditRouteArgs(-1, opener, options))
}

async function findImportKind({ module_id }: BillModule, bill: FollowOnBill) {
  const { importTitle, title, importKind } = bill
  if (!importTitle) return importKind
  const caption = titleOf(importTitle === true ? title : [importTitle])
  const events = await loadCached('common/import-event', () =>
    currentSession().getPostDataList('common/import-event'),
  ).catch(showRefusalOrThrow)
  // The caption is compared in its translated form, brackets included: a title of two keys reads
  // like "Order(Return)".
  const event = listMaps(events).find(
    ({ moduleid, sourcemoduleid, modulefunc }) =>
      Number(moduleid) === bill.module_id &&
      Number(sourcemoduleid) === module_id &&
      equalsIgnoringCase(textOf(modulefunc), caption),
  )
  // No matching event gives NaN, which like 0 falls back to the import kind of the definition.
  return Number(event?.importkind) || importKind
}

function titleOf([key, addition]: FollowOnBill['title']) {
  return translateKey(key) + (addition ? `(${translateKey(addition)})` : '')
}
