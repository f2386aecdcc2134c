/*
 * Turns each custom task of a module into a menu entry that opens its page, handing over a
 * callback that finds the actions for a bill there. A module without `tasks` gets no entries.
 */
import { localizeServerText } from '@/core/translations'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { pages } from '@/ui/page-stack/pages'
import type { ModuleModel } from '../model/module-model'
import { CustomTaskRouteArgs, type RecordListener } from '../model/route-args'

/** The work lists of a module, from which its bills can be made. */
export function buildTaskMenu(
  { module, customTasks }: Pick<ModuleModel, 'module' | 'customTasks'>,
  opener?: RecordListener,
): ActionMenuEntry[] {
  const { tasks } = module
  if (!tasks) return []
  return customTasks.map((task) => {
    const args = new CustomTaskRouteArgs(task, (bill) => tasks.actionsFor(task, bill), opener)
    // Type 1 uses the module's own route, all others share one.
    const route = task.task_type === 1 ? tasks.route : '/custom_task'
    return {
      title: localizeServerText(task.task_name),
      icon: 'assignment',
      action: () => void pages.push(route, args),
    }
  })
}
