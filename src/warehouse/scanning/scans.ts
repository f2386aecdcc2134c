// How codes are scanned into the goods of the warehouse's bills.
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import type { OpenBill, BlockKind } from '@/bills/model/block-kind'
import { showPickRowSheet, toGuidSource } from '@/bills/import/choose-source'
import { idUnder } from '@/bills/import/source-rows'
import type { BillBlock } from '@/bills/model/bill-block'
import type { ImportSource } from '@/bills/model/import-scheme'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { scanCodeText } from '@/scan/open'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorSnackBar, showInfoToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { readWarehouseParam, warehouseParams } from '../parameters'
import { goingOut, placesBelow, warehouseKey, type StockSide } from '../places'
import { isRedBill } from '../standing'
import { putGoods, type PlacedGoods } from './apply-scan'
import type { ScanWay } from './scan-import'
import { loadStockNames } from './stock-names'

type Scans = NonNullable<BlockKind['scans']>

const scanEntry = (title: string, action: () => unknown): ActionMenuEntry => ({
  title: translateKey(title),
  image: 'scan',
  action: () => void action(),
})

/** Box after box, with their quantities and places. */
export const startScanImport =
  (way: ScanWay): Scans =>
  (edited, block) => {
    async function open() {
      const { default: sheet } = await import('./ScanImportDialog.vue')
      const options = { height: '90%', closeOnOutsideTap: false, closeOnBack: false }
      await showBottomSheetPanel(sheet, { edited, block, way }, options)
    }
    // Notices tell what is still to come: a red bill takes back what is there.
    const isOffered = way.products || !isRedBill(edited.bill)
    return isOffered ? [scanEntry('common.scan', open)] : []
  }

/** Products that come from no other bill. */
export const scanProducts = (side: StockSide) =>
  startScanImport({
    side,
    products: { module_id: moduleIds.otherInbound, importKind: 631601 },
    values: { contracttype: '2' },
  })

interface StockScan {
  /** Who knows what a code stands for; one that begins with "/" lies below the module's own. */
  path: string
  importKind: number | ((hasPlaces: boolean) => number)
  /** How the import names the article, if not by its guid alone. */
  toSource?: (article: JsonMap) => ImportSource
  /** What the goods take from the article besides, whatever the import brings. */
  taken: string
}

/** One article of the stock. Where several have the code, the user chooses, and goes on with the row. */
export const scanProductCodeIntoSection =
  ({
    path,
    importKind,
    toSource = (article) => toGuidSource([article]),
    taken,
  }: StockScan): Scans =>
  (edited, block) => {
    async function scan() {
      const value = await scanCodeText()
      if (!value) return
      const { session, model } = edited.bill
      const { module_id, module_name } = model.module
      const answer = await waitForResult(async () => {
        const data = { value, module_id }
        return {
          result: await session.loadData(path.replace(/^\//, `${module_name}/`), { data }),
          hasPlaces: await readWarehouseParam(warehouseParams.places),
        }
      })
      if (!answer) return
      const { result, hasPlaces } = answer
      const found = listMaps(result?.data)
      if (!found.length) return showInfoToast(translateKey('public.stock_not_exist'))
      const chosen =
        found.length > 1
          ? await chooseStock(found, listMaps(result?.select_fields), block)
          : found[0]
      if (!chosen) return
      const kind = typeof importKind === 'number' ? importKind : importKind(hasPlaces)
      const known = taken.split(/\s+/).filter((name) => textOf(chosen[name]))
      const goods = Object.fromEntries(known.map((name) => [name, chosen[name]]))
      const imported = await importStock(edited, kind, { ...toSource(chosen), goods })
      const row = imported.find(({ table }) => table === block)?.row
      if (!row) return
      await leaveFromItsPlace({ edited, block, row }, chosen, hasPlaces)
      if (found.length > 1) void edited.openRow(block, row.recordId)
    }
    return [scanEntry('common.scan', scan)]
  }

/** An article can only leave from where it lies. */
async function leaveFromItsPlace(
  goods: Omit<PlacedGoods, 'side'>,
  { instorageid, locationid, amount, stdunit }: JsonMap,
  hasPlaces: boolean,
) {
  const warehouse = warehouseKey(instorageid)
  await goods.row.settle()
  const stock = { storagenum: amount, storagestdunit: stdunit }
  const place = { locationid, instorageid, stocknum: 0, goodsnum: 0, unitrate: 1, ...stock }
  // 0 stands for what lies in no place of its warehouse.
  const places = hasPlaces && textOf(locationid) ? [place] : []
  if (warehouse) putGoods({ ...goods, side: goingOut }, warehouse, places)
}

/** All of the stock that has a code. */
export const scanCodeImportStock =
  (importKind: number): Scans =>
  (edited, block) => {
    async function scan() {
      const value = await scanCodeText()
      if (!value) return
      const data = { value, page_size: 50, page_index: 1 }
      const answer = await waitForResult(async () => ({
        found: await edited.bill.session.loadDataList('otherOutstore/query-store', { data }),
        hasPlaces: await readWarehouseParam(warehouseParams.places),
      }))
      if (!answer) return
      const { found, hasPlaces } = answer
      if (!found.length) {
        return showErrorSnackBar(translateKey('common.search_data_empty'), 'warning')
      }
      const imported = await importStock(edited, importKind, toGuidSource(found))
      // The import can bring the places itself.
      if (imported.some(({ table }) => table === placesBelow(block))) return
      for (const { row } of imported) {
        const guid = idUnder(row.data, 'sourceguid')
        const article = found.find((one) => idUnder(one, 'recguid') === guid)
        if (article) await leaveFromItsPlace({ edited, block, row }, article, hasPlaces)
      }
    }
    return [scanEntry('warehouse.scan_code_import', scan)]
  }

export const allScans =
  (...scans: readonly Scans[]): Scans =>
  (...args) =>
    scans.flatMap((scan) => scan(...args))

/** Answers what has come. */
async function importStock({ imports }: OpenBill, kind: number, source: ImportSource) {
  let imported: readonly { table: unknown; row: RecordRowModel }[] = []
  const load = async () => {
    const result = await imports.importRecords(kind, source)
    if (!result) throw new Error(translateKey('common.no_import_main'))
    imported = result.records.filter(({ isAdded }) => isAdded)
    if (result.missing) throw new Error(translateKey('common.import_missing', result.missing))
    return imported.length
  }
  const done = translateKey('public.import_successful')
  await runOperation(load, { done })
  return imported
}

/** What the stock says by numbers, and the names under which the server may ask for the words. */
const named = {
  instorageid: ['DictStorage', 'instoragename', 'module.warehouse'],
  locationid: ['Dict_Location', 'locationname', 'warehouse.cargo_space'],
  contracttype: ['DictGoodType', 'contractname', 'warehouse.type_of_contract'],
} as const

async function chooseStock(
  stock: readonly JsonMap[],
  columns: readonly JsonMap[],
  { fields }: BillBlock,
) {
  const nameOf = await loadStockNames(Object.values(named).map(([dictionary]) => dictionary))
  const readable = stock.map((row) => {
    const words: JsonMap = {}
    for (const [key, [dictionary, name]] of Object.entries(named)) {
      words[key] = words[name] = nameOf(dictionary, row[key])
    }
    return { ...row, ...words }
  })
  // Without them nobody could tell one place of an article from the other, or one lot. A phone shows the first ones only.
  const known = columns.map(({ field_name }) => textOf(field_name).toLowerCase())
  const places = Object.entries(named)
    .filter(([key, [, name]]) => !known.includes(key) && !known.includes(name))
    .map(([, [, field_name, caption]]) => ({ field_name, field_caption: translateKey(caption) }))
  const lots = fields
    .filter(({ dataKey }) => ['lotno', 'skuno'].includes(dataKey) && !known.includes(dataKey))
    .map(({ field_name, field_caption }) => ({ field_name, field_caption }))
  const title = translateKey('common.select_product')
  const chosen = await showPickRowSheet(readable, [...places, ...columns, ...lots], title)
  return chosen && stock[readable.indexOf(chosen)]
}
