/*
 * Describes purchase bills for defineModule: rights, approval, numbering, tasks, head, costs and
 * goods. What depends on the source of a purchase is left to the functions of './sources':
 * offersImport filters the imports of the head, feedFromSource names the import that brings the
 * goods, and numberVariables supplies the variables of the bill number. The supplier's fields and
 * rules come from one customerChoice call and are used together in the head.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf } from '@/core/json'
import { defineModule } from '@/bills/definition'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { withoutImports } from '@/bills/model/edit-rules'
import { readModuleParameter } from '@/dict/system-options'
import { contractRules, followContracts } from '../common/contracts'
import { offersOfTasks } from '../common/new-bill'
import { costParts, goodsPart } from '../common/parts'
import {
  codeOfChosen,
  currentDay,
  customerChoice,
  customsCodeChoice,
  draftFields,
  lockLinkedProduct,
  operatorFields,
} from '../common/trade-rules'
import { followOns } from './follow-ons'
import { billTypes, feedFromSource, numberVariables, offersImport } from './sources'

/**
 * Read anew whenever the cost block asks hasBudget, not when the module loads.
 */
const BUDGET_PARAMETER = 210103

/**
 * One call yields both the fields and the rules of the supplier. The head has to spread both, or
 * the choice would be set up by halves.
 */
const supplier = customerChoice({
  customerImport: 201121,
  picker: 2011211,
  contactImport: 210134,
  contactFields: { linkerid: 'id' },
})
/**
 * "cost" is taken out of the shared parts because it gets hasBudget added below; the other parts
 * go into the blocks as they are.
 */
const { cost, ...fees } = costParts('{FromContronYsb.FTblYSB}', '{frmStockPayInfo.FTTable1}')

/**
 * The approval list names aotReferAudit three times, each with a right of its own, and the fourth
 * element tells them apart. Dropping one leaves its case without an entry.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.purchase),
  module_name: 'purchase',
  listPath: 'batch-get',
  fields: { bill_no: 'stockno', kind: 'stocktype', change_count: 'chtimes' },
  rights: {
    edit: 210101,
    edit_audited: 210111,
    edit_unaudited: 210124,
    delete: 210131,
    delete_changed: 210115,
    garbage: 210132,
    return_draft: 210130,
    edit_attachments: 210135,
  },
  approval: [
    ['aotReferAudit', 210101, undefined, '0'],
    ['aotReferAudit', 210120, undefined, '1'],
    ['aotReferAudit', 210121, undefined, '2'],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 210116],
    ['aotFinish', 210113],
    ['aotNoPass', 210103],
    ['aotBreak', 210104],
    ['aotBreakToExec', 210104],
  ],
  removalFields: ['signdate'],
  hasOwnDeletionTexts: true,
  amounts: { totalprice: 'moneykind' },
  // The rule is the kind as a number: '2' gives 2, while an empty or unreadable kind gives 0
  // instead of NaN.
  numbers: ({ stocktype }, bill) => ({
    rule: Number(stocktype) || 0,
    // A function, so that the contract and task numbers are read from the goods when they are
    // asked for, not when the rule is chosen.
    variables: () => numberVariables(bill),
  }),
  followOns,
  change: { title: 'purchase.change_request', right: 210114, isChecked: true },
  report: { right: 210106 },
  tasks: {
    route: '/purchase/my_task',
    actionsFor: offersOfTasks(moduleIds.purchase, { billtype: 1 }, [
      {
        title: 'task.new_finished_products',
        kind: 'product',
        onlyFor: 1,
        right: 210101,
        // A missing "producttype" counts as 0 and gives 210105. Any other number gives undefined,
        // so no import is named.
        importFor: ({ producttype }) => (Number(producttype ?? 0) === 0 ? 210105 : undefined),
      },
      {
        title: 'task.purchase_new_accessories',
        kind: 'accessory',
        onlyFor: 2,
        right: 210120,
        // The type is the place in the list: 0 or a missing one gives 210112, 1 gives 210105, and
        // 2 or more gives undefined. The order of the two numbers therefore matters.
        importFor: ({ producttype }) => [210112, 210105][Number(producttype ?? 0)],
      },
    ]),
  },
  formulaKey: '{frmStockEdit.FTTable1}',
  head: {
    fields: {
      ...operatorFields,
      ...supplier.fields,
      stocktype: { readOnly: true, valueIfEmpty: 0 },
      trackopname: { definition: { editorType: 'etDictMulti' } },
      trackopcode: { readOnly: true },
    },
    presets: {
      ...draftFields,
      billtype: { valueIfEmpty: -1 },
      signdate: { valueIfEmpty: currentDay },
    },
    rules: {
      ...supplier.rules,
      ...codeOfChosen('trackopname', 'trackopcode'),
      ...contractRules,
      moneykind: { rates: { usdrate: '2', rmbrate: '1' } },
    },
    follow: followContracts,
    imports: offersImport,
    origins: { billtype: billTypes },
    feed: feedFromSource,
  },
  blocks: {
    ...fees,
    cost: {
      ...cost,
      // Only the text '1' switches the budget on; an empty parameter or any other value leaves it
      // off.
      hasBudget: async () => textOf(await readModuleParameter(BUDGET_PARAMETER)) === '1',
    },
    product: goodsPart({
      masterKey: 'stockid',
      rowsRight: 210117,
      goods: { pictures: 210103 },
      formulaKey: '{frmStockProductInfoWrite.FtWriteProduct}',
      rows: {
        fields: { contractid: { readOnly: true }, contractno: { readOnly: true } },
        imports: withoutImports(170008),
        locks: [lockLinkedProduct()],
        rules: customsCodeChoice({
          code: 'hscode',
          name: 'hsname',
          englishName: 'hsename',
          unit: 'hsunit',
          tax: 'addtaxrate',
          drawback: 'drawbackrate',
        }),
      },
    }),
  },
})
