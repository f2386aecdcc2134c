/*
 * Defines two modules over one kind of record: the inspection itself and the reports on it. The
 * inspection is defined first, and the reports are a spread of it with their own title, routes,
 * pages, forms and blocks, so a change to the inspection also reaches the reports unless they
 * override that setting. An action on the inspection leads to its report by passing the same id,
 * and another opens a new inspection imported from the current one. The form classes follow the
 * same split: the report's structure is the inspection's with one piece exchanged.
 */
import { moduleIds } from '@/core/module-ids'
import { textOf } from '@/core/json'
import { defineModule, type ModuleDefinition } from '@/bills/definition'
import { BillEditPage } from '@/bills/edit/bill-edit-page'
import type { BlockKind } from '@/bills/model/block-kind'
import type { ModuleAction, ModuleRoutes } from '@/bills/model/module'
import { BillViewRouteArgs } from '@/bills/model/route-args'
import { billModuleEntry } from '@/bills/registry/catalogue'
import type { EditRules } from '@/bills/model/edit-rules'
import { typedChoice, type FieldSetups } from '@/bills/model/field-setups'
import { lockFields } from '@/bills/rules/prepare-record'
import { BillViewPage } from '@/bills/view/bill-view-page'
import { translateKey } from '@/core/translations'
import { ModuleForms } from '@/forms/structures/module-forms'
import { pages } from '@/ui/page-stack/pages'
import { openNewBill } from '../common/new-bill'
import { goodsPart } from '../common/parts'
import { orderRules } from '../common/orders'
import { contactPhone, currentDay, operatorChoice, operatorFields } from '../common/trade-rules'

/** A stored inspection keeps who made it. */
const ownOperator: FieldSetups = Object.fromEntries(
  Object.entries(operatorFields).map(([name, { valueIfEmpty, definition = {} }]) => [
    name,
    { valueIfEmpty, definition },
  ]),
)

/**
 * Order matters in the spreads. In presets, inspectno and writetime come after the operator fields
 * and would win over entries of the same name; in rules, orderRules comes last and replaces any
 * earlier rule for the same field. The reports reuse this object and add a prepare step of their
 * own.
 */
const head: EditRules = {
  fields: {
    writetime: { definition: { editorType: 'etDate' } },
    supplyername: { definition: { parent_field_name: 'supplyerid', control_string: '3' } },
    linker: {
      definition: { parent_dict_field_name: 'supplyerid', dict_name: 'DictCustLinkerFast' },
    },
  },
  presets: {
    ...ownOperator,
    // Whatever the form says; the company's rules for numbers may still lock it.
    inspectno: { definition: { is_readonly: false } },
    writetime: { value: currentDay },
  },
  rules: {
    ...operatorChoice,
    ...contactPhone('linktel'),
    moneykind: { rates: { exchangerate: '1' } },
    ...orderRules,
  },
}

/**
 * Shared by the goods of an inspection and the rows of a report, so both offer the same way of
 * entering unit and colour.
 */
const unitAndColour: FieldSetups = { igoodsunit: typedChoice, color: typedChoice }

/** What was inspected, by the number that imported goods say where they come from. */
const taskTypes: Readonly<Record<string, string>> = { 240002: '1', 240003: '2', 240004: '3' }

/**
 * The quantity is read from num, which is read-only here together with unnum. The report block
 * spreads this object too, so keys it doesn't name again, such as keyField and masterKey, come
 * from here.
 */
const goods: BlockKind = goodsPart({
  path: 'inspect/product',
  keyField: 'inspectproductid',
  masterKey: 'inspectid',
  goods: { unit: 'igoodsunit', quantity: 'num' },
  formulaKey: '{InspectProduct.ftwpSchedule}',
  rows: {
    fields: { ...unitAndColour, num: { readOnly: true }, unnum: { readOnly: true } },
    prepare(row) {
      // An eventkind of 240003 gives '2', for example. A code that isn't in the table gives
      // undefined, and the row's tasktype is then left as it is.
      const type = taskTypes[textOf(row.data.eventkind)]
      // Only new rows are filled, so a stored row keeps the tasktype it was saved with. A form
      // without that field is passed over.
      if (row.isNew && type) row.findFormField('tasktype')?.setFieldValue(type)
    },
  },
})

/**
 * Only view and edit differ from the inspection's routes. The action below and the report module
 * both use this object, so the page that is pushed and the module's own routes can't drift apart.
 */
const reportRoutes: ModuleRoutes = {
  ...billModuleEntry(moduleIds.inspection).routes,
  view: '/inspection/report_view',
  edit: '/inspection/report_edit',
}

const openReports: ModuleAction = {
  title: 'inspection.inspection_reports',
  icon: 'fact_check',
  // The inspection's id serves as the report's id, because both are the same record.
  run: ({ id, listener }) => pages.push(reportRoutes.view, new BillViewRouteArgs(id, listener)),
}

const inspectAgain: ModuleAction = {
  title: 'inspection.apply_for_re_inspection',
  icon: 'input',
  // The new bill takes its content from this one inspection, named as the only import source, and
  // the current listener is passed along as its opener.
  run: ({ id, listener }) =>
    openNewBill(moduleIds.inspection, {
      source: { importKind: 240017, ids: [id] },
      opener: listener,
    }),
}

class InspectionForms extends ModuleForms {
  constructor() {
    super(moduleIds.inspection, 'inspect')
  }

  /**
   * The path is built from moduleName, and ReportForms inherits it, so both kinds of form ask
   * under the same path.
   */
  override getStructurePath() {
    return `${this.moduleName}/structure-ex`
  }

  /**
   * The number chooses the structure: 0 is the inspection's, and ReportForms asks for 1 in
   * addition.
   */
  protected override fetchStructure() {
    return this.askForStructure(0)
  }
}

/** Reports have the head of their inspection, and parts that only a structure of their own tells of. */
class ReportForms extends InspectionForms {
  protected override async fetchStructure() {
    // Both requests start at once instead of one after the other. If either rejects, the whole
    // fetch rejects.
    const [own, reports] = await Promise.all([super.fetchStructure(), this.askForStructure(1)])
    // A missing answer on either side is returned as it is, so no half-built structure comes out.
    // Otherwise everything is taken from the inspection's structure except sub, which comes from
    // the report's. The result is a new object, and own stays unchanged.
    return own && reports && { ...own, sub: reports.sub }
  }
}

const inspection = defineModule({
  ...billModuleEntry(moduleIds.inspection),
  module_name: 'inspect',
  createForms: () => new InspectionForms(),
  fields: { bill_no: 'inspectno', party: 'supplyername', auto_no: '' },
  hasPictures: false,
  rights: { edit: 240001, edit_audited: 240014, edit_unaudited: 240015 },
  approval: [
    ['aotReferAudit', 240001],
    ['aotPass'],
    ['aotReturnDraft'],
    ['aotExecToDraft', 240003, 'warehouse.returned_batch'],
    ['aotFinishToExec', 240011],
    ['aotExec'],
    ['aotFinish', 240010],
  ],
  actions: [openReports, inspectAgain],
  report: { right: 240006 },
  formulaKey: '{frmInspectEdit.FTTable1}',
  head,
  blocks: { product: goods },
})

export default inspection

/** The record itself is an inspection like any other: only its pages are called otherwise. */
class ReportViewPage extends BillViewPage {
  /**
   * Reads the title of the module the page was opened for, which for reports is the overridden
   * one.
   */
  override get subject() {
    return translateKey(this.module.title)
  }
}

class ReportEditPage extends BillEditPage {
  override get subject() {
    return translateKey(this.module.title)
  }
}

/** What an inspection has found: the same record with other parts. */
export const inspectionReports: ModuleDefinition = {
  ...inspection,
  title: 'inspection.inspection_reports',
  routes: reportRoutes,
  viewPage: ReportViewPage,
  editPage: ReportEditPage,
  add_right: undefined,
  actions: [],
  formulaKind: 240002,
  // Only what was found can be changed.
  head: { ...head, prepare: lockFields },
  // Replaces the factory spread in from the inspection. Without it the report blocks would be laid
  // out from structure 0 alone.
  createForms: () => new ReportForms(),
  blocks: {
    report: {
      ...goods,
      path: 'inspect/report',
      goods: { ...goods.goods, hidesProducts: true },
      // Answers true whatever it is asked. The rows entry below replaces that of the goods as a
      // whole, so neither the tasktype step nor the read-only num and unnum carry over to reports.
      keepsRows: () => true,
      formulaKey: '{frmInspectReportProduct.FTWriteProduct1}',
      rows: { fields: unitAndColour },
    },
    rep_file_info: { type: 'files' },
  },
}
