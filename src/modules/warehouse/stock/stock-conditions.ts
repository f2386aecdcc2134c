/*
 * Turns what a user enters or scans into the query for the stock. The conditions live in two
 * schemes, one for the advanced search and one for scanned labels, which load makes once and then
 * refreshes, so it has to finish before schemeOf or buildStockQueryRequest is called. An advanced
 * query is built straight from the field values and the products last picked. A scanned one goes
 * on to have names and the barcode replaced by keys and codes, which can fail or need an answer
 * from the user.
 */
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { Model } from '@/core/model'
import type { UserSession } from '@/core/session'
import { translateKey, withCaption } from '@/core/translations'
import { pickDayRange } from '@/bills/conditions/day-range'
import type { QueryScheme } from '@/bills/conditions/query-scheme'
import type { DictionaryItem } from '@/dict/dictionary'
import { dictionaryCache, isSearchedByServer } from '@/dict/dictionary-cache'
import type { FormField } from '@/forms/record/form-field'
import { askMeanwhile } from '@/ui/overlay/run-operation'
import { openSelectionSheet } from '@/ui/sheets'
import {
  filledConditions,
  makeScheme,
  pickProductsForQuery,
  type Condition,
} from '@/warehouse/conditions'
import { isWarehouseParamOn, warehouseParams } from '@/warehouse/parameters'

const { lots, skus, places } = warehouseParams
const flag = (name: string, caption: string): Condition => ({ name, caption, type: 'flag' })
/**
 * The editor leaves it to the user whether the text must match exactly; buildStockQueryRequest
 * reads that from strictMatch.
 */
const strict = (name: string, caption: string): Condition => ({ name, caption, editor: 'etStrict' })

/**
 * The names are also the keys of the query, and those in texts and flags must be spelled alike.
 * The parent of location_id ties the places offered to the chosen warehouse.
 */
const advanced: readonly Condition[] = [
  {
    name: 'contract_type',
    caption: 'warehouse.type_of_contract',
    dictionary: 'Dict_ContractType',
  },
  strict('contract_no', 'warehouse.contract_no'),
  { name: 'cust_op_code', caption: 'approval.salesman', dictionary: 'DictUser' },
  { name: 'storage_id', caption: 'module.warehouse', dictionary: 'DictStorage', isMultiple: true },
  {
    name: 'location_id',
    caption: 'warehouse.cargo_space',
    dictionary: 'Dict_Location',
    isMultiple: true,
    parent: 'storage_id',
  },
  strict('goods_code', 'warehouse.product_code'),
  strict('spec_no', 'warehouse.specification_code'),
  strict('goods_c_name', 'quotation.chinese_name'),
  strict('goods_e_name', 'warehouse.english_name'),
  { name: 'pro_type', caption: 'warehouse.product_list', dictionary: 'DictProductDir' },
  { name: 'goods_code_list', caption: 'warehouse.select_product', editor: 'etSelectKey' },
  { name: 'goods_spec', caption: 'warehouse.specifications' },
  { name: 'time_begin', caption: 'warehouse.query_date', type: 'date' },
  { name: 'time_end', caption: 'warehouse.query_date', type: 'date' },
  { name: 'view_unit_type', caption: 'warehouse.display_unit', editor: 'etSelectKey' },
  strict('lot_no', 'warehouse.batch'),
  strict('sku_no', 'warehouse.feature_code'),
  flag('is_virtual', 'warehouse.show_virtual_inventory'),
  flag('view_storage', 'warehouse.show_dynamic_inventory'),
  flag('is_show_zero', 'warehouse.show_zero_inventory'),
  flag('product_active', 'warehouse.deactivate_product_inventory'),
  flag('HideStopStorage', 'warehouse.hide_deactivated_repositories'),
]

/** Each of them is typed, or read from a label. */
const scanned: readonly Condition[] = [
  { name: 'contract_no', caption: 'warehouse.contract_no' },
  { name: 'storage_id', caption: 'module.warehouse' },
  { name: 'location_id', caption: 'warehouse.cargo_space' },
  { name: 'goods_code', caption: 'warehouse.product_code' },
  { name: 'spec_no', caption: 'warehouse.specification_code' },
  { name: 'bar_code', caption: 'warehouse.product_barcode' },
  { name: 'lot_no', caption: 'warehouse.batch' },
  { name: 'sku_no', caption: 'warehouse.feature_code' },
  flag('is_virtual', 'warehouse.show_virtual_inventory'),
  flag('is_show_zero', 'warehouse.show_zero_inventory'),
]

/**
 * The position is the key that is sent, so the order matters: the purchasing unit is 2. The
 * default of -1 applies while none is chosen.
 */
const units = ['warehouse.standard_unit', 'warehouse.sales_unit', 'warehouse.purchasing_unit']

/**
 * These are sent as a pair of value and is_accurate. A text condition not named here, such as
 * goods_spec, goes out as a plain string.
 */
const texts = 'contract_no sku_no lot_no goods_code spec_no goods_c_name goods_e_name'.split(' ')
/**
 * Their values are sent as numbers, so a ticked flag becomes 1.
 */
const flags = 'product_active is_virtual view_storage HideStopStorage is_show_zero'.split(' ')

/** In the order of their tabs. */
type StockSearch = 'advanced' | 'scanned'

/** By what the stock is searched. It keeps what was entered, for the next time. */
export class StockConditions extends Model {
  /**
   * Undefined until the first load has succeeded. Afterwards the same schemes stay, and with them
   * what was entered.
   */
  private schemes: Record<StockSearch, QueryScheme> | undefined
  /**
   * The products of the last choice, set by the picker. They are kept beside the field because the
   * query also needs their specification numbers.
   */
  private products: readonly JsonMap[] = []

  constructor(private readonly session: UserSession) {
    super()
  }

  schemeOf(search: StockSearch) {
    if (!this.schemes) throw new Error('the conditions are not loaded')
    return this.schemes[search]
  }

  /**
   * The first call makes the schemes, a later one reuses them and loads the dictionaries of the
   * advanced row again; the scanned conditions use none. The parameters are asked each time, so a
   * field hidden after a failed answer can reappear.
   */
  async load() {
    const known = this.schemes
    // What the company uses, and what there is to choose from, may not have been told the last time.
    const [hasPlaces, hasLots, hasSkus, schemes] = await Promise.all([
      isWarehouseParamOn(places),
      isWarehouseParamOn(lots),
      isWarehouseParamOn(skus),
      known ?? this.makeSchemes(),
      known?.advanced.row.loadRowDictionaries(),
    ])
    const show = ({ row }: QueryScheme, name: string, isShown: boolean) => {
      const field = row.findFormField(name)
      if (field) field.is_visible = isShown
    }
    // The places are shown or hidden in both searches, lots and feature codes in the scanned one
    // alone.
    for (const scheme of Object.values(schemes)) show(scheme, 'location_id', hasPlaces)
    show(schemes.scanned, 'lot_no', hasLots)
    show(schemes.scanned, 'sku_no', hasSkus)
    // Set last, so that a first load that fails leaves nothing half made and the next call starts
    // anew.
    this.schemes = schemes
  }

  /** What the server is asked. Fails where something was scanned that there is not; undefined: the user has given up. */
  async buildStockQueryRequest(search: StockSearch): Promise<JsonMap | undefined> {
    const scheme = this.schemeOf(search)
    // Defaults for conditions left empty; a filled field overwrites its own.
    const query: JsonMap = {
      contract_type: -1,
      pro_type: -1,
      product_active: 0,
      view_unit_type: '-1',
    }
    for (const field of filledConditions(scheme)) {
      const { field_name: name } = field
      const value = typeof field.value === 'string' ? field.value.trim() : field.value
      if (flags.includes(name)) query[name] = Number(value)
      else if (texts.includes(name)) {
        // A scanned text has to match exactly, whatever the field says.
        const isAccurate = search === 'scanned' || field.strictMatch
        // A text of nothing but blanks is empty after trimming and is left out.
        if (value) query[name] = { value, is_accurate: isAccurate ? 1 : 0 }
      } else if (name === 'contract_type' || name === 'pro_type') {
        // No selection, or one with an empty key, falls back to -1.
        query[name] = Number(field.selectedItems[0]?.key || -1)
      } else if (field.dictionary) {
        // Fields keep the captions of some dictionaries.
        query[name] = field.selectedItems.map((item) => item.key || item.value).join(',')
      } else query[name] = textOf(value)
    }
    if (search === 'advanced') {
      // The products of an earlier choice may still be kept, so they count only while the field
      // itself is filled.
      if (!query.goods_code_list) return query
      const numbers = this.products.map(({ specno }) => textOf(specno))
      return { ...query, specno_list: numbers.join(',') }
    }
    // The warehouse field goes along because a scanned place can decide the warehouse, which is
    // then written back into it.
    return this.resolveScanned(query, scheme.row.findFormField('storage_id'))
  }

  private async makeSchemes() {
    const [advancedScheme, scannedScheme] = await Promise.all([
      makeScheme(advanced),
      makeScheme(scanned),
    ])
    const { row } = advancedScheme
    const unit = row.findFormField('view_unit_type')
    if (unit)
      unit.options = units.map((key, index) => ({ key: `${index}`, text: translateKey(key) }))
    // Both are called the same: only together they tell which is the first.
    const [from, to] = ['time_begin', 'time_end'].map((name) => row.findFormField(name))
    // Either field opens the same picker, which is given both, so a range is entered in one go.
    if (from && to) from.openPicker = to.openPicker = () => pickDayRange(from, to)
    pickProductsForQuery(
      row.findFormField('goods_code_list'),
      (products) => (this.products = products),
    )
    return { advanced: advancedScheme, scanned: scannedScheme }
  }

  /** Labels say names, and the server wants keys. */
  private async resolveScanned(
    { bar_code, ...query }: JsonMap,
    warehouse: FormField | undefined,
  ): Promise<JsonMap | undefined> {
    if (query.storage_id) {
      const [found] = await findEntries('DictStorage', textOf(query.storage_id))
      // The name gives way to its key, as fail throws when there is no entry: 余姚周转仓 becomes 2.
      query.storage_id = found?.key ?? fail('module.warehouse', query.storage_id)
    }
    // This has to follow the warehouse step, since findPlace compares the warehouse of a place
    // with a key and not with a name.
    if (query.location_id) {
      const place = await this.findPlace(textOf(query.location_id), textOf(query.storage_id))
      // The user has closed the question without an answer, so the search is dropped without an
      // error.
      if (!place) return undefined
      query.location_id = place.key
      // The place decides: with no warehouse entered and place 102 chosen, the query gets
      // warehouse 1. Its name is put into the field, so the next search with this place need not
      // ask again.
      if (place.filter && query.storage_id !== place.filter) {
        query.storage_id = place.filter
        warehouse?.enterValue((await nameOfWarehouse(place)) ?? '')
      }
    }
    // The barcode itself was taken out of the query by the destructuring; the codes it stands for
    // are sent instead.
    if (!bar_code) return query
    return { ...query, ...(await this.lookupProductCodes(textOf(bar_code))) }
  }

  /** Several warehouses can have a place of that name. */
  private async findPlace(name: string, warehouse: string): Promise<DictionaryItem | undefined> {
    const found = await findEntries('Dict_Location', name)
    if (!found.length) fail('warehouse.cargo_space', name)
    // A place in the entered warehouse wins: A-02 with warehouse 2 gives 202 without a question.
    const own = found.find(({ filter }) => filter === warehouse)
    // A name that occurs once needs no question either, even when no warehouse was entered.
    if (own || found.length === 1) return own ?? found[0]
    const options = await Promise.all(
      found.map(async (place) => ({
        key: place.key,
        text: (await nameOfWarehouse(place)) ?? place.filter,
      })),
    )
    const sheet = { title: translateKey('module.warehouse'), searchable: true }
    // The search runs under a blocking overlay, which has to give way while the user answers.
    const chosen = await askMeanwhile(() => openSelectionSheet(options, sheet))
    // A dismissed sheet leaves no key to match, so the result is undefined and the caller gives
    // up.
    return found.find(({ key }) => key === chosen?.key)
  }

  /**
   * One barcode can stand for several products. Both lists are built from the same products in the
   * same order, so their entries correspond; one page of up to 50 is asked for.
   */
  private async lookupProductCodes(code: string) {
    const data = { value: code, page_size: 50, page_index: 1, module_id: 0 }
    const answer = await this.session.loadData('product/code', { data })
    const products = listMaps(answer?.data)
    // An answer without products must fail here, since empty lists would no longer name what was
    // scanned.
    if (!products.length) fail('warehouse.product_barcode', code)
    return {
      goods_code_list: products.map((product) => textOf(product.code)).join(','),
      specno_list: products.map(({ specno }) => textOf(specno)).join(','),
    }
  }
}

/** The entries of that very name, wherever the dictionary is searched. */
async function findEntries(dictionaryName: string, name: string) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName)
  // A dictionary that could not be loaded looks like one without a match, so the callers report
  // the name as not found.
  if (!dictionary) return []
  const isNamed = ({ value }: DictionaryItem) => value === name
  if (!isSearchedByServer(dictionary)) return dictionary.items.filter(isNamed)
  // The result is still compared with the exact name below, so a looser match by the server does
  // no harm.
  const page = await dictionaryCache().fetchDictionaryPage(dictionary, { search: name })
  const owner = dictionary.filter_field.toLowerCase()
  // Rows from the server carry their warehouse in a column named by the dictionary, here in lower
  // case. Copying it into filter as text, 2 becoming the string 2, lets findPlace treat both kinds
  // of entries alike.
  return page.filter(isNamed).map((item) => ({ ...item, filter: textOf(item.extra?.[owner]) }))
}

/**
 * Can be undefined, for which one caller shows the key of the warehouse and the other an empty
 * field.
 */
const nameOfWarehouse = async ({ filter }: DictionaryItem) =>
  (await dictionaryCache().loadDictionary('DictStorage'))?.getDictionaryValueByKey(filter)

/**
 * As it never returns, it can stand behind ?? and the value before it counts as present from there
 * on.
 */
function fail(caption: string, value: unknown): never {
  throw new Error(`${withCaption(caption, value)}${translateKey('warehouse.not_found')}!`)
}
