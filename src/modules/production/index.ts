/*
 * Describes production bills as data for defineModule: their rights, approval steps, follow-on
 * bills, tasks, head and goods. Most of it is plain settings, partly spread in from rules shared
 * with other trade modules. Two functions decide something at run time: chooseFactory sets up the
 * factory and orderer fields of a head by its kind, and feed names a second import that supplies
 * the goods after certain first ones.
 */
import { moduleIds } from '@/core/module-ids'
import { defineModule } from '@/bills/definition'
import { kindOf } from '@/bills/model/record-kinds'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import { typedChoice } from '@/bills/model/field-setups'
import { contractRules, followContracts } from '../common/contracts'
import { offersOfTasks } from '../common/new-bill'
import { goodsPart } from '../common/parts'
import {
  codeOfChosen,
  contactPhone,
  currentTime,
  draftFields,
  lockLinkedProduct,
  operatorFields,
  unitOfDictionary,
  usersOfModule,
} from '../common/trade-rules'

/**
 * Several head fields share this one object, so a change to it would reach all of them.
 */
const readOnly = { readOnly: true }

/** Goods are made in a company of one's own, or by a supplier. */
const chooseFactory: EditRules['prepare'] = (row, { bill }) => {
  // A record whose kind isn't found counts as made in a company of one's own, since only the kind
  // named 'other' is outsourced.
  const isOutsourced = kindOf(bill.model.module, row.data)?.name === 'other'
  // Both cases keep the chosen id in "factoryid"; only the dictionary differs. A supplier comes
  // from DictCustFast, with a control of its own, and an own company from DictCompany.
  row.findFormField('factoryname')?.redefine({
    parent_field_name: 'factoryid',
    ...(isOutsourced
      ? { dict_name: 'DictCustFast', controlType: 'ctCustomerKind', control_string: '3' }
      : { dict_name: 'DictCompany' }),
  })
  // With a supplier, the orderer's dictionary depends on the chosen factory. With an own company
  // the field can't be edited. A form may lack either field, and then that step is skipped.
  const orderer = row.findFormField('custopname')
  if (isOutsourced) orderer?.redefine({ parent_dict_field_name: 'factoryid' })
  else if (orderer) orderer.is_readonly = true
}

/** Some imports leave the goods to others. */
const feeds: Readonly<Record<number, number>> = { 200001: 200003, 200005: 200002 }

/**
 * Keys below the spread win over those of the catalogue's entry. The same holds for the spreads
 * further down, so "operatorFields" and "draftFields" have to stay above the fields that are set
 * here.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.production),
  module_name: 'production',
  fields: {
    bill_no: 'produceno',
    party: 'factoryname',
    kind: 'producetype',
    change_count: 'chtimes',
  },
  rights: {
    edit: 200001,
    edit_audited: 200011,
    edit_unaudited: 200018,
    delete: 200032,
    delete_changed: 200034,
    garbage: 200035,
    return_draft: 200030,
  },
  approval: [
    ['aotReferAudit', 200001],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 200015],
    ['aotFinish', 200014],
    ['aotExecToDraft', 200003],
    ['aotBreak', 200004],
    ['aotBreakToExec', 200004],
  ],
  followOns: [
    {
      title: ['purchase.apply_inspection'],
      module_id: moduleIds.warehouseInspection,
      rights: [632101],
      importKind: 632105,
    },
    {
      title: ['purchase.apply_for_inspection'],
      module_id: moduleIds.inspection,
      rights: [240001],
      importKind: 240012,
    },
  ],
  change: { title: 'purchase.change_request', right: 200033 },
  report: { right: 200006 },
  tasks: {
    route: '/Production/my_task',
    actionsFor: offersOfTasks(moduleIds.production, { billtype: 1 }, [
      { title: 'task.create_new_order', kind: 'self', right: 200001, importFor: () => 200001 },
      {
        title: 'task.qutsourcing_new_orders',
        kind: 'other',
        right: 200001,
        // Both task offers start with the same import, 200001; they differ in the kind of the new
        // bill, 'self' or 'other'. The feed below then adds 200003 for the goods.
        importFor: () => 200001,
      },
    ]),
  },
  formulaKey: '{frmProduceEdit.FTTable1}',
  head: {
    fields: {
      ...operatorFields,
      billtype: readOnly,
      producetype: { readOnly: true, valueIfEmpty: 0 },
      factoryid: readOnly,
      trackopcode: readOnly,
      trackopname: usersOfModule(moduleIds.production),
      custopcode: readOnly,
      finishdate: readOnly,
      fbankid: { definition: { parent_dict_field_name: 'companyid' } },
    },
    presets: {
      ...draftFields,
      billtype: { valueIfEmpty: -1 },
      producedate: { valueIfEmpty: currentTime },
    },
    firstEntries: ['companyid'],
    rules: {
      ...contactPhone('telno'),
      ...codeOfChosen('trackopname', 'trackopcode'),
      ...codeOfChosen('custopname', 'custopcode'),
      ...contractRules,
      moneykind: { rates: { usdrate: '2', rmbrate: '1' } },
    },
    follow: followContracts,
    prepare: chooseFactory,
    // Import 200001 is followed by 200003, and 200005 by 200002. Neither follower is a key of
    // "feeds", so asking again with it gives undefined and the chain ends after one step.
    feed: (importKind) => {
      const feeding = feeds[importKind]
      return feeding ? { importKind: feeding } : undefined
    },
  },
  blocks: {
    product: goodsPart({
      masterKey: 'produceid',
      rowsRight: 200016,
      goods: { pictures: 200004 },
      formulaKey: '{frmProduceProductInfoWrite.FTWriteProduct}',
      rows: {
        fields: {
          ...unitOfDictionary,
          goodscolor: typedChoice,
        },
        locks: [lockLinkedProduct()],
      },
    }),
  },
})
