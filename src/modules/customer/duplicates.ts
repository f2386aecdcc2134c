/*
 * Makes a search for duplicates out of the customer module by giving it other rows and another
 * search page. The chosen chip becomes the one parameter of the query, and its name is noted on
 * the rows. From that name the rows know which contact column to add, and the answer is given ids
 * by which contacts can be told apart while their customer stays known for hiding secrets.
 */
import type { JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'
import {
  BillSearchPage,
  type BillSearch,
  type SearchBoxOptions,
} from '@/bills/search/bill-search-page'
import { SECRET_TEXT } from '@/forms/display/shown-field'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'
import type { PageRequest } from '@/ui/lists/paged-rows'
import type { SearchChip } from '@/ui/search-boxes/field-search'
import { CustomerRows } from './customer-rows'
import { importantFields } from './important-fields'
import customer from '.'

/** What a customer can be recognised by, with the server's names. */
const fields = [
  { id: 1, name: 'cust_name', caption: 'customer.client_name' },
  { id: 2, name: 'contact_name', caption: 'customer.contact_name' },
  { id: 3, name: 'contact_mobile', caption: 'customer.contact_phone' },
  { id: 4, name: 'contact_email', caption: 'customer.contact_email' },
]

type Column = readonly [field: string, caption: string, rowOnCard: number]

/** What shows of a customer, and of the contact by whom he was found. */
const columns: readonly Column[] = [
  ['custno', 'customer.customer_code', 1],
  ['shortname', 'customer.customer_abbreviation', 1],
  ['custname', 'customer.client_name', 0],
  ['opname', 'customer.customer_salesman', 2],
]
/**
 * By the names used for searching. A search by cust_name finds no entry here and so adds no
 * column.
 */
const contactColumns: Readonly<Record<string, Column>> = {
  contact_name: ['linkname', 'customer.contact_name', 2],
  contact_mobile: ['linkmobile', 'customer.contact_phone', 2],
  contact_email: ['linkemail', 'customer.contact_email', 2],
}

/** They also come from colleagues, whose customers one may not open. */
class DuplicateRows extends CustomerRows {
  /** What was searched for, by the server's name. */
  searched = ''

  /**
   * Worked out at each reading, because the columns change with the search. The place in the array
   * becomes col_id: four columns take 0 to 3, and that of the contact takes 4.
   */
  override get drawing() {
    const contact = contactColumns[this.searched]
    const shown = contact ? [...columns, contact] : columns
    const layout = new FormLayout(0, 0)
    layout.phone = layout.tablet = parseFormSetFields(
      shown.map(([field_name, caption, row_id], col_id) => ({
        field_name,
        field_caption: translateKey(caption),
        row_id,
        col_id,
      })),
    )
    return { ...super.drawing, layout, picture: undefined }
  }

  override rewriteText(text: string, fieldName: string, row: JsonMap) {
    const form = fieldName.startsWith('link') ? 'contact' : 'customer'
    // The flags belong to the customer, but after a search by contact the row's id is that of the
    // contact, so customerid goes first.
    const customer = { ...row, id: row.customerid ?? row.id }
    return importantFields(this.session).isSecret(form, fieldName, customer) ? SECRET_TEXT : text
  }

  /**
   * The whole answer comes as page 1.
   */
  protected override get hasPages() {
    return false
  }

  override buildStatusTags() {
    return []
  }

  override rowActions() {
    return []
  }
}

/** Tells whether the company knows a customer already. */
class DuplicateSearchPage extends BillSearchPage {
  override readonly nothingFound = 'customer.no_data_found'

  override get box(): SearchBoxOptions {
    const translated = fields.map((field) => ({ ...field, caption: translateKey(field.caption) }))
    return { fields: translated, single: true, hint: translateKey('customer.enter_search_content') }
  }

  protected override async loadQuickSearchFields() {
    return []
  }

  protected override buildTextSearch([chip]: readonly SearchChip[], text: string): BillSearch {
    // Without a chip the text is taken for a customer's name. With the chip for e-mail, 'example'
    // is sent as { contact_email: 'example' }.
    const name = chip?.field?.name ?? 'cust_name'
    if (this.rows instanceof DuplicateRows) this.rows.searched = name
    return { path: 'customer/repeat-check', query: { [name]: text } }
  }

  /** All at once. Where contacts are searched, each of them has a row. */
  protected override async queryBillList({ index, signal }: PageRequest<JsonMap>) {
    const { asked } = this.search
    if (!asked || index > 1) return []
    const { path, query } = asked
    const rows = await this.session.loadDataList(path, { data: query, signal })
    // These rows are the customers themselves and keep their ids.
    if ('cust_name' in query) return rows
    // The order counts: a customerid that the server sends wins over row.id, and the new id
    // replaces the old one last. { id: 3, linkid: 4 } becomes customerid 3 with id 4; without a
    // linkid the id stays 3.
    return rows.map((row) => ({ customerid: row.id, ...row, id: row.linkid || row.id }))
  }
}

export default { ...customer, rows: DuplicateRows, searchPage: DuplicateSearchPage }
