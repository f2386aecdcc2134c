import type { JsonMap } from '@/core/json'

/** What a page of a record tells the list that opened it. */
export interface RecordListener {
  /** The records have changed, or lack in the list from now on. */
  onRowsChanged(ids: readonly number[], change: { rows?: readonly JsonMap[]; removed?: boolean }): void
}

/** Opens a record to look at. */
export class BillViewRouteArgs {
  constructor(
    readonly billId: number,
    readonly list?: RecordListener,
  ) {}
}
