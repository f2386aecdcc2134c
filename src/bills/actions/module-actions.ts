import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import type { BillModule } from '../model/module'
import type { RecordListener } from '../model/route-args'
import { isUnderWay } from '../model/standing'
import { hasUserRight } from '../rights'

/** What only this module does with its records, as far as the user may do it. */
export function buildModuleActions(
  module: BillModule,
  record: JsonMap,
  listener: RecordListener,
): ActionMenuEntry[] {
  const { fields, actions = [] } = module
  const owner = textOf(record[fields.op_code])
  const id = Number(record[fields.id])
  return actions
    .filter(({ right = 0, when }) => hasUserRight(right, owner) && isFor(module, record, when))
    .map(({ title, icon, run }) =>
      menuEntry(title, icon, () =>
        run({ id, record, module, session: currentSession(), listener }),
      ),
    )
}

/** Without a condition of its own an action is for what is approved and under way. */
export const isFor = (module: BillModule, record: JsonMap, when?: (record: JsonMap) => boolean) =>
  when ? when(record) : isUnderWay(module, record)
