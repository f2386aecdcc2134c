import { markRaw } from 'vue'
import { addDecimals, formatNumberText, sumDecimals } from '@/core/decimals'
import { textOf, type JsonMap } from '@/core/json'
import { asQuestion, translateKey, withCaption } from '@/core/translations'
import type { OpenBill } from '@/bills/model/block-kind'
import { chooseProduct } from '@/bills/import/choose-source'
import type { BillBlock } from '@/bills/model/bill-block'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { readModuleParameter } from '@/dict/system-options'
import { FieldDefinition } from '@/forms/fields/definition'
import type { FormField } from '@/forms/record/form-field'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { scanCodeText } from '@/scan/open'
import { showConfirmDialog } from '@/ui/dialogs'
import { showInfoToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { readWarehouseParam, warehouseParams } from '../parameters'
import { goingIn, placedIn, placesBelow, warehouseKey, type StockSide } from '../places'
import { spread } from '../stock-places'
import { loadStorageFilter } from '../storage-filter'
import { addsUp, applyScannedQuantity, findBooked, findRowFor } from './apply-scan'
import {
  lookUpScannedCode,
  findProducts,
  findScanImportConfig,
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
  /** How many of the found goods the bill has already. */
  booked = 0
  /** How many of them the bill has got since it was stored. */
  private added = 0
  /** The quantity and the warehouse. */
  readonly form: RecordRowModel
  /** The places that the goods are put into, or come from. */
  places: RecordRowModel[] = []
  hasPlaces = false
  last: Imported | undefined
  count = 0
  private isBusy = false

  constructor(
    private readonly edited: OpenBill,
    private readonly block: BillBlock,
    private readonly way: ScanWay,
  ) {
    super()
    this.form = makeForm({
      [quantityField]: ['public.number_of_entries', quantityType],
      [warehouseField]: ['module.warehouse', { data_type: 1, dict_name: 'DictStorage' }],
    })
    this.form.onFieldChange(({ field }) => {
      if (field === this.fieldOf(warehouseField)) this.selectWarehouse()
      else this.fillOnlyPlace(field)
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
    const { found, booked, added } = this
    const quantity = Number(this.fieldOf(quantityField)?.value)
    const isEntered = quantity > 0 && quantity !== found?.quantity
    if (!found || isEntered) return false
    // Of products nobody tells how many are left.
    if (found.quantity === undefined) return !!booked
    return (!!booked && !!added) || found.quantity <= 0
  }

  /** Whether what is put in now comes in the place of a quantity that nobody has scanned. */
  get replacesBooked() {
    const { found, warehouse, block, places } = this
    const row = found && findRowFor(found, warehouse, { block, side: this.way.side })
    return !places.length && !!row && !addsUp(row, found)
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
    this.hasPlaces = hasPlaces && !!placesBelow(this.block)
    const warehouse = this.fieldOf(warehouseField)
    if (warehouse) warehouse.is_visible = this.hasWarehouse
    this.resetForNextCode()
  }

  /** Nothing changes unless the number leads to a bill. */
  async scanDocumentNumber() {
    const { session, moduleName } = this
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
    const { found, booked, added } = chosen
    this.resetForNextCode()
    this.found = found
    this.booked = booked
    this.added = added
    for (const field of this.form.fields) field.is_readonly = false
    const { quantity } = found
    this.fieldOf(quantityField)?.setFieldValue(quantity)
    this.fieldOf(warehouseField)?.setFormFieldValue(this.likelyWarehouse(found))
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
    location?.setFieldValue(isInNone ? place : place || this.firstPlaceOf(owner))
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
    const stock = here?.length ? here.map((place) => place.stock).reduce(addDecimals) : undefined
    row
      .findFormField(stockField)
      ?.setFieldValue(stock === undefined ? stock : formatNumberText(stock))
    row.data.unit = here?.[0]?.unit
  }

  /** What has lost its place still has to be put somewhere: the quantity stays. */
  removeSlotRow(row: RecordRowModel) {
    this.places = this.places.filter((other) => other !== row)
  }

  /** Answers whether the sheet may close. */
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
    const isDone = await runOperation(work, {
      done: translateKey('public.import_successful'),
    })
    this.isBusy = false
    if (isDone) this.resetForNextCode()
    return isDone
  }

  private async book(found: ScanLookupResult) {
    const { edited, block, warehouse, hasPlaces } = this
    const { side, values } = this.way
    const places = hasPlaces ? this.places.map(readPlace) : []
    const quantity = Number(this.fieldOf(quantityField)?.value)
    const row = await applyScannedQuantity({ edited, block, side, values }, found, {
      warehouse,
      quantity,
      places,
    })
    if (!row) return false
    const { goodscode, specno, goodscname } = row.data
    const name = [goodscode, specno, goodscname].map(textOf).filter(Boolean).join(' ')
    this.last = { name: name || found.name || found.code, quantity: formatNumberText(quantity) }
    this.count += 1
    return true
  }

  /** Why the goods can't be put in yet. */
  private async findProblem() {
    const { bill, found, places } = this
    if (this.isFromBill && !bill) return translateKey('public.scan_code_get_number')
    if (!found) return translateKey('public.scan_the_code_get')
    const field = this.fieldOf(quantityField)
    if (!field?.text) return translateKey('public.input_cannot_empty')
    const quantity = Number(field.value)
    if (field.message || !(quantity > 0)) return translateKey('public.wrong_input')
    if (this.hasWarehouse && !this.warehouse) {
      return translateKey('public.please_select_warehouse')
    }
    if (quantity !== found.quantity && (await this.asksForExactQuantity())) {
      const goods = withCaption('public.barcode', found.code)
      return `${goods} ${translateKey('public.inconsistent_number_sources')}`
    }
    const placed = places.reduce((sum, row) => addDecimals(sum, readPlace(row).quantity), 0)
    const isPlaced = !places.length || placed === quantity
    return isPlaced ? '' : translateKey('public.quantity_does_not_match')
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
    const count = async (found: ScanLookupResult) => ({
      found,
      ...(await this.countBooked(found)),
    })
    return Promise.all(goods.map(count))
  }

  /** What was scanned twice is told before it counts twice, and what somebody has typed before it is replaced. */
  private async countBooked(found: ScanLookupResult) {
    const places = this.hasPlaces ? placesBelow(this.block) : undefined
    await places?.load()
    const booked = findBooked(this.block, found)
    // Where goods of an import lie, and how many, can still be on its way.
    await Promise.all(booked.map((row) => row.settle()))
    const quantityOf = (row: RecordRowModel) =>
      places ? placedIn(places, row) : Number(row.data[this.way.side.quantity]) || 0
    const count = sumDecimals(booked.map(quantityOf))
    // The other bill tells what is left beside what this one has stored.
    const storedIn = (row: RecordRowModel) =>
      row.isNew ? 0 : Number(row.findFormField(this.way.side.quantity)?.loadedValue) || 0
    const stored = sumDecimals(booked.map(storedIn))
    return { booked: count, added: addDecimals(count, -stored) }
  }

  /** Where the goods lie, where the last ones went, or that of the whole bill. */
  private likelyWarehouse({ places }: ScanLookupResult) {
    const { storageid } = this.edited.bill.head?.data ?? {}
    return places[0]?.warehouse || this.lastWarehouse || warehouseKey(storageid) || undefined
  }

  /** The goods go to the places of the warehouse where such goods lie, or come from there. */
  private selectWarehouse() {
    this.places = []
    const { found, warehouse, hasPlaces, isComing } = this
    if (!found || !warehouse) return
    this.lastWarehouse = warehouse
    if (!hasPlaces) return
    const known = found.places.filter((place) => place.warehouse === warehouse)
    const quantity = Number(this.fieldOf(quantityField)?.value) || 0
    const stocks = known.map(({ stock }) => stock)
    const taken = spread(quantity, stocks)
    // There is room for more than lies there.
    const open = taken.reduce((rest, number) => addDecimals(rest, -number), quantity)
    if (isComing && taken[0] !== undefined) taken[0] = addDecimals(taken[0], open)
    for (const [index, place] of known.entries()) {
      if (taken[index] || !isComing) this.addSlotRow(place, taken[index])
    }
    if (isComing && !this.places.length) this.addSlotRow(known[0], quantity || undefined)
  }

  private lastWarehouse = ''
  private readonly lastPlaces = markRaw(new Map<string, string>())

  /** Whoever puts boxes away stands where he has put the last one. */
  private firstPlaceOf(warehouse: string) {
    const known = this.lastPlaces.get(warehouse)
    const places = dictionaryCache().getCachedDictionary('Dict_Location')
    return known ?? places?.filterDictionaryItems(warehouse)[0]?.key
  }

  /** Where there is one place, nobody needs to say twice how much goes there. */
  private fillOnlyPlace({ value }: FormField) {
    const [only, other] = this.places
    if (!other) only?.findFormField(quantityField)?.setFieldValue(value)
  }

  private sumSlotQuantities() {
    const sum = this.places.reduce((total, row) => addDecimals(total, readPlace(row).quantity), 0)
    this.fieldOf(quantityField)?.setFieldValue(sum)
  }

  private resetForNextCode() {
    for (const row of this.places) {
      const place = textOf(row.data[placeField])
      if (Number(place) && this.warehouse) this.lastPlaces.set(this.warehouse, place)
    }
    this.found = undefined
    this.booked = 0
    this.places = []
    for (const field of this.form.fields) {
      field.setFieldValue(undefined)
      field.is_readonly = true
    }
  }

  /** Goods that are only looked at have none yet. */
  private get hasWarehouse() {
    const { block, way } = this
    return block.fields.some(({ dataKey }) => dataKey === way.side.warehouse)
  }

  private get warehouse() {
    return warehouseKey(this.fieldOf(warehouseField)?.value)
  }

  private fieldOf(name: string): FormField | undefined {
    return this.form.findFormField(name)
  }

  private get session() {
    return this.edited.bill.session
  }

  private get moduleName() {
    return this.edited.bill.model.module.module_name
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

interface FoundGoods {
  found: ScanLookupResult
  booked: number
  added: number
}

/** Of an article that the other bill has in several rows, the next box is for the first one that still lacks some. */
async function chooseGoods(goods: readonly FoundGoods[]) {
  const articleOf = ({ found }: FoundGoods) =>
    found.quantity === undefined ? found.sourceGuid : found.name
  const isOpen = ({ found, added }: FoundGoods) => added < (found.quantity ?? Infinity)
  const choices = [...new Set(goods.map(articleOf))].flatMap((article) => {
    const rows = goods.filter((row) => articleOf(row) === article)
    return rows.find(isOpen) ?? rows.slice(0, 1)
  })
  if (choices.length < 2) return choices[0]
  const article = await chooseProduct(choices.map(({ found }) => found.article))
  return choices.find(({ found }) => found.article === article)
}

/** False: the user knows why nothing was found out. */
async function lookUp<Result>(look: () => Promise<Result | undefined>) {
  const answer = await waitForResult(async () => ({ result: await look() }))
  return answer ? answer.result : false
}
