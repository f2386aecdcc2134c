import { editModes } from '@/core/edit-modes'
import { isTrue, type JsonMap } from '@/core/json'
import { BillRows, type BillRowsOptions } from '@/bills/list/bill-rows'
import type { ModuleModel } from '@/bills/model/module-model'
import type { BillTag } from '@/bills/model/standing'

export class ContactRecordRows extends BillRows {
  protected override readonly keepsDeleted = false

  constructor(model: ModuleModel, options: BillRowsOptions) {
    const query: BillRowsOptions['query'] = async (request) =>
      (await options.query(request))?.map(withReminder)
    super(model, { ...options, query })
  }

  /** Nobody approves them. */
  override buildStatusTags(): BillTag[] {
    return []
  }

  /** Such a server doesn't look for the record in the same place for a list as for a page. */
  protected override sendRemoval(row: JsonMap) {
    const id = this.idOf(row)
    const key = this.options.listener ? { bill_id: id } : { id }
    return this.session.postForResult('trace/save', {
      ...key,
      edit_mode: editModes.removed,
      fields: { id },
    })
  }
}

/** Servers leave it out, or keep other numbers, where nothing is to be remembered. */
export const withReminder = (row: JsonMap): JsonMap => ({
  ...row,
  reminded: isTrue(row.reminded) ? '1' : '0',
})
