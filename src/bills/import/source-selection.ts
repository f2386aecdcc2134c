import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { FieldDefinition } from '@/forms/fields/definition'
import { loadDefinition } from './definitions'
import { arrangeColumns, type RecordColumns } from './record-columns'

/** How the server calls a date without a time of day; for other types it means nothing. */
const DAY = 31

/** How the records of an import are found and chosen. */
export interface SourceSelection {
  select_kind: number
  module_id: number
  query_kind: number
  /** Rows of one record are chosen one by one; otherwise several records as they are. */
  isByRow: boolean
  records: RecordColumns
  rows: RecordColumns
}

export async function loadSourceSelection(select_kind: number): Promise<SourceSelection> {
  const { select_main, select_fields } =
    (await loadDefinition('import/select-data', { select_kind })) ?? {}
  const [main = {}] = listMaps([select_main])
  const columns = listMaps(select_fields)
  const names = columns.map(({ dict_name }) => textOf(dict_name))
  await dictionaryCache().loadDictionaries(names.filter(Boolean))
  const columnsOf = (type: number) =>
    readColumns(columns.filter(({ set_type }) => Number(set_type ?? 0) === type))
  return {
    select_kind: Number(main.select_kind ?? select_kind),
    module_id: Number(main.module_id ?? 0),
    query_kind: Number(main.query_kind ?? 0),
    isByRow: textOf(main.select_mode) === '0',
    records: columnsOf(0),
    rows: columnsOf(1),
  }
}

function readColumns(maps: readonly JsonMap[]) {
  const shown = maps
    .filter(({ is_visible }) => isTrue(is_visible))
    .toSorted((a, b) => Number(a.sort_id ?? 0) - Number(b.sort_id ?? 0))
  return arrangeColumns(shown.map((map) => new FieldDefinition({ ...map, control_type: DAY })))
}
