import { shallowReactive } from 'vue'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import type { ImportOffer } from '../model/edit-rules'
import type { ImportScheme } from '../model/import-scheme'
import { Bill } from '../model/bill'
import { BillBlock } from '../model/bill-block'
import { choiceOf } from '../rules/row-rules'
import { loadImportSchemes, makeProductScheme } from './definitions'
import { placeOf, rulesOf, type ImportTable } from './source-rows'

/** In milliseconds; each time it is twice as long. */
const FIRST_WAIT = 500
/** The catalogue of the only table below others that isn't filled from the products. */
const WITHOUT_PRODUCTS = 5005801

/** What the user can fill the tables of a bill with. */
export class ImportOffers {
  /** By the catalogues of the tables. */
  private readonly schemes = shallowReactive(new Map<number, readonly ImportScheme[]>())
  /** By what the module says of them right now. */
  private readonly offers = new Map<number, ImportOffer>()

  constructor(private readonly edited: { readonly isClosed: boolean }) {}

  /** Asks until there is an answer. Nobody is kept from filling the table by hand in the meantime. */
  async load(table: ImportTable) {
    for (let wait = FIRST_WAIT; !this.edited.isClosed; wait *= 2) {
      try {
        return await this.ask(table)
      } catch (error) {
        debugLog('loadImportSchemes: ', error)
        await pause(wait)
      }
    }
  }

  private async ask(table: ImportTable) {
    const { catalog_id } = table
    const [schemes, offer] = await Promise.all([
      loadImportSchemes(catalog_id),
      rulesOf(table).imports?.(placeOf(table)),
    ])
    if (offer) this.offers.set(catalog_id, offer)
    this.schemes.set(catalog_id, schemes)
  }

  /** As far as they are known by now. */
  find(table: ImportTable) {
    if (table instanceof Bill && keepsGoods(table)) return []
    return this.findAll(table).filter(this.offers.get(table.catalog_id) ?? (() => true))
  }

  /** Also those that the module doesn't offer. What belongs to goods and consists of products can always be filled with them. */
  findAll(table: ImportTable) {
    const listed = this.schemes.get(table.catalog_id) ?? []
    const own = ownImportOf(table)
    if (!own || listed.some(({ import_type }) => import_type.startsWith('product'))) return listed
    return [...listed, makeProductScheme(own)]
  }
}

/** The import by which a row below others follows the product that is chosen for it. */
export function ownImportOf(table: ImportTable) {
  const isBelow = table instanceof BillBlock && table.link && table.catalog_id !== WITHOUT_PRODUCTS
  return isBelow ? choiceOf(table.kind.goods)?.importKind : undefined
}

/** Whoever can't add goods by hand doesn't get them with another bill either. */
const keepsGoods = (bill: Bill) =>
  bill.blocks.some(({ kind }) => kind.goods && kind.keepsRows?.(bill))
