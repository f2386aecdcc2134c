import type { JsonMap } from '@/core/json'
import type { QueryScheme } from '../search/query-scheme'
import type { BoxType } from './list-boxes'

/** What a page of a record tells the list that opened it. */
export interface RecordListener {
  /**
   * An operation has changed where the records stand: their new rows, as far as the server told them, show or leave the
   * list as it fits. `removed`: they are gone for good.
   */
  onRowsChanged(
    ids: readonly number[],
    change: { rows?: readonly JsonMap[]; removed?: boolean },
  ): void
  /** A record was saved; the values are those of its row that are known to have changed. */
  onRecordSaved(id: number, values: JsonMap): void
}

/** Opens a record to look at. */
export class BillViewRouteArgs {
  constructor(
    readonly billId: number,
    readonly list?: RecordListener,
  ) {}
}

/** Opens a module's list other than by its name alone. */
export class BillListRouteArgs {
  /** `boxType`: begins with the first box of that kind. `warningId`: shows what a warning of the home page counts. */
  constructor(readonly options: { boxType?: BoxType; warningId?: number }) {}
}

/** Opens a module's search with what it is to look for. */
export class BillSearchRouteArgs {
  /** `fieldName`: the field that the text stands in; otherwise any. */
  constructor(readonly search: { text?: string; fieldName?: string; scheme?: QueryScheme }) {}
}
