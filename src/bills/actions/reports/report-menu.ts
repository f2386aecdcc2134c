/*
 * Prints records through templates that the server offers. The menu entry leads to a choice of
 * template, then to a file name, then to the print request; the `file_guid` in its answer opens
 * the dialog for the finished report. Each step needs the result of the one before, so giving up
 * at any of them ends the chain.
 */
import { defineAsyncComponent } from 'vue'
import { textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showDialogPanel, showTextInputSheet } from '@/ui/dialogs'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorToast, showInfoToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { showOptionSheet } from '@/ui/sheets'
import type { BillModule } from '../../model/module'
import { hasUserRight } from '../../rights'

const ReportDialog = defineAsyncComponent(() => import('./ReportDialog.vue'))

/** What is printed, and where the server keeps the templates for it. */
interface ReportSource {
  module_id: number
  catalog_id: number
  bill_ids: readonly number[]
}

/** Prints a record. */
export function buildReportMenu(
  { module_id, fields, report }: BillModule,
  record: JsonMap,
): ActionMenuEntry[] {
  const id = Number(record[fields.id])
  // `!(id > 0)` also turns away NaN, which a record without an id gives; `id <= 0` would let it
  // through.
  if (!report || !(id > 0) || !hasUserRight(report.right)) return []
  // The defaults build on each other: for module 12, an empty `report` gives 12 and 12, while a
  // `module_id` of 30 in it gives 30 and 30.
  const { module_id: reportModule = module_id, catalog_id = reportModule } = report
  const action = () => chooseReportTemplate({ module_id: reportModule, catalog_id, bill_ids: [id] })
  return [menuEntry('product.generate_reports', 'print', action)]
}

/** Lets the user choose how records are printed, and prints them. */
export async function chooseReportTemplate(data: ReportSource) {
  const templates = await waitForResult(({ signal }) =>
    currentSession().loadDataList('report/list', { data, signal }),
  )
  // Only an empty list is announced here; an undefined result ends silently at the next check.
  if (templates && !templates.length) {
    showInfoToast(translateKey('public.no_report_template_available'))
  }
  if (!templates?.length) return
  const options = templates.map((template) => ({
    text: textOf(template.report_name),
    action: () => printReport(data, template),
  }))
  await showOptionSheet(translateKey('public.choose_print_template'), options)
}

async function printReport({ bill_ids, ...source }: ReportSource, { guid, report_name }: JsonMap) {
  const name = await showTextInputSheet(translateKey('public.please_enter_file_name'), {
    initialText: textOf(report_name),
    maximumLines: 1,
    maximumLength: 255,
  })
  if (!name) return
  // The ids travel as one text, so [7, 8] becomes "7,8".
  const data = { ...source, guid: textOf(guid), bill_ids: bill_ids.join(',') }
  const answer = await waitForResult(({ signal }) =>
    currentSession().writeData('report/print', { data, signal }),
  )
  const file = textOf(answer?.file_guid)
  if (file) {
    // An answer without a file counts as a failure, but no answer at all shows nothing here.
    await showDialogPanel(ReportDialog, { guid: file, name }, { closeOnOutsideTap: false })
  } else if (answer) showErrorToast(translateKey('public.report_generation_failed'))
}
