/*
 * Defines the module for moving stock and ties the rules of its neighbours to the goods of a
 * movement. A change of goodscode or num runs the rules that fetch places and spread the quantity
 * over them, and awaitPlaces makes up before a save for what has not come. The contract field gets
 * its own picker in prepare, while newcontracttype takes the contract away again. checkMovement
 * judges the result last. Which imports are offered depends on the head's transfertype and on two
 * parameters.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf } from '@/core/json'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules, ImportOffer } from '@/bills/model/edit-rules'
import { readModuleParameter } from '@/dict/system-options'
import { abandonBill, abandonRow } from '@/warehouse/abandon'
import { readWarehouseParam, warehouseParams } from '@/warehouse/parameters'
import { scanProductCodeIntoSection } from '@/warehouse/scanning/scans'
import { isAudited, isBooked } from '@/warehouse/standing'
import { loadStorageFilter } from '@/warehouse/storage-filter'
import { goodsPart } from '../../common/parts'
import { currentTime, draftFields, operatorFields } from '../../common/trade-rules'
import { chooseContract, valuesWithoutContract, withoutContract } from './contract-choice'
import { awaitPlaces, checkMovement, detailsPart, findPlaces, spreadQuantity } from './details'

const CONTRACT_IMPORTS_PARAMETER = 635103

/** Where the goods come from decides what can bring them: the company has places in its warehouses, or not. */
const offersImports: EditRules['imports'] = async ({ bill }) => {
  const [hasPlaces, contracts] = await Promise.all([
    readWarehouseParam(warehouseParams.places),
    readModuleParameter(CONTRACT_IMPORTS_PARAMETER),
  ])
  // The two parameters are read once, but the type is read from the head at each call. A changed
  // transfertype therefore changes what is offered without another request; an empty one counts as
  // '0'.
  const offer: ImportOffer = ({ import_kind, import_ext_type }) => {
    const type = textOf(bill.head?.data.transfertype) || '0'
    const isOneOf = (...kinds: number[]) => kinds.includes(import_kind)
    switch (import_ext_type) {
      case 630051:
        // For type '0', kind 63511 needs places, while 63514 and 63515 are offered only without
        // them. Other kinds of this group don't depend on places.
        return type === '0' && (isOneOf(63511) ? hasPlaces : !(isOneOf(63514, 63515) && hasPlaces))
      case 630052:
        if (isOneOf(63516, 63517)) return type === '1' && !hasPlaces
        // Kinds 63516 and 63517 have been settled above. The others go with type '1' in either
        // case, and with type '2' only where there are places.
        return type === '1' || (type === '2' && hasPlaces)
      case 630054:
        return type === '3' && !(isOneOf(63518, 63519) && hasPlaces)
      default:
        // Only the kinds from 635110 to 635116 depend on the contracts parameter: 635117 is
        // offered whatever it says.
        return import_kind < 635110 || import_kind > 635116 || textOf(contracts) === '1'
    }
  }
  return offer
}

/** Stock that goes from one warehouse, place or contract to another. */
export default defineModule({
  ...billModuleEntry(moduleIds.movement),
  module_name: 'transfer',
  catalog_id: 635101,
  fields: { bill_no: 'transferno', auto_no: '' },
  rights: { edit: 635101, edit_audited: 635114, edit_unaudited: 635115, return_draft: 635109 },
  approval: [
    ['aotReferAudit', 635101],
    ['aotReturnDraft'],
    ['aotFinishToExec', 635108],
    ['aotFinish', 635107],
  ],
  hasCopies: false,
  hasPictures: false,
  actions: [abandonBill],
  report: { right: 635103, module_id: 635101 },
  formulaKey: '{frmStorageTransferEdit.FTTable1}',
  head: {
    fields: {
      ...operatorFields,
      transfertype: { definition: { dict_name: 'DictTransferType' } },
      writetime: { definition: { editorType: 'etDate' } },
      createtime: { definition: { editorType: 'etDate' } },
    },
    presets: {
      ...draftFields,
      status: { valueIfEmpty: '0' },
      createtime: { valueIfEmpty: currentTime },
      writetime: { valueIfEmpty: currentTime },
    },
    locks: [{ when: (movement) => !movement.isNew, fields: ['transferno'] }],
  },
  checkBeforeSave: checkMovement,
  blocks: {
    product: goodsPart({
      keyField: 'transferproductid',
      masterKey: 'transferid',
      goods: { quantity: 'num', unit: '', hidesProducts: true },
      formulaKey: '{frmStorageTransferProductEx.ftwrtprdctTrans}',
      // What can be moved lies somewhere already.
      filledBy: 'imports',
      keepsRows: isAudited,
      keepsStoredRows: isBooked,
      rowActions: abandonRow,
      scans: scanProductCodeIntoSection({
        path: '/code',
        // Agrees with offersImports, which for type '0' offers 63511 with places and 63514 without
        // them.
        importKind: (hasPlaces) => (hasPlaces ? 63511 : 63514),
        toSource: ({ id, recGuid }) => ({
          ids: [textOf(id)],
          rowIds: [textOf(recGuid)].filter(Boolean),
        }),
        taken: `transpropertyid transproperty specid lotno skuno productsource instorageid locationid contractid
          contracttype`,
      }),
      rows: {
        imports: offersImports,
        follow: awaitPlaces,
        rules: {
          goodscode: findPlaces,
          num: spreadQuantity,
          newcontracttype: {
            run({ field }, { row, fill }) {
              // Other types change nothing here: number, id and limit stay until the picker has
              // brought a contract.
              if (textOf(field.value) === withoutContract) fill(valuesWithoutContract(row))
            },
          },
        },
        async prepare(row) {
          const contract = row.findFormField('newcontractno')
          if (contract) {
            contract.redefine({ editorType: 'etSelectKey' })
            contract.openPicker = () => chooseContract(row)
            contract.is_readonly = false
          }
          // The contract field has been set up before this wait, so a slow answer doesn't delay
          // its picker.
          await loadStorageFilter(row.findFormField('newstorageid'))
        },
      },
      blocks: { detail: detailsPart },
    }),
  },
})
