import { BillSearchPage } from '@/bills/search/bill-search-page'

/** The follow-ups of one kind that a search has found. */
export class TrackingSearchPage extends BillSearchPage {
  override readonly nothingFound = 'customer.no_data_found'
}
