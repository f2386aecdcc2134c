import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import {
  BillSearchPage,
  type BillSearch,
  type SearchBoxOptions,
} from '@/bills/search/bill-search-page'
import type { PageRequest } from '@/ui/lists/paged-rows'
import type { SearchChip } from '@/ui/search-boxes/field-search'
import { CustomerRows } from './customer-rows'
import customer from '.'

/** What a customer can be recognised by, with the server's names. */
const fields = [
  { id: 1, name: 'cust_name', caption: 'customer.client_name' },
  { id: 2, name: 'contact_name', caption: 'customer.contact_name' },
  { id: 3, name: 'contact_mobile', caption: 'customer.contact_phone' },
  { id: 4, name: 'contact_email', caption: 'customer.contact_email' },
]

/** They also come from colleagues, whose customers one may not open. */
class DuplicateRows extends CustomerRows {
  override async openListRow() {}

  override buildStatusTags() {
    return []
  }

  override rowActions() {
    return []
  }
}

/** Tells whether the company knows a customer already. */
class DuplicateSearchPage extends BillSearchPage {
  override get box(): SearchBoxOptions {
    const translated = fields.map((field) => ({ ...field, caption: translateKey(field.caption) }))
    return { fields: translated, single: true }
  }

  protected override async loadQuickSearchFields() {
    return []
  }

  protected override buildTextSearch([chip]: readonly SearchChip[], text: string): BillSearch {
    return { path: 'customer/repeat-check', query: { [chip?.field?.name ?? 'cust_name']: text } }
  }

  /** All at once. Where contacts are searched, each of them has a row. */
  protected override async queryBillList({ index, signal }: PageRequest<JsonMap>) {
    if (!this.search || index > 1) return []
    const { path, query } = this.search
    const rows = await this.session.loadDataList(path, { data: query, signal })
    return rows.map((row) => ({ ...row, id: row.linkid ?? row.id }))
  }
}

export default { ...customer, rows: DuplicateRows, searchPage: DuplicateSearchPage }
