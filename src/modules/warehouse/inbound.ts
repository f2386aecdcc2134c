// What comes into the warehouse: bills that differ in values, and in where their goods come from.
import { moduleIds } from '@/core/module-ids'
import { defineModule, type ModuleDefinition } from '@/bills/definition'
import type { Bill } from '@/bills/model/bill'
import type { BlockKind, Goods } from '@/bills/model/block-kind'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules, FieldLock } from '@/bills/model/edit-rules'
import { installUnitConversion } from '@/bills/rules/unit-conversion'
import { checkLocationQuantities } from '@/warehouse/location-quantities'
import { readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import {
  goingIn,
  passWarehouseOn,
  passWarehouseOnAgain,
  placesPart,
  warehouseOfBill,
} from '@/warehouse/places'
import { startScanImport, scanProducts } from '@/warehouse/scanning/scans'
import { areMoved, isAudited, isBooked, isRedBill, keepsRedBills } from '@/warehouse/standing'
import { loadStorageFilter } from '@/warehouse/storage-filter'
import { contractRules, followContracts } from '../common/contracts'
import { goodsPart } from '../common/parts'
import { orderRules } from '../common/orders'
import {
  codeOfChosen,
  currentTime,
  draftFields,
  giftOrNot,
  operatorFields,
} from '../common/trade-rules'
import { changeWarehouse, passQuantityOn } from './place-rules'

interface Inbound {
  module_name: string
  /** What formulas call its form, and their number where that isn't the module's first. */
  formula: readonly [form: string, kind?: number]
  /** What the warehouse calls this way in. */
  storeType?: number
  /** The rights to change what is approved, and what waits for it. */
  editRights: readonly [audited: number, unaudited: number]
  /** The right to take an approval back; 0: everybody may. */
  revokeRight?: number
  /** Where the server keeps the templates to print it. */
  report: { module_id: number; catalog_id?: number }
  /** What nobody changes in its goods any more once they are in, besides what is so in all. */
  settled: readonly string[]
  imports?: EditRules['imports']
  /** What comes back can be saved before all of it has its places, and need not have formulas. */
  isReturn?: true
  /** The field of the places with the id of the bill. */
  placesKey?: string
  /** The field with the key of a place, if the server doesn't name it. */
  placeId?: string
  goods?: Partial<BlockKind>
  goodsRules?: EditRules
}

const settledInAll =
  `goodscode specno instorageid num goodsunit stdunit stdnum unitrate feeamt cost subtotal piecenum
  numperpiece referencenum price lotno skuno`.split(/\s+/)
const ofSupplier = ['paytotal', 'supplyername', 'supplyerid']
const ofPurchase = ['stockno', ...ofSupplier]
const ofProduction = ['produceno', ...ofSupplier]
const ofContract = ['contracttype', 'contractno', 'packagenum', 'packageunit']

/** A red bill takes over what it takes back; any other can choose among a few ways in, of which the company has one. */
const importsOf =
  (red: number, ways: readonly number[] = [], findWay?: () => Promise<number>) =>
  async ({ bill }: { bill: Bill }) => {
    const way = await findWay?.()
    const isOffered = (kind: number) => kind !== red && (kind === way || !ways.includes(kind))
    return ({ import_kind }: { import_kind: number }) =>
      isRedBill(bill) ? import_kind === red : isOffered(import_kind)
  }

const { notices, secondWay } = warehouseParams

async function wayOfPurchases() {
  if (await readWarehouseParam(notices)) return 631222
  return (await readWarehouseParam(secondWay)) ? 631229 : 631228
}

const head = (moduleId: number, storeType: number | undefined): EditRules => {
  const locks: FieldLock[] = [
    { when: (_row, { bill }) => isAudited(bill), fields: ['instoretype', 'linkno'] },
  ]
  // Other ways in have kinds of their own, among which one chooses. What comes back has none that is known here.
  const isFixed = storeType !== undefined && moduleId !== moduleIds.otherInbound
  return {
    fields: {
      ...operatorFields,
      instoretype: {
        definition: { dict_name: 'Dict_InstoreType' },
        ...(isFixed && { readOnly: true }),
      },
      billtype: { readOnly: true },
    },
    presets: {
      ...draftFields,
      billtype: { valueIfEmpty: 0 },
      instoretype: { value: storeType },
      instoredate: { valueIfEmpty: currentTime },
    },
    locks,
    rules: {
      ...codeOfChosen('inopname', 'inopcode'),
      storageid: passWarehouseOn(goingIn),
      ...contractRules,
      ...orderRules,
    },
    follow(row, place) {
      passWarehouseOnAgain(row, place)
      followContracts(row, place)
    },
    prepare: (row) => loadStorageFilter(row.findFormField('storageid')),
  }
}

const rows = ({ settled, goodsRules }: Inbound, moduleId: number): EditRules => ({
  presets: { instorageid: { valueIfEmpty: warehouseOfBill }, ...goodsRules?.presets },
  fields: {
    unitrate: { valueIfEmpty: 1 },
    ...(moduleId !== moduleIds.inspectedInbound && giftOrNot),
    ...goodsRules?.fields,
  },
  locks: [{ when: areMoved, fields: [...settledInAll, ...settled] }],
  numbers: { lotno: { module_id: moduleId, rule: moduleId * 100 + 3 } },
  rules: { instorageid: changeWarehouse(), num: passQuantityOn, ...goodsRules?.rules },
  follow: (row) => installUnitConversion(row, { unit: 'goodsunit', quantity: goingIn.quantity }),
  async prepare(row) {
    const warehouse = row.findFormField('instorageid')
    // Of what was inspected, the form alone says whether it needs one.
    if (warehouse && moduleId !== moduleIds.inspectedInbound) warehouse.required = true
    await loadStorageFilter(warehouse)
  },
})

const inboundGoods: Goods = { quantity: goingIn.quantity, unit: '', hidesProducts: true }

function inbound(moduleId: number, bill: Inbound): ModuleDefinition {
  const { module_name, formula, editRights, revokeRight = 0, report, storeType } = bill
  const own = (number: number) => moduleId * 100 + number
  const [form, formulaKind = own(1)] = formula
  const [edit_audited, edit_unaudited] = editRights
  return defineModule({
    ...billModuleEntry(moduleId),
    module_name,
    fields: { bill_no: 'instoreno' },
    rights: { edit: own(1), edit_audited, edit_unaudited, return_draft: own(30) },
    approval: [
      ['aotReferAudit', own(1)],
      ['aotPass'],
      ['aotNoPass', revokeRight],
      ['aotReturnDraft'],
      ['aotFinishToExec', own(11)],
      ['aotFinish', own(10)],
    ],
    mayReview: keepsRedBills,
    // The same goods come in only once.
    hasCopies: false,
    hasPictures: false,
    numbers: { rule: own(1) },
    report: { right: own(3), ...report },
    formulaKey: `{${form}.FTTable1}`,
    formulaKind,
    head: { ...head(moduleId, storeType), ...(bill.imports && { imports: bill.imports }) },
    ...(bill.isReturn && { mayLackFormulas: true }),
    checkBeforeSave: checkLocationQuantities(goingIn, { mayLackPlaces: !!bill.isReturn }),
    blocks: {
      product: goodsPart({
        keyField: 'instoreproductid',
        masterKey: 'instoreid',
        goods: inboundGoods,
        formulaKey: '{InstoreProductInfo.ftwrtprdctInstore}',
        keepsRows: isAudited,
        keepsStoredRows: isBooked,
        rows: rows(bill, moduleId),
        blocks: {
          location: placesPart(goingIn, {
            keyField: bill.placeId ?? 'id',
            masterKey: bill.placesKey ?? 'instoreid',
            isLocked: isBooked,
            isAlwaysEdited: moduleId === moduleIds.otherInbound,
          }),
        },
        ...bill.goods,
      }),
    },
  })
}

const contractIsFixed = { contracttype: { readOnly: true }, contractno: { readOnly: true } }

/** By their modules. */
export const inboundBills = {
  produce: inbound(moduleIds.producedInbound, {
    module_name: 'produceInstore',
    formula: ['frmProduceInstoreEdit', 631121],
    storeType: 0,
    editRights: [631108, 631140],
    report: { module_id: 631121 },
    settled: ofProduction,
    imports: importsOf(631103, [631101, 631102], async () =>
      (await readWarehouseParam(notices)) ? 631102 : 631101,
    ),
    goods: { filledBy: 'bill' },
    goodsRules: {
      fields: contractIsFixed,
      rules: { instorageid: changeWarehouse({ fillsOnlyPlace: true }) },
    },
  }),
  purchase: inbound(moduleIds.purchaseInbound, {
    module_name: 'purchaseInstore',
    formula: ['frmPurchaseInstoreEdit', 631221],
    storeType: 1,
    editRights: [631212, 631240],
    report: { module_id: 631221 },
    settled: ofPurchase,
    imports: importsOf(631223, [631201, 631222, 631228, 631229], wayOfPurchases),
    placesKey: 'instoreno',
    goods: { scans: startScanImport({ side: goingIn, exactParameter: 631202 }) },
    goodsRules: { fields: contractIsFixed },
  }),
  materialBack: inbound(moduleIds.materialReturn, {
    module_name: 'productionBack',
    formula: ['frmProduceMatBackEdit'],
    isReturn: true,
    editRights: [631308, 631340],
    revokeRight: 631315,
    report: { module_id: 631301, catalog_id: 631321 },
    settled: ofPurchase,
    placesKey: 'instoreno',
    goodsRules: { fields: contractIsFixed },
  }),
  saleBack: inbound(moduleIds.saleReturn, {
    module_name: 'saleBack',
    formula: ['frmSaleBackEdit'],
    isReturn: true,
    editRights: [631412, 631440],
    revokeRight: 631415,
    report: { module_id: 631401, catalog_id: 631421 },
    settled: ofPurchase,
    placesKey: 'instoreno',
    goodsRules: { fields: contractIsFixed },
  }),
  inspected: inbound(moduleIds.inspectedInbound, {
    module_name: 'inspectInstore',
    formula: ['frmInspectInstoreEdit', 631521],
    storeType: 8,
    editRights: [631512, 631515],
    report: { module_id: 631521 },
    settled: [...ofPurchase, ...ofContract],
    imports: importsOf(631523),
    goods: { filledBy: 'bill', keepsRows: (bill) => isAudited(bill) || isBooked(bill) },
  }),
  other: inbound(moduleIds.otherInbound, {
    module_name: 'otherInstore',
    formula: ['frmOtherInstoreEdit', 631621],
    storeType: 6,
    editRights: [631608, 631640],
    revokeRight: 631615,
    report: { module_id: 631621 },
    settled: ofContract,
    placeId: 'instoreproductlocid',
    imports: importsOf(631603),
    goods: {
      goods: { ...inboundGoods, pictures: 631601 },
      scans: scanProducts(goingIn),
    },
    goodsRules: {
      fields: { contractno: { readOnly: true }, contracttype: { valueIfEmpty: '2' } },
    },
  }),
  initial: inbound(moduleIds.initialStock, {
    module_name: 'init',
    formula: ['frmProStoreInitEdit'],
    storeType: 1,
    editRights: [634108, 634140],
    report: { module_id: 634101 },
    settled: ofPurchase,
    placesKey: 'instoreno',
    goods: { scans: startScanImport({ side: goingIn }) },
    goodsRules: { fields: contractIsFixed },
  }),
} satisfies Record<string, ModuleDefinition>
