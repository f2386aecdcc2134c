import { DetailRows } from '../rows/detail-rows'

/** They are worked out from the goods of the bill. Papers that lack one of them would be wrong. */
export class SummarizedRows extends DetailRows {
  override get mayAdd() {
    return false
  }

  override get mayDelete() {
    return false
  }
}
