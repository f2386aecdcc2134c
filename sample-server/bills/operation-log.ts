import type { BillModule } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import type { Store } from '../store.ts'
import { formatDateTime } from '../texts.ts'

/** What a line of the log tells of. */
export const logTypes = { add: 2, change: 4, remove: 6 }

/** Tells what a user has done with a record. */
export function writeLog(
  { operationLog }: Store,
  { main }: BillModule,
  { name }: User,
  line: { bill_id: number; type: number; log: string },
) {
  operationLog.push({
    id: operationLog.length + 1,
    kind: Number(main.structure.log_kind),
    ...line,
    op_name: name,
    update_time: formatDateTime(Date.now()),
  })
}
