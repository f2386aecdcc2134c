import type { BillBlock } from '../model/bill-block'
import type { EditedBill } from './edited-bill'

/** Opens a row of a part while the bill is edited. */
export class RowEditRouteArgs {
  constructor(
    readonly edited: EditedBill,
    readonly block: BillBlock,
    readonly rowId: number,
    /** `fieldName`: where the user has to mend something. `isAdded`: gone again if he leaves it as it is. */
    readonly options: { fieldName?: string; isAdded?: boolean } = {},
  ) {}
}
