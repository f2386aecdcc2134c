import { formatNumberText, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { asQuestion, translateKey, withCaption } from '@/core/translations'
import { unitFieldOf, type OpenBill } from '@/bills/model/block-kind'
import { chooseProduct } from '@/bills/import/choose-source'
import type { BillBlock } from '@/bills/model/bill-block'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readModuleParameter } from '@/dict/system-options'
import { FieldDefinition } from '@/forms/fields/definition'
import { formatFieldValueForDisplay } from '@/forms/display/field-value'
import type { FormField } from '@/forms/record/form-field'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { scanCodeText } from '@/scan/open'
import { showConfirmDialog } from '@/ui/dialogs'
import { showInfoToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { readWarehouseParam, warehouseParams } from '../parameters'
import { goingIn, isUndivided, placesBelow, sumOf, warehouseKey, type StockSide } from '../places'
import { countWholeUnits, limitsBeside, piecesIn, settleDifference, spread } from '../stock-places'
import { loadStorageFilter } from '../storage-filter'
import { applyScannedQuantity } from './apply-scan'
import {
  countGoods,
  countedIn,
  findLeft,
  findRivals,
  findRoom,
  findRowFor,
  findRowsOf,
  type ScannedGoods,
} from './count-goods'
import {
  lookUpScannedCode,
  findProducts,
  findScanImportConfig,
  loadBroughtValues,
  type ScanLookupResult,
  type StockLocationRow,
  type ProductWay,
  type ScanImportConfig,
} from './look-up'

/** How goods are scanned into the bills of a module. */
export interface ScanWay {
  side: StockSide
  /** The goods are products of the company. Otherwise they are those of another bill. */
  products?: ProductWay
  /** The parameter by which a company asks for exactly as many as the other bill has. */
  exactParameter?: number
  /** What the goods say of themselves besides. */
  values?: JsonMap
}

/** What was scanned last, to be read at a glance. */
interface Imported {
  name: string
  quantity: string
}

const quantityType = { data_type: 3, precision: 6 }
const [warehouseField, quantityField, placeField, stockField] = [
  'storageid',
  'quantity',
  'locationid',
  'stock',
] as const

/** Scans goods into a bill, one code after the other: the number of the bill they come from, then what is on each box. */
export class ScanImport extends Page {
  bill: ScanImportConfig | undefined
  found: ScanLookupResult | undefined
  /** The quantity and the warehouse. */
  readonly form: RecordRowModel
  /** The places that the goods are put into, or come from. */
  places: RecordRowModel[] = []
  last: Imported | undefined
  count = 0
  private isBusy = false
  private readonly goods: ScannedGoods

  constructor(
    edited: OpenBill,
    block: BillBlock,
    private readonly way: ScanWay,
  ) {
    super()
    this.goods = { edited, block, side: way.side, places: undefined }
    this.form = makeForm({
      [quantityField]: ['public.number_of_entries', quantityType],
      [warehouseField]: ['module.warehouse', { data_type: 1, dict_name: 'DictStorage' }],
    })
    this.form.onFieldChange(({ field }) => {
      if (field === this.fieldOf(warehouseField)) this.selectWarehouse()
      else this.fillPlaces(Number(field.value) || 0)
    })
  }

  get isFromBill() {
    return !this.way.products
  }

  get isComing() {
    return this.way.side.warehouse === goingIn.warehouse
  }

  /** What the one large button does next. */
  get nextStep() {
    if (this.isFromBill && !this.bill) return 'public.scan_code_query_number'
    if (!this.found) return 'warehouse.scan_goods'
    return this.isThere ? 'warehouse.scan_next' : 'warehouse.import_and_scan'
  }

  /** Whether the bill has the goods already, or others have brought all of them, and nobody has entered more. */
  private get isThere() {
    const { isFromBill, found, booked, quantity } = this
    const isUnknown = isFromBill && found?.quantity === undefined
    return !quantity && !isUnknown && (!!booked || found?.quantity === 0)
  }

  /** How many of the found goods the bill has. */
  get booked() {
    return this.found ? sumOf(countGoods(this.found, this.goods), 'quantity') : 0
  }

  /** How many of them it will have; undefined: nobody has said how many come. */
  get total() {
    const { found, warehouse, goods, booked, quantity } = this
    if (!found || !quantity) return undefined
    const row = findRowFor(found, warehouse, goods)
    return sumDecimals([booked, quantity, -(row?.expected ?? 0)])
  }

  /** A number of the found goods, in their unit. */
  tell(quantity: number) {
    const { block } = this.goods
    const name = unitFieldOf(block.kind)
    const unit = block.fields.find(({ dataKey }) => dataKey === name)
    const text = formatFieldValueForDisplay(unit, this.found?.values[name])
    return `${formatNumberText(quantity)} ${text}`.trim()
  }

  async goOn() {
    if (this.isFromBill && !this.bill) return this.scanDocumentNumber()
    // What is there already is put in once more only by those who say so.
    if (!this.found || this.isThere || (await this.runScanImport())) await this.scanImportBarcode()
  }

  protected override async load() {
    const [hasPlaces] = await Promise.all([
      readWarehouseParam(warehouseParams.places),
      dictionaryCache().loadDictionaries(['DictStorage', 'Dict_Location']),
      loadStorageFilter(this.fieldOf(warehouseField)),
    ])
    this.goods.places = hasPlaces ? placesBelow(this.goods.block) : undefined
    const warehouse = this.fieldOf(warehouseField)
    if (warehouse) warehouse.is_visible = this.hasWarehouse
    this.resetForNextCode()
  }

  /** Nothing changes unless the number leads to a bill. */
  async scanDocumentNumber() {
    const { session, moduleName } = this
    if (!(await this.confirmCancel())) return
    const number = await scanCodeText()
    const bill = number && (await lookUp(() => findScanImportConfig(session, moduleName, number)))
    if (bill === undefined) showInfoToast(translateKey('public.please_configure_first'))
    if (!bill) return
    this.bill = bill
    this.resetForNextCode()
  }

  /** Nothing changes unless the code leads to goods. */
  async scanImportBarcode() {
    const { bill, isFromBill } = this
    if (isFromBill && !bill) {
      return showInfoToast(translateKey('public.scan_code_query_number'))
    }
    const code = await scanCodeText()
    const goods = code && (await lookUp(() => this.findGoods(code)))
    if (goods === undefined) showInfoToast(translateKey('public.product_not_found'))
    const chosen = goods && (await chooseGoods(goods))
    if (!chosen || this.closed) return
    this.resetForNextCode()
    this.found = chosen
    for (const field of this.form.fields) field.is_readonly = false
    this.fieldOf(quantityField)?.setFieldValue(this.likelyQuantity(chosen))
    this.fieldOf(warehouseField)?.setFormFieldValue(this.likelyWarehouse(chosen))
    showInfoToast(this.tellUsedUp(chosen))
  }

  addSlotRow({ warehouse, place }: Partial<StockLocationRow> = {}, quantity?: number) {
    const owner = warehouse ?? this.warehouse
    if (!owner) return showInfoToast(translateKey('public.please_select_warehouse'))
    const row = makeForm({
      [placeField]: ['warehouse.cargo_space', { data_type: 1, dict_name: 'Dict_Location' }],
      [quantityField]: ['public.number_slots', quantityType],
      [stockField]: ['public.inventory_quantity', { data_type: 1, is_readonly: true }],
    })
    const shownStock = row.findFormField(stockField)
    if (shownStock) shownStock.is_visible = !this.isComing
    const location = row.findFormField(placeField)
    if (location) location.filterValue = owner
    // What lies in no place of its warehouse leaves from none.
    const isInNone = !this.isComing && place === 0
    const [first] = location?.dictionary?.filterDictionaryItems(owner) ?? []
    location?.setFieldValue(isInNone ? place : place || first?.key)
    row.findFormField(quantityField)?.setFieldValue(quantity)
    this.showStock(row, owner)
    row.onFieldChange(({ field }) => {
      if (field === location) this.showStock(row, owner)
      if (field === row.findFormField(quantityField)) this.sumSlotQuantities()
    })
    this.places.push(row)
  }

  /** How much lies in the place of a row, as far as the found goods tell. */
  private showStock(row: RecordRowModel, warehouse: string) {
    const key = textOf(row.data[placeField])
    const here = this.found?.places.filter(
      (other) => other.warehouse === warehouse && `${other.place}` === key,
    )
    const stocks = here?.map(({ stock }) => stock) ?? []
    const text = stocks.length ? formatNumberText(sumDecimals(stocks)) : undefined
    row.findFormField(stockField)?.setFieldValue(text)
    row.data.unit = here?.[0]?.unit
  }

  /** What has lost its place still has to be put somewhere: the quantity stays. */
  removeSlotRow(row: RecordRowModel) {
    this.places = this.places.filter((other) => other !== row)
  }

  /** Answers whether goods that aren't in yet may go. */
  async confirmCancel() {
    if (!this.found || !this.fieldOf(quantityField)?.text) return true
    const question = asQuestion(translateKey('customer.whether_to_cancel'))
    return (await showConfirmDialog(question)) === 'yes'
  }

  /** Puts the found goods into the bill. Answers whether they are there now. */
  async runScanImport() {
    const { found } = this
    if (this.isBusy) return false
    this.isBusy = true
    const work = async () => {
      const problem = await this.findProblem()
      showInfoToast(problem)
      return !problem && !!found && this.book(found)
    }
    const isDone = await runOperation(work, { done: translateKey('public.import_successful') })
    this.isBusy = false
    if (isDone) this.resetForNextCode()
    return isDone
  }

  private async book(found: ScanLookupResult) {
    const { goods, warehouse, quantity, way } = this
    const places = this.places.map(readPlace)
    const scanned = { warehouse, quantity, places, values: way.values ?? {} }
    const row = await applyScannedQuantity(goods, found, scanned)
    if (!row) return false
    const { goodscode, specno, goodscname } = row.data
    const name = [goodscode, specno, goodscname].map(textOf).filter(Boolean).join(' ')
    this.last = { name: name || found.name || found.code, quantity: this.tell(quantity) }
    this.count += 1
    return true
  }

  /** Why the goods can't be put in yet. */
  private async findProblem() {
    const { bill, found, places, quantity } = this
    if (this.isFromBill && !bill) return translateKey('public.scan_code_get_number')
    if (!found) return translateKey('public.scan_the_code_get')
    const field = this.fieldOf(quantityField)
    if (!field?.text) return translateKey('public.input_cannot_empty')
    if (field.message || !(quantity > 0)) return translateKey('public.wrong_input')
    if (this.hasWarehouse && !this.warehouse) {
      return translateKey('public.please_select_warehouse')
    }
    const lack = this.tellUsedUp(found)
    if (lack) return lack
    const isExact = found.quantity === undefined || quantity === found.quantity
    if (!isExact && (await this.asksForExactQuantity())) {
      const goods = withCaption('public.barcode', found.code)
      return `${goods} ${translateKey('public.inconsistent_number_sources')}`
    }
    const isPlaced = !places.length || this.placed === quantity
    return isPlaced ? '' : translateKey('public.quantity_does_not_match')
  }

  /** What the other bill has no more of can only be added to goods that are here. */
  private tellUsedUp(found: ScanLookupResult) {
    const isLeft = !found.isUsedUp || found.quantity !== 0
    if (isLeft || findRowFor(found, this.warehouse, this.goods)) return ''
    return translateKey('common.import_nothing', this.bill?.number)
  }

  private async asksForExactQuantity() {
    const { exactParameter } = this.way
    return !!exactParameter && (await readModuleParameter(exactParameter)) === '1'
  }

  private async findGoods(code: string) {
    const { session, moduleName, bill, way } = this
    const goods = way.products
      ? await findProducts(session, way.products, code)
      : bill && (await lookUpScannedCode(session, moduleName, bill, code))
    if (!goods?.length) return undefined
    await this.goods.places?.load()
    return Promise.all(goods.map((found) => this.findWhatIsLeft(found)))
  }

  private async findWhatIsLeft(found: ScanLookupResult): Promise<ScanLookupResult> {
    const { goods, isComing } = this
    const rows = findRowsOf(found, goods)
    // Where goods of an import lie, and how many, can still be on its way.
    const [brought] = await Promise.all([
      loadBroughtValues(this.session, found),
      ...rows.map((row) => row.settle()),
    ])
    // Where nothing is left, the last goods from there are likely to count as it does.
    const values = brought ?? countedIn(rows.at(-1)?.data, goods)
    const known = { ...found, values: { ...found.values, ...values }, isUsedUp: !brought }
    const left = findLeft(known, goods)
    return isComing ? { ...left, places: findRoom(found, goods) } : left
  }

  /** What the bill expects, as far as it is left. */
  private likelyQuantity(found: ScanLookupResult) {
    const expected = sumOf(countGoods(found, this.goods), 'expected')
    const known = [expected, found.quantity ?? 0].filter((number) => number > 0)
    return known.length ? Math.min(...known) : undefined
  }

  /** Where the goods lie or can go, or that of the whole bill. */
  private likelyWarehouse({ places }: ScanLookupResult) {
    const { storageid } = this.goods.edited.bill.head?.data ?? {}
    // What the bill has emptied has nothing for the next box.
    const hasSome = (place: StockLocationRow) =>
      this.findStocks([place], place.warehouse).some((limit) => limit > 0)
    const near = (!this.isComing && places.find(hasSome)) || places.find((one) => one.warehouse)
    return near?.warehouse || warehouseKey(storageid) || undefined
  }

  /** The goods go to the places of the warehouse where such goods lie, or come from there. */
  private selectWarehouse() {
    this.places = []
    const { found, warehouse, hasPlaces, isComing, quantity } = this
    if (!found || !warehouse || !hasPlaces) return
    const known = found.places.filter((place) => place.warehouse === warehouse)
    // How much lies in a place doesn't tell how much more goes there.
    const room = known.find(({ place }) => place)
    if (isComing) return this.addSlotRow(room, quantity || undefined)
    const taken = spread(quantity, this.findStocks(known))
    for (const [index, place] of known.entries()) this.addSlotRow(place, taken[index])
  }

  /** How many of the found goods places have, in the unit of these. What the bill takes from there already is gone. */
  private findStocks(
    places: readonly { place: number; stock: unknown }[],
    warehouse = this.warehouse,
  ) {
    const { found, goods, quantity } = this
    if (!found || !goods.places) return []
    const limitIn = limitsBeside(findRivals(found, warehouse, goods), goods.places)
    const stocks = places.map(({ place, stock }) => ({
      limit: limitIn({ locationid: place, amount: stock }),
    }))
    return countWholeUnits(stocks, piecesIn(found.values), quantity).map(({ limit }) => limit)
  }

  /** Nobody needs to say twice how many there are: the places settle the difference among them. */
  private fillPlaces(quantity: number) {
    const places = this.places.map(readPlace)
    const stocks = this.isComing ? [] : this.findStocks(places)
    const limited = places.map(({ quantity: chosen }, index) => ({
      chosen,
      limit: stocks[index] ?? quantity,
    }))
    for (const [index, taken] of settleDifference(quantity, limited).entries()) {
      this.places[index]?.findFormField(quantityField)?.setFieldValue(taken || undefined)
    }
  }

  private sumSlotQuantities() {
    this.fieldOf(quantityField)?.setFieldValue(this.placed)
  }

  private get placed() {
    return sumOf(this.places.map(readPlace), 'quantity')
  }

  private resetForNextCode() {
    this.found = undefined
    this.places = []
    for (const field of this.form.fields) {
      field.setFieldValue(undefined)
      field.is_readonly = true
    }
  }

  /** Goods that are only looked at have none yet. */
  private get hasWarehouse() {
    const { block, side } = this.goods
    return block.fields.some(({ dataKey }) => dataKey === side.warehouse)
  }

  /** What comes into a warehouse without places needs none. */
  get hasPlaces() {
    const { goods, isComing, warehouse } = this
    return !!goods.places && !(isComing && isUndivided(warehouse))
  }

  private get quantity() {
    return Number(this.fieldOf(quantityField)?.value) || 0
  }

  private get warehouse() {
    return warehouseKey(this.fieldOf(warehouseField)?.value)
  }

  private fieldOf(name: string): FormField | undefined {
    return this.form.findFormField(name)
  }

  private get session() {
    return this.goods.edited.bill.session
  }

  private get moduleName() {
    return this.goods.edited.bill.model.module.module_name
  }
}

/** A few fields that no form of the server has, by their names. */
function makeForm(fields: Record<string, readonly [caption: string, definition: JsonMap]>) {
  const row = new RecordRowModel(0, 0)
  const definitions = Object.entries(fields).map(
    ([field_name, [caption, definition]]) =>
      new FieldDefinition({ field_name, field_caption: translateKey(caption), ...definition }),
  )
  row.rebuildFormFields({ definitions })
  return row
}

const readPlace = ({ data }: RecordRowModel) => ({
  place: Number(data[placeField]) || 0,
  quantity: Number(data[quantityField]) || 0,
  stock: data[stockField],
  unit: textOf(data.unit),
})

/** Of an article that the other bill has in several rows, the next box is for the first one that still lacks some. */
async function chooseGoods(goods: readonly ScanLookupResult[]) {
  const articleOf = ({ quantity, sourceGuid, name }: ScanLookupResult) =>
    quantity === undefined ? sourceGuid : name
  const choices = [...new Set(goods.map(articleOf))].flatMap((article) => {
    const rows = goods.filter((row) => articleOf(row) === article)
    return rows.find(({ quantity }) => quantity !== 0) ?? rows.slice(0, 1)
  })
  if (choices.length < 2) return choices[0]
  const article = await chooseProduct(choices.map((found) => found.article))
  return choices.find((found) => found.article === article)
}

/** False: the user knows why nothing was found out. */
async function lookUp<Result>(look: () => Promise<Result | undefined>) {
  const answer = await waitForResult(async () => ({ result: await look() }))
  return answer ? answer.result : false
}
