/*
 * Describes quotation bills for defineModule, entirely as settings: there is no function here that
 * decides at run time. The customer's fields and rules come from one customerChoice call, and the
 * cost blocks and goods from the shared parts. A quotation leads on to a sale through its single
 * follow-on.
 */
import { moduleIds } from '@/core/module-ids'
import {
  currentDay,
  customerChoice,
  customsCodeChoice,
  operatorFields,
} from '../common/trade-rules'
import { costParts, goodsPart } from '../common/parts'
import { defineModule } from '@/bills/definition'
import { withoutImports } from '@/bills/model/edit-rules'
import { billModuleEntry } from '@/bills/registry/catalogue'

/**
 * The result is used twice in the head, once for its fields and once for its rules; both belong to
 * the same choice of customer.
 */
const customer = customerChoice({
  customerImport: 160006,
  contactImport: 160011,
  contactTexts: { telno: 'tel' },
})

/**
 * The field names here are the quotation's own: the customs code is "hsno" and the tax "addrate",
 * where a purchase has "hscode" and "addtaxrate". The shared rules learn them only through these
 * mappings, so a renamed field has to be changed here too.
 */
export default defineModule({
  ...billModuleEntry(moduleIds.quotation),
  module_name: 'quotation',
  fields: { bill_no: 'quotedno' },
  rights: {
    edit: 160001,
    edit_audited: 160008,
    edit_unaudited: 160010,
    delete: 160012,
    garbage: 160013,
    return_draft: 160011,
  },
  approval: [
    ['aotReferAudit', 160001],
    ['aotAdvice'],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotFinishToExec', 160009],
    ['aotFinish', 160009],
    ['aotNoPass', 160002, 'warehouse.returned_batch'],
  ],
  amounts: { fctotalmoney: 'moneykindid' },
  followOns: [
    {
      title: ['quotation.generate_export'],
      module_id: moduleIds.sale,
      rights: [170001],
      importKind: 170002,
      importTitle: true,
    },
  ],
  report: { right: 160004 },
  formulaKey: '{frmQuotedEdit.FTTable1}',
  head: {
    fields: { ...operatorFields, ...customer.fields },
    presets: { quoteddate: { valueIfEmpty: currentDay } },
    firstEntries: ['pricetermid', 'paymode'],
    rules: { ...customer.rules, moneykindid: { rates: { exchangerate: '1' } } },
  },
  blocks: {
    ...costParts('{QuotedCost.FTblYSB}', '{QuotedPayInfo.FTTable1}'),
    product: goodsPart({
      masterKey: 'quotedid',
      goods: { pictures: 160003 },
      formulaKey: '{QuotedProductInfo.FTWriteProduct1}',
      rows: {
        imports: withoutImports(170008),
        rules: customsCodeChoice({
          code: 'hsno',
          name: 'hsname',
          englishName: 'hsename',
          unit: 'hsunit',
          tax: 'addrate',
          drawback: 'backrate',
        }),
      },
    }),
  },
})
