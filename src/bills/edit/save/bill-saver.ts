import { listMaps, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showWarningToast } from '@/ui/overlay'
import type { Bill } from '../../model/bill'
import { buildSaveBody } from './save-body'

/** What a save needs of the page that edits the bill. */
export interface SavedPage {
  readonly bill: Bill
  readonly isModified: boolean
  showNewerVersion(id: number): Promise<void>
}

/** Brings a bill to the server: once, whatever the connection does, and over nobody else's changes. */
export class BillSaver {
  private readonly session = currentSession()
  /** The server may have done the last save: no answer came. */
  private isUnanswered = false

  constructor(private readonly page: SavedPage) {}

  /** Answers the id of the record if the last save has reached the server after all, and nothing is left to save. */
  async findSavedRecord() {
    if (!this.isUnanswered) return 0
    const { page } = this
    const id = page.bill.id > 0 ? page.bill.id : await this.findStoredRecord()
    if (id) await page.showNewerVersion(id)
    this.isUnanswered = false
    return page.isModified ? 0 : id
  }

  /** Answers the id of the record that the server now has; 0: the user has to look at it once more. */
  async saveBillWithCustomTables() {
    const { page } = this
    try {
      return await this.send()
    } catch (error) {
      this.isUnanswered = error instanceof RequestError && error.mayHaveArrived
      const isOutdated = !this.isUnanswered && page.bill.id > 0 && (await this.takeUpNewerRecord())
      if (!isOutdated) throw error
      showWarningToast(translateKey('common.changed_by_others'))
      return 0
    }
  }

  private async send() {
    const { bill } = this.page
    const { module } = bill.model
    const data = buildSaveBody(bill)
    const answer = await this.session.getPostData(`${module.module_name}/save`, { data })
    const key = listMaps(answer?.data).find(
      ({ name }) => textOf(name).toLowerCase() === module.fields.id,
    )
    const id = Number(key?.value ?? bill.id)
    if (answer && id > 0) return id
    const message = translateKey('common.request_exception')
    throw new RequestError(message, { cause: new Error('the answer names no record') })
  }

  /**
   * Whether the server has refused the save because of somebody else, whose version the user now sees. If that can't be
   * told, the server's own reason counts.
   */
  private async takeUpNewerRecord() {
    const { bill } = this.page
    const { edit_no } = bill.model.module.fields
    try {
      const record = await bill.fetchRecord()
      if (!record || textOf(record[edit_no]) === textOf(bill.head?.data[edit_no])) return false
      await this.page.showNewerVersion(bill.id)
      return true
    } catch (error) {
      debugLog('takeUpNewerRecord: ', error)
      return false
    }
  }

  /** Answers the id that a new record has got; 0: it has not arrived. */
  private async findStoredRecord() {
    const { bill } = this.page
    const { module } = bill.model
    // Its number is known as far as the asterisks.
    const [value] = bill.billNo.split('*')
    const { module_id, quick_search_kind: query_kind } = module
    const data = { module_id, query_kind, value, page_size: 100, page_index: 0 }
    const rows = await this.session.loadDataList(`${module.module_name}/quick-query`, { data })
    const recguid = bill.head?.data.recguid
    const stored = rows.find((row) => recguid && row.recguid === recguid)
    return Number(stored?.[module.fields.id] ?? 0)
  }
}
