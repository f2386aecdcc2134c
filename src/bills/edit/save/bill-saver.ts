import { isJsonMap, textOf } from '@/core/json'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { HttpError } from '@/platform/http'
import { showWarningToast } from '@/ui/overlay'
import type { BillEditPage } from '../bill-edit-page'
import { buildSaveBody } from './save-body'

/** Brings a bill to the server: once, whatever the connection does, and over nobody else's changes. */
export class BillSaver {
  private readonly session = currentSession()
  /** The server may have done the last save: no answer came. */
  private isUnanswered = false

  constructor(private readonly page: BillEditPage) {}

  /** Answers the id of the record that the server now has; 0: the user has to look at it once more. */
  async saveBillWithCustomTables() {
    const { page } = this
    if (this.isUnanswered) {
      const hasArrived = await this.takeUpNewerRecord()
      this.isUnanswered = false
      if (hasArrived && !page.isModified) return page.bill.id
    }
    try {
      return await this.send()
    } catch (error) {
      this.isUnanswered = mayHaveArrived(error)
      const isOutdated = !this.isUnanswered && page.bill.id > 0 && (await this.findOut())
      if (!isOutdated) throw error
      showWarningToast(translateKey('common.changed_by_others'))
      return 0
    }
  }

  private async send() {
    const { bill, module } = this.page
    const data = buildSaveBody(bill)
    const answer = await this.session.getPostData(`${module.module_name}/save`, { data })
    if (!answer) throw new RequestError('')
    const values = Array.isArray(answer.data) ? answer.data.filter(isJsonMap) : []
    const key = values.find(({ name }) => textOf(name).toLowerCase() === module.fields.id)
    return Number(key?.value ?? bill.id)
  }

  /** Whether the server has refused the save because of somebody else; if it can't tell, its own reason counts. */
  private findOut() {
    return this.takeUpNewerRecord().catch(() => false)
  }

  /** Answers false when the server has no other version than the one that the user began with. */
  private async takeUpNewerRecord() {
    const id = await this.findNewerRecord()
    if (id) await this.page.showNewerVersion(id)
    return id > 0
  }

  private async findNewerRecord() {
    const { bill, head, module } = this.page
    const { id, edit_no } = module.fields
    if (bill.id > 0) {
      const record = await bill.fetchRecord()
      return record && textOf(record[edit_no]) !== textOf(head.data[edit_no]) ? bill.id : 0
    }
    // Of a new record the number is known as far as its asterisks.
    const [value] = bill.billNo.split('*')
    const { module_id, quick_search_kind: query_kind } = module
    const data = { module_id, query_kind, value, page_size: 100, page_index: 0 }
    const rows = await this.session.loadDataList(`${module.module_name}/quick-query`, { data })
    const { recguid } = head.data
    const stored = rows.filter(isJsonMap).find((row) => recguid && row.recguid === recguid)
    return Number(stored?.[id] ?? 0)
  }
}

function mayHaveArrived(error: unknown) {
  if (!(error instanceof RequestError)) return false
  return error.cause instanceof HttpError || (error.status ?? 0) >= 500
}
