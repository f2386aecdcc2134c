// What leaves the warehouse: bills that differ in values, and in whether their places come from the stock.
import { watch } from 'vue'
import { moduleIds } from '@/core/module-ids'
import { defineModule, type ModuleDefinition } from '@/bills/definition'
import type { BlockKind } from '@/bills/model/block-kind'
import type { ApprovalRow, BillModule } from '@/bills/model/module'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldRules } from '@/bills/model/field-rule'
import type { FieldSetups } from '@/bills/model/field-setups'
import { checkLocationQuantities } from '@/warehouse/location-quantities'
import { readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import {
  goingOut,
  passWarehouseOn,
  passWarehouseOnAgain,
  placesPart,
  warehouseOfBill,
} from '@/warehouse/places'
import {
  allScans,
  scanProductCodeIntoSection,
  startScanImport,
  scanCodeImportStock,
} from '@/warehouse/scanning/scans'
import { takeAgainBeforeSave, takeFromStock } from '@/warehouse/stock-places'
import { areMoved, isAudited, isBooked, keepsRedBills } from '@/warehouse/standing'
import { loadStorageFilter } from '@/warehouse/storage-filter'
import { contractRules, followContracts } from '../common/contracts'
import { orderRules } from '../common/orders'
import { goodsPart } from '../common/parts'
import {
  codeOfChosen,
  currentDay,
  draftFields,
  hideEntrustingCustomer,
  operatorChoice,
  unitOfDictionary,
} from '../common/trade-rules'
import { changeWarehouse, passQuantityOn } from './place-rules'

interface Outbound {
  module_name: string
  /** What formulas call its form. */
  form: string
  /** What the warehouse calls this way out. */
  outType?: number
  /** The rights to change what is approved, and what waits for it. */
  editRights: readonly [audited: number, unaudited: number]
  /** The right to take an approval back, and to return to a draft where the company asks for one. */
  revokeRight: number
  returnRight: number
  /** Taking it back comes before finishing, as with what comes in. */
  revokesFirst?: true
  /** By what the server knows the pictures of its goods. */
  pictures: number
  /** Who knows where the goods lie; missing: the user says from which places they come. */
  stockPath?: string
  /** The field with the key of a place, if the server doesn't name it. */
  placeId?: string
  /** What the server hears besides of a place that goes, if not the id of the bill. */
  placesKey?: string
  /** What nobody changes in its goods any more once they are out, besides what is so in all. */
  settled: readonly string[]
  headPresets?: FieldSetups
  imports?: EditRules['imports']
  goodsPresets?: FieldSetups
  mayReview?: BillModule['mayReview']
  goods?: Partial<BlockKind>
}

const settledInAll =
  `goodscode specno contracttype outstorageid goodsnum goodsunit stdunit stdnum cost subcost price
  saletotal subtotal contractno unitrate lotno`.split(/\s+/)
const ofContract = ['custcontractno']
const ofPurchase = ['stockno', 'productsource', 'sourceqty']

const head = ({ outType, headPresets, imports }: Outbound): EditRules => ({
  presets: {
    ...draftFields,
    writetime: { valueIfEmpty: currentDay },
    ...(outType !== undefined && { outtype: { value: outType, readOnly: true } }),
    billtype: { value: 0, readOnly: true },
    ...headPresets,
  },
  locks: [
    { when: (_row, { bill }) => isAudited(bill), fields: ['outtype', 'billtype', 'linkno'] },
    // Of a return to a supplier, its form alone says what shows.
    ...(outType === undefined ? [] : [hideEntrustingCustomer]),
  ],
  rules: {
    ...operatorChoice,
    ...codeOfChosen('outopname', 'outopcode'),
    linkname: { fill: { linktel: 'tel' } },
    moneykind: { rates: { exchangerate: '1' } },
    storageid: passWarehouseOn(goingOut),
    ...contractRules,
    ...orderRules,
  },
  follow(row, place) {
    passWarehouseOnAgain(row, place)
    followContracts(row, place)
  },
  prepare: (row) => loadStorageFilter(row.findFormField('storageid')),
  ...(imports && { imports }),
})

/** Where the user says from which places goods come. */
const rulesByHand: FieldRules = {
  outstorageid: changeWarehouse(),
  goodsnum: passQuantityOn,
}

/** The places of the goods are those where such goods lie. */
function takePlacesFromStock(path: string): Pick<EditRules, 'rules' | 'follow'> {
  const take = takeFromStock(path, rulesByHand)
  return {
    rules: { outstorageid: take, goodsnum: take },
    // Other goods lie in other places.
    follow(row, place) {
      takeAgainBeforeSave(path, row, place)
      const choosePlaces = () => {
        const field = row.findFormField(goingOut.warehouse)
        if (field?.value) row.announceChange({ field })
      }
      watch(() => [row.data.goodscode, row.data.specno].join(' '), choosePlaces)
    },
  }
}

const rows = ({ settled, goodsPresets, stockPath }: Outbound): EditRules => ({
  fields: { ...unitOfDictionary, unitrate: { valueIfEmpty: 1 }, skuno: { readOnly: true } },
  presets: goodsPresets ?? {},
  locks: [{ when: areMoved, fields: [...settledInAll, ...settled] }],
  ...(stockPath ? takePlacesFromStock(stockPath) : { rules: rulesByHand }),
  async prepare(row) {
    const warehouse = row.findFormField(goingOut.warehouse)
    if (warehouse) warehouse.required = true
    await loadStorageFilter(warehouse)
  },
})

function outbound(moduleId: number, bill: Outbound): ModuleDefinition {
  const { module_name, form, editRights, revokeRight, returnRight, pictures, stockPath } = bill
  const own = (number: number) => moduleId * 100 + number
  const [edit_audited, edit_unaudited] = editRights
  const revoke: ApprovalRow = ['aotNoPass', revokeRight]
  return defineModule({
    ...billModuleEntry(moduleId),
    module_name,
    fields: { bill_no: 'outstoreno' },
    rights: { edit: own(1), edit_audited, edit_unaudited, return_draft: returnRight },
    approval: [
      ['aotReferAudit', own(1)],
      ['aotPass'],
      ...(bill.revokesFirst ? [revoke] : []),
      ['aotReturnDraft'],
      ['aotFinishToExec', own(11)],
      ['aotFinish', own(10)],
      ...(bill.revokesFirst ? [] : [revoke]),
    ],
    ...(bill.mayReview && { mayReview: bill.mayReview }),
    // The same goods leave only once.
    hasCopies: false,
    numbers: { rule: own(1) },
    report: { right: own(3), module_id: own(1) },
    formulaKey: `{${form}.FTTable1}`,
    head: head(bill),
    // What goes back to a supplier can be saved before all of it has its places, and need not have formulas.
    ...(!stockPath && { mayLackFormulas: true }),
    checkBeforeSave: checkLocationQuantities(goingOut, { mayLackPlaces: !stockPath }),
    blocks: {
      product: goodsPart({
        masterKey: 'outstoreid',
        goods: { pictures, hidesProducts: true },
        formulaKey: '{OutStoreProductInfo.ftwrtprdctOutStore}',
        keepsRows: isAudited,
        keepsStoredRows: isBooked,
        rows: rows(bill),
        blocks: {
          location: placesPart(goingOut, {
            keyField: bill.placeId ?? 'id',
            masterKey: bill.placesKey ?? 'outstoreid',
            isLocked: isBooked,
          }),
        },
        ...bill.goods,
      }),
    },
  })
}

const ofHead: FieldSetups = { outstorageid: { valueIfEmpty: warehouseOfBill } }
const withoutContract: FieldSetups = { contracttype: { valueIfEmpty: '2' } }

/** By their modules. */
export const outboundBills = {
  sale: outbound(moduleIds.saleOutbound, {
    module_name: 'saleOutstore',
    form: 'frmSaleOutStoreEdit',
    outType: 0,
    editRights: [633107, 633140],
    revokeRight: 633112,
    returnRight: 633112,
    pictures: 633102,
    stockPath: 'store/amount',
    settled: ofContract,
    goodsPresets: ofHead,
    async imports() {
      const hasPlaces = await readWarehouseParam(warehouseParams.places)
      return ({ import_kind }) => hasPlaces || ![633113, 633114].includes(import_kind)
    },
    goods: { scans: startScanImport({ side: goingOut, exactParameter: 633103 }) },
  }),
  produce: outbound(moduleIds.materialOutbound, {
    module_name: 'produceOutstore',
    form: 'frmProduceOutStoreEdit',
    outType: 1,
    editRights: [633213, 633240],
    revokeRight: 633212,
    returnRight: 633212,
    pictures: 633202,
    stockPath: 'store/amount',
    settled: ofContract,
    headPresets: { custid: { valueIfEmpty: 0 }, producetype: { valueIfEmpty: 0 } },
    goodsPresets: ofHead,
    // Production orders say what is needed.
    goods: { filledBy: 'bill' },
  }),
  purchaseBack: outbound(moduleIds.purchaseReturn, {
    module_name: 'purchaseBack',
    form: 'frmPurchaseBackEdit',
    editRights: [633313, 633340],
    revokeRight: 633315,
    returnRight: 633330,
    revokesFirst: true,
    pictures: 633301,
    settled: ofPurchase,
    goodsPresets: withoutContract,
    mayReview: keepsRedBills,
  }),
  other: outbound(moduleIds.otherOutbound, {
    module_name: 'otherOutstore',
    form: 'frmOtherOutStoreEdit',
    outType: 2,
    editRights: [633407, 633440],
    revokeRight: 633412,
    returnRight: 633407,
    pictures: 633401,
    stockPath: 'otherOutstore/storage',
    placeId: 'outstoreproductlocid',
    placesKey: 'recguid',
    settled: ofPurchase,
    goodsPresets: { ...ofHead, ...withoutContract },
    goods: {
      scans: allScans(
        scanProductCodeIntoSection({
          path: 'product/code',
          importKind: 633401,
          taken: 'lotno skuno',
        }),
        scanCodeImportStock(633403),
      ),
    },
  }),
} satisfies Record<string, ModuleDefinition>
