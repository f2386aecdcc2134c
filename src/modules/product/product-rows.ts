import { textOf, type JsonMap } from '@/core/json'
import { BillRows } from '@/bills/list/bill-rows'
import { readSystemOption } from '@/dict/system-options'

const APPROVAL_OPTION = 50116

export class ProductRows extends BillRows {
  override readonly picture = {}
  private hasApproval = false

  override async load() {
    this.hasApproval = [1, 2].includes(await readSystemOption(APPROVAL_OPTION))
  }

  override buildStatusTags(row: JsonMap) {
    return this.hasApproval ? super.buildStatusTags(row) : []
  }

  override deleteListRow(row: JsonMap) {
    const id = this.idOf(row)
    const data = { data: [id], status: textOf(row.status) || '0' }
    return this.runDelete(
      () => this.session.postForResult('product/batch-delete', data),
      () => this.onRowsChanged([id], { removed: true }),
    )
  }
}
