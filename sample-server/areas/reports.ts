/*
 * Prints bills as HTML tables that are served with the type of a spreadsheet. A print request
 * checks the bills, builds the whole content at once and keeps it in memory under a random guid.
 * The check and the download look it up by that guid and are refused until its time has come. The
 * templates tie the two ends together: their position goes into the guid of the list, and printing
 * reads the language back from it.
 */
import { randomUUID } from 'node:crypto'
import { call, jsonReply, malformedField, Refusal, type Area, type Exchange } from '../calls.ts'
import { isDay, type Field, type FormGroup } from '../data/forms/form.ts'
import { languagePack } from '../data/language-pack.ts'
import type { Row } from '../data/modules/module.ts'
import { nameOfUser } from '../data/users.ts'
import type { Store } from '../store.ts'
import { escapeHtml, type Language } from '../texts.ts'
import { findModule, findRecord } from './bills.ts'

/** Of the costs a bill says how its total follows from the goods: amounts alone, and none of 0. */
const isPrintedCost = ({ name, definition }: Field, [costs]: Row[]) =>
  definition.data_type === 4 && !!Number(costs?.[name])

/** Nobody else is to know what goods cost the company, and who supplies its products. */
const isInternal = (table: string, { name }: Field) =>
  name === 'costprice' || (table === 'spec' && name === 'supplyername')

/** A report takes its time: until then it isn't there. */
const printingTime = 1000

/**
 * The position of a template is the last character of its guid, so reordering them changes the
 * language of guids already given out. Only one character is read, which leaves room for the
 * positions 0 to 9.
 */
const templates = [
  { name: '中文单据', language: 'zh' },
  { name: 'English version', language: 'en' },
] as const

export default (store: Store): Area => {
  // Belongs to this area and not to the store, so the print, check and download paths share it and
  // nothing else sees it.
  const reports = new Map<string, { content: Buffer; readyAt: number }>()

  const findReport = ({ path }: Exchange) => {
    // The guid is the last part of the path, behind '/file/report/' as well as
    // '/file/report-check/'.
    const report = reports.get(path.split('/').at(-1) ?? '')
    // An unknown guid and a report that isn't ready yet end in the same refusal.
    if (report && report.readyAt <= Date.now()) return report
    throw new Refusal(404, { zh: '报表尚未生成', en: 'The report is not ready' })
  }

  /** Records keep keys or texts, and reports show what these stand for in their own language. */
  const textOf = (field: Field, value: unknown, language: Language) => {
    const { data_type, dict_name } = field.definition
    if (data_type === 12) return nameOfUser(value)
    // Cuts off the time: '2024-01-05 09:00:00' becomes '2024-01-05'.
    if (isDay(field)) return `${value ?? ''}`.slice(0, 10)
    const dictionary = store.dictionaries.find(({ name }) => name === dict_name)
    if (!dictionary) return `${value ?? ''}`
    // The rows have their names in lower case, the dictionary may not.
    const [key, shown] = [dictionary.keyField.toLowerCase(), dictionary.valueField.toLowerCase()]
    // A dictionary that doesn't save keys has its text in the record already, so there is nothing
    // to look up and the value passes through.
    const rows = dictionary.savesKeys ? dictionary.rows() : []
    const entry = rows.find((row) => `${row[key]}` === `${value}`)
    // Without an entry the value itself is shown, and a 0 stays '0' because only null and
    // undefined are replaced. A leading key is dropped: 'A1|Box' becomes 'Box'.
    const text = `${entry?.[shown] ?? value ?? ''}`.replace(/^\w+\|/, '')
    // The Chinese text is the key to the translation; a text that isn't in the pack stays as it
    // is.
    return languagePack.find(({ zh }) => zh === text)?.[language] ?? text
  }

  /** Spreadsheets open such tables. Reports go out of the house: what needs a right to be seen is in none. */
  function toTable(rows: Row[], { name, forms }: FormGroup, language: Language): string {
    // Only the first form of a group is printed. A field is hidden when is_visible is false, not
    // when it is missing, and the header and all lines use this same list, which keeps the columns
    // aligned.
    const fields = (forms[0]?.fields ?? [])
      .filter(({ definition, right }) => definition.is_visible !== false && !right)
      .filter((field) => !isInternal(name, field))
      .filter((field) => name !== 'cost' || isPrintedCost(field, rows))
    // Captions and values are both escaped here, so a '<' in a name doesn't break the table.
    const line = (cells: string[]) =>
      `<tr>${cells.map((cell) => `<td>${escapeHtml(cell)}</td>`).join('')}</tr>`
    const lines = rows.map((row) =>
      line(fields.map((field) => textOf(field, row[field.name.toLowerCase()], language))),
    )
    return `<table border="1">${line(fields.map(({ caption }) => caption[language]))}${lines.join('')}</table>`
  }

  return {
    'report/list': call(
      { module_id: 'integer', catalog_id: 'integer', bill_ids: 'integers' },
      ({ body }) =>
        templates.map(({ name }, index) => ({
          report_id: body.module_id * 10 + index,
          report_name: name,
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
        // A form's number of six digits loses its last two: 633401 leads to module 6334.
        const module = findModule(moduleOfReports(body.module_id))
        const records = store.recordsOf(module)
        const bills = body.bill_ids.split(',').map((id) => findRecord(records, user, Number(id)))
        // One missing bill refuses the whole request before any table is built.
        if (!bills.every(Boolean)) {
          throw malformedField('bill_ids', { zh: '已有单据的编号', en: 'the ids of bills' })
        }
        // The guid 'report-6334-1' ends in 1 and gives English. An ending that is no position of a
        // template falls back to Chinese.
        const language = templates[Number(body.guid.at(-1))]?.language ?? 'zh'
        const { main } = module
        const below = main.sub.filter(({ name }) => ['product', 'spec', 'cost'].includes(name))
        // The tables stay grouped by bill: its head first, then its parts in the order of
        // main.sub. The test for a missing bill is there for the types, as such a request was
        // refused above.
        const tables = bills.flatMap((bill) => {
          if (!bill) return []
          const parts = below.map((group) => ({ group, rows: records.rowsOf(group.name, bill) }))
          return [{ group: main, rows: [bill] }, ...parts]
            .filter(({ rows }) => rows.length)
            .map(({ group, rows }) => toTable(rows, group, language))
        })
        const file_guid = randomUUID()
        // The content is fixed now, so later changes to the bills don't show in it. Only readyAt
        // holds it back, for one second.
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
        // Called for its refusal alone; getting past it means that the report is ready.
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
