import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { perSession, type UserSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { BillRows } from '@/bills/list/bill-rows'
import type { BillTag } from '@/bills/list/status-tags'
import { parseListBox } from '@/bills/model/list-boxes'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readSystemOption } from '@/dict/system-options'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { CustomerActions, IN_PUBLIC_POOL } from './customer-actions'

const APPROVAL_OPTION = 10006
/** The server's name for the form of customers among those with important fields. */
const CUSTOMER_DETAIL = '1000101'

const publicTag: BillTag = { caption: 'customer.public', colour: 'blue' }

/** The fields that a user sees only of customers whom he may work with; in lower case. */
const importantFields = perSession((session) => {
  const load = async () => {
    const data = { table_name: ['Important_Fields'] }
    const rows = (await session.getPostData('common/cache-data', { data }))?.Important_Fields
    return (Array.isArray(rows) ? rows : [])
      .filter(isJsonMap)
      .filter(
        (row) => textOf(row.importantdetailid) === CUSTOMER_DETAIL && textOf(row.checked) === '1',
      )
      .map(({ fieldname }) => textOf(fieldname).toLowerCase())
  }
  let fields: Promise<string[]> | undefined
  return () => {
    fields ??= load().catch((error: unknown) => {
      fields = undefined
      throw error
    })
    return fields
  }
})

export class CustomerRows extends BillRows {
  override readonly picture = { initials: true, round: true, size: 36 }
  private hasApproval = false
  private hiddenFields: readonly string[] = []

  override async load() {
    this.hasApproval = [1, 2].includes(await readSystemOption(APPROVAL_OPTION))
    this.hiddenFields = await importantFields(this.session)()
  }

  override buildStatusTags(row: JsonMap): BillTag[] {
    // Customers are only approved; nothing is carried out with them.
    const tags = this.hasApproval ? super.buildStatusTags({ ...row, execstatus: '' }) : []
    return textOf(row.status) === IN_PUBLIC_POOL ? [...tags, publicTag] : tags
  }

  /** The second flag of a customer hides his important fields. */
  override rewriteText(text: string, fieldName: string, row: JsonMap) {
    const flags = textOf(row.operpurview)
    const isHidden = flags.length > 3 && flags[1] === '1' && this.hiddenFields.includes(fieldName)
    return isHidden ? '******' : text
  }

  override rowActions(row: JsonMap): SwipeAction[] {
    const isInPool = textOf(row.status) === IN_PUBLIC_POOL
    return isInPool ? [this.sheetAction(row)] : super.rowActions(row)
  }

  protected override buildFurtherActionItems(row: JsonMap) {
    return new CustomerActions(row, this).load()
  }
}

/** The list of customers is divided by their types. */
export async function loadCustomerTypeBoxes(session: UserSession) {
  const types = await dictionaryCache(session).loadDictionary('DictCustType')
  const all = { box_id: 0, box_name: translateKey('customer.customer_type') }
  const boxes = (types?.items ?? []).map(({ key, value }) => ({ box_id: key, box_name: value }))
  return [all, ...boxes].map(parseListBox)
}
