/*
 * Builds two opposite actions for a contact record, of which isfinished admits exactly one at a
 * time. Running one posts the record's id, and only an accepted post patches the row through the
 * listener.
 */
import { isTrue } from '@/core/json'
import { translateKey } from '@/core/translations'
import type { ModuleAction } from '@/bills/model/module'
import { runOperation } from '@/ui/overlay/run-operation'

/** Settles the reminder of a contact, or has it come again. */
const markContactFinished = (isFinished: boolean): ModuleAction => ({
  title: isFinished ? 'agenda.mark_done' : 'agenda.mark_undone',
  icon: isFinished ? 'task_alt' : 'restore',
  inAnyState: true,
  when: ({ isfinished }) => isTrue(isfinished) !== isFinished,
  run: ({ id, session, listener }) =>
    runOperation(
      async () => {
        const path = isFinished
          ? 'message/mark-contact-finished'
          : 'message/mark-contact-unfinished'
        // A falsy result counts as failed and leaves the listed row as it was.
        if (!(await session.postForResult(path, { id }))) return false
        // Finishing also clears the reminder: 1 with '0', and the other way round 0 with '1'.
        const [isfinished, reminded] = isFinished ? [1, '0'] : [0, '1']
        listener.onRowsChanged([id], { rows: [{ id, isfinished, reminded }] })
        return true
      },
      {
        done: translateKey('common.success'),
        failed: translateKey('common.failed'),
        recheck: () => listener.onRowsChanged([id], {}),
      },
    ),
})

export const finishedMarks = [markContactFinished(true), markContactFinished(false)]
