import { textOf, type JsonMap } from '@/core/json'
import type { UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { settleCurrentState } from '@/bills/actions/current-state'
import { BillRows } from '@/bills/list/bill-rows'
import { buildStatusTags, isInTrash, type BillTag } from '@/bills/model/standing'
import { parseListBox } from '@/bills/model/list-boxes'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { CustomerActions, IN_PUBLIC_POOL, type CustomerPlace } from './customer-actions'
import { importantFields } from './important-fields'

const publicTag: BillTag = { caption: 'customer.public', colour: 'blue' }

export class CustomerRows extends BillRows {
  override readonly picture = { initials: true, round: true, size: 36 }
  protected override readonly keepsDeleted = false
  protected override readonly filedBy = ['grouptype']
  /** What the list shows; for a single customer, the list that he was opened from. */
  place = (): CustomerPlace | undefined => {
    const { opener } = this.options
    return opener instanceof CustomerRows ? opener.place() : undefined
  }

  override onRecordLoaded(record: JsonMap) {
    importantFields(this.session).forgetFormer(record)
    super.onRecordLoaded(record)
  }

  override async openListRow(row: JsonMap) {
    importantFields(this.session).rememberRow(row)
    await super.openListRow(row)
  }

  override buildStatusTags(row: JsonMap): BillTag[] {
    // Customers are only approved; nothing is carried out with them.
    const customer = { ...row, execstatus: '' }
    // One who is deleted can be found also where nobody approves any, and the next time he goes for good.
    const tags = isInTrash(row)
      ? buildStatusTags(this.model.module, customer)
      : super.buildStatusTags(customer)
    // The pool's own list need not say it of each.
    const isElsewhere = textOf(row.status) === IN_PUBLIC_POOL && this.place() !== 'pool'
    return isElsewhere ? [...tags, publicTag] : tags
  }

  protected override hasMoreActions(row: JsonMap) {
    return !isInTrash(row)
  }

  protected override buildFurtherActionItems(row: JsonMap) {
    const recheck = () => settleCurrentState(this.model, row, this)
    return new CustomerActions(row, this, this.place(), recheck).load()
  }
}

/** The list of customers is divided by their types. */
export async function loadCustomerTypeBoxes(session: UserSession) {
  const types = await dictionaryCache(session).loadDictionary('DictCustType')
  const all = { box_id: 0, box_name: translateKey('customer.customer_type') }
  const boxes = (types?.items ?? []).map(({ key, value }) => ({ box_id: key, box_name: value }))
  return [all, ...boxes].map(parseListBox)
}
