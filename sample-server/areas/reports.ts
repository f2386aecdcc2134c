import { randomUUID } from 'node:crypto'
import { call, jsonReply, malformedField, Refusal, type Area, type Exchange } from '../calls.ts'
import type { Row } from '../data/modules/module.ts'
import type { Store } from '../store.ts'
import { escapeHtml } from '../texts.ts'
import { findModule, findRecord } from './bills.ts'

/** A report takes its time: until then it isn't there. */
const printingTime = 1000

const reportNames = ['中文单据', 'English version']

export default (store: Store): Area => {
  const reports = new Map<string, { content: Buffer; readyAt: number }>()

  const findReport = ({ path }: Exchange) => {
    const report = reports.get(path.split('/').at(-1) ?? '')
    if (report && report.readyAt <= Date.now()) return report
    throw new Refusal(404, { zh: '报表尚未生成', en: 'The report is not ready' })
  }

  return {
    'report/list': call(
      { module_id: 'integer', catalog_id: 'integer', bill_ids: 'integers' },
      ({ body }) =>
        reportNames.map((report_name, index) => ({
          report_id: body.module_id * 10 + index,
          report_name,
          catalog_id: body.catalog_id,
          version: 1,
          filter: '',
          op_code: '000',
          create_time: '2024-01-05 09:00:00',
          edit_time: '2024-01-05 09:00:00',
          guid: `report-${body.module_id}-${index}`,
          report_group: '',
          cust_id: 0,
          use_condition: '',
          purview: '',
          scheme_id: 0,
        })),
    ),

    'report/print': call(
      { module_id: 'integer', catalog_id: 'integer', guid: 'text', bill_ids: 'text' },
      ({ body, account: { user } }) => {
        const module = findModule(moduleOfReports(body.module_id))
        const records = store.recordsOf(module)
        const bills = body.bill_ids.split(',').map((id) => findRecord(records, user, Number(id)))
        if (!bills.every(Boolean)) {
          throw malformedField('bill_ids', { zh: '已有单据的编号', en: 'the ids of bills' })
        }
        const tables = bills.flatMap((bill) =>
          bill ? [toTable([bill]), toTable(records.rowsOf('product', bill))] : [],
        )
        const file_guid = randomUUID()
        reports.set(file_guid, {
          content: Buffer.from(`<meta charset="utf-8">${tables.join('<p>')}`),
          readyAt: Date.now() + printingTime,
        })
        return { file_guid }
      },
    ),

    '/file/report-check/*': {
      method: 'GET',
      answer(exchange) {
        findReport(exchange)
        return jsonReply({})
      },
    },

    '/file/report/*': {
      method: 'GET',
      answer: (exchange) => ({
        type: 'application/vnd.ms-excel',
        content: findReport(exchange).content,
      }),
    },
  }
}

/** The warehouse names one of its forms, whose number begins with that of the module. */
const moduleOfReports = (id: number) => (id < 100_000 ? id : Math.floor(id / 100))

/** Spreadsheets open such tables. */
function toTable(rows: Row[]): string {
  const names = Object.keys(rows[0] ?? {}).filter((name) => !name.startsWith('_'))
  const line = (cells: unknown[]) =>
    `<tr>${cells.map((cell) => `<td>${escapeHtml(`${cell ?? ''}`)}</td>`).join('')}</tr>`
  const lines = rows.map((row) => line(names.map((name) => row[name])))
  return `<table border="1">${line(names)}${lines.join('')}</table>`
}
