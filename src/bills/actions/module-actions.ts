import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import type { BillModule, ModuleAction } from '../model/module'
import type { RecordListener } from '../model/route-args'
import { isUnderWay } from '../model/standing'
import { hasUserRight } from '../rights'

/** What only this module does with its records, as far as the user may do it. */
export function buildModuleActions(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
  goOn: () => unknown = () => {},
): ActionMenuEntry[] {
  const { fields, actions = [] } = module
  const owner = textOf(record[fields.op_code])
  const id = Number(record[fields.id])
  return actions
    .filter((action) => hasUserRight(action.right ?? 0, owner) && isFor(module, record, action))
    .map(({ title, icon, run }) =>
      menuEntry(title, icon, () =>
        run({ id, record, module, session: currentSession(), listener, goOn }),
      ),
    )
}

/** Whether something can be done with a record as it stands now. */
export const isFor = (
  module: BillModule,
  record: JsonMap,
  { when, inAnyState }: Pick<ModuleAction, 'when' | 'inAnyState'>,
) => (inAnyState || isUnderWay(module, record)) && (when?.(record) ?? true)
