/*
 * Lists the bills that can follow a task, each with a when test that reads the task's own fields.
 * Type '1' matches both production entries. Type '3' matches the purchase entries by producttype:
 * '0' fits both, '1' only the accessory one. Any other type matches none.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf, type JsonMap } from '@/core/json'
import type { FollowOnBill } from '@/bills/model/module'

/** Tasks to buy goods or parts, and those to make them. */
const isFor =
  (tasktype: string, ...producttypes: string[]) =>
  (task: JsonMap) =>
    textOf(task.tasktype) === tasktype &&
    (!producttypes.length || producttypes.includes(textOf(task.producttype)))

/**
 * All four entries hold this same object, so changing it in place would change the values of every
 * one.
 */
const ofTask = { billtype: 1 }

/** A task says whether its goods are bought or made. */
export const followOns: readonly FollowOnBill[] = [
  {
    title: ['task.new_finished_products'],
    module_id: moduleIds.purchase,
    kind: 'product',
    values: ofTask,
    rights: [210101],
    importKind: 210105,
    when: isFor('3', '0'),
  },
  {
    title: ['task.purchase_new_accessories'],
    module_id: moduleIds.purchase,
    kind: 'accessory',
    values: ofTask,
    rights: [210120],
    importKind: 210112,
    when: isFor('3', '0', '1'),
  },
  {
    title: ['task.create_new_order'],
    module_id: moduleIds.production,
    kind: 'self',
    values: ofTask,
    rights: [200001],
    importKind: 200001,
    when: isFor('1'),
  },
  {
    title: ['task.qutsourcing_new_orders'],
    module_id: moduleIds.production,
    kind: 'other',
    values: ofTask,
    rights: [200001],
    importKind: 200001,
    when: isFor('1'),
  },
]
