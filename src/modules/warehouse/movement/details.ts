// Below each row of goods that is moved stand the places where these lie, with how much of each goes.
import { textOf, type JsonMap } from '@/core/json'
import type { BillBlock } from '@/bills/model/bill-block'
import type { BlockKind } from '@/bills/model/block-kind'
import type { EditRules } from '@/bills/model/edit-rules'
import type { BillModule } from '@/bills/model/module'
import type { FieldRule, RuleContext } from '@/bills/model/field-rule'
import type { RecordRowModel } from '@/forms/record/record-row-model'
import { changeRowsTogether } from '@/forms/record/row-models'
import { readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import { findMisplaced, placedIn, placesOf } from '@/warehouse/places'
import { takeFromPlaces } from '@/warehouse/stock-places'

const rateOf = ({ data }: RecordRowModel) => Number(data.unitrate) || 1

const DETAILS_PATH = '/detail'

/** Servers differ in its name. */
const detailsBelow = (goods: BillBlock | undefined) =>
  goods?.childBlocks.find(({ kind }) => kind.path === DETAILS_PATH)

/** They come with their goods; what can be changed is how much of them goes. */
export const detailsPart: BlockKind = {
  type: 'rows',
  isOfAnyName: true,
  path: DETAILS_PATH,
  detailRoute: '/Spec/view',
  masterKey: 'transferid',
  link: { field: 'sourceguid', parentField: 'recguid' },
  keepsRows: () => true,
  rows: {
    fields: { unitrate: { valueIfEmpty: 1 } },
    prepare(detail) {
      const rate = detail.findFormField('unitrate')
      if (rate && !Number(rate.value)) rate.setFieldValue(1)
    },
    rules: {
      stocknum: {
        run: ({ field }, { row, fill }) => fill({ num: rateOf(row) * (Number(field.value) || 0) }),
        isCalculation: true,
      },
    },
  },
}

/** The quantity to move is taken from the places, from each as far as it may go. */
function takeFromDetails(details: BillBlock, goods: RecordRowModel) {
  const quantity = Number(goods.data.num) || 0
  if (quantity < 0 || placedIn(details, goods) === quantity) return
  const sources = placesOf(details, goods).map((place) => ({
    place,
    limit: Number(place.data.allownum) || 0,
  }))
  takeFromPlaces(sources, quantity)
}

export const spreadQuantity: FieldRule = {
  async run(_change, context) {
    const { row, block, signal, isImported } = context
    const details = detailsBelow(block)
    await details?.load()
    if (!details || signal.aborted) return
    // They may not have come with the goods: nobody can add them by hand.
    if (row.isNew && !isImported && !placesOf(details, row).length) {
      await loadPlaces(details, context)
    } else takeFromDetails(details, row)
  },
}

/** Goods that an import brings lie somewhere. */
export const findPlaces: FieldRule = {
  async run(_change, context) {
    const details = detailsBelow(context.block)
    if (details && context.isImported) await loadPlaces(details, context)
  },
}

/**
 * What has not come for moved goods is asked for once more before a save: nobody can add their places by hand, nor would
 * anybody type the same quantity again.
 */
export const awaitPlaces: EditRules['follow'] = (row, { bill, block }) => {
  const details = detailsBelow(block)
  if (!details) return
  row.addRowHook('finished', async () => {
    await row.settle()
    const quantity = row.findFormField('num')
    if (row.isNew && !placesOf(details, row).length) await loadPlaces(details, { row, bill })
    else if (quantity?.isIncomplete) {
      await details.load()
      // Since then the user may have said himself how much goes from each.
      if (!placesOf(details, row).some(({ isModified }) => isModified)) {
        takeFromDetails(details, row)
      }
      quantity.isIncomplete = false
    }
    return true
  })
}

/** Only the server knows in which places goods lie, and how much may go. */
async function loadPlaces(
  details: BillBlock,
  { row, bill, signal }: Pick<RuleContext, 'row' | 'bill'> & { signal?: AbortSignal },
) {
  const [found, hasPlaces] = await Promise.all([
    bill.session.loadDataList('transfer/storage-detail', { data: toQuery(row.data), signal }),
    readWarehouseParam(warehouseParams.places),
    details.load(),
  ])
  if (signal?.aborted) return
  // Goods that say where they lie know it better than the stock.
  const inlocationid = Number(row.data.locationid) || undefined
  // Who asks for what lies in no place is told of all places.
  const isInNone = textOf(row.data.locationid) === '0'
  const unplaced = isInNone ? found.filter((place) => !Number(place.inlocationid)) : []
  const offered = unplaced.length ? unplaced : found
  // Somebody who asked at the same time may have brought them.
  const missing = placesOf(details, row).length ? [] : offered
  changeRowsTogether(() => {
    for (const { id: _id, recguid: _guid, ...place } of missing) {
      const known = {
        ...(inlocationid && { inlocationid }),
        ...(hasPlaces && { allownum: place.locaallownum ?? place.allownum }),
      }
      details.addRecord({ ...place, ...known }, row)
    }
  })
  takeFromDetails(details, row)
}

const toQuery = (goods: JsonMap) => ({
  instore_product_id: goods.transpropertyid ?? null,
  spec_id: goods.specid ?? null,
  goods_code: goods.goodscode ?? null,
  spec_no: goods.specno ?? null,
  lot_no: goods.lotno ?? null,
  sku_no: goods.skuno ?? null,
  product_source: goods.productsource ?? null,
  instorage_id: Number(goods.instorageid) || Number(goods.storageid) || null,
  contract_id: goods.contractid ?? null,
  contract_type: goods.contracttype ?? null,
  location_id: Number(goods.locationid) || 0,
  allow_num: 0,
  loca_allow_num: 0,
  trans_property: goods.transproperty ?? null,
})

/** Before a save: as much goes from the places as is to be moved, and no more than may go. */
export const checkMovement: BillModule['checkBeforeSave'] = async ({ blocks }) => {
  for (const block of blocks) {
    const details = detailsBelow(block)
    if (!details) continue
    await details.load()
    const mistake = await findMisplaced(block, details, (goods, moved) => ({
      problem: problemOf(goods.data, moved),
      field: goods.findFormField('num'),
    }))
    if (mistake) return mistake
  }
  return true
}

function problemOf({ num, amount, allownum }: JsonMap, moved: number) {
  const quantity = Number(num) || 0
  const allowed = Number(allownum) || 0
  if (!quantity) return 'warehouse.less_than_or_equal_0'
  if (quantity > Number(amount ?? quantity)) return 'warehouse.more_than_stock'
  if (!allowed) return 'warehouse.allow_transfer'
  if (moved > allowed) return 'warehouse.quantity_greater_than'
  if (quantity > allowed) return 'warehouse.greater_than_allowed'
  return moved === quantity ? undefined : 'warehouse.not_equal'
}
