import { moduleIds } from '@/core/module-ids'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { defineModule } from '@/bills/definition'
import type { BlockKind } from '@/bills/model/block-kind'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { withoutImports } from '@/bills/model/edit-rules'
import { abandonBill, abandonRow } from '@/warehouse/abandon'
import { isAudited, isBooked } from '@/warehouse/standing'
import { goodsPart } from '../../common/parts'
import { operatorFields } from '../../common/trade-rules'
import { countByScanning, countedRows } from './count-by-scanning'
import { CountingListPage } from './counting-list-page'

/** Articles in their places, with what the books say of each. */
export const countedGoods: BlockKind = goodsPart({
  path: 'check/product',
  formulaKey: '{frmStorageCheckProduct.ftwrtprdctCheck}',
  goods: { quantity: '', unit: '', hidesProducts: true },
  filledBy: 'imports',
})

/** Also a stocktake that is approved, but not under way yet, can be given up. */
const isApproved = ({ approvestatus, execstatus }: JsonMap) =>
  ['2', '3'].includes(textOf(approvestatus)) && ['0', '1'].includes(textOf(execstatus))

/** Stocktakes are made of copies of the stock, and filled in by whoever goes from shelf to shelf. */
export default defineModule({
  ...billModuleEntry(moduleIds.counting),
  module_name: 'check',
  fields: { bill_no: 'checkno' },
  rights: { edit: 636101, edit_audited: 636112, edit_unaudited: 636115, return_draft: 636109 },
  approval: [
    ['aotReferAudit', 636101],
    ['aotReturnDraft'],
    ['aotFinishToExec', 636108],
    ['aotFinish', 636107],
  ],
  hasCopies: false,
  hasPictures: false,
  numbers: { module_id: 636101 },
  listPage: CountingListPage,
  actions: [{ ...abandonBill, when: isApproved, inAnyState: true }],
  report: { right: 636103, module_id: 636101 },
  formulaKey: '{frmStorageCheckEdit.FTTable1}',
  head: {
    fields: {
      opcode: operatorFields.opcode ?? {},
      writetime: { definition: { editorType: 'etDate' } },
    },
    // Here the form names whoever counts by his code, and somebody else may be chosen.
    presets: { opname: { valueIfEmpty: () => currentSession().userName } },
    imports: withoutImports(636101, 636102, 636103, 636104),
  },
  blocks: {
    product: {
      ...countedGoods,
      keyField: 'checkproductid',
      masterKey: 'checkid',
      catalog_id: 636102,
      keepsRows: isAudited,
      keepsStoredRows: isBooked,
      scans: countByScanning,
      rowActions: abandonRow,
      rows: countedRows,
    },
  },
})
