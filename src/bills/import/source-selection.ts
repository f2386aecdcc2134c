import { listMaps, textOf, type JsonMap } from '@/core/json'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { RecordPictureOptions } from '@/forms/display/RecordPicture.vue'
import type { PairedFields } from '@/forms/display/shown-field'
import { FieldDefinition } from '@/forms/fields/definition'
import { FormLayout, parseFormSetFields } from '@/forms/layouts/form-layout'
import { isCurrency } from '@/formulas/field-values'
import { loadDefinition } from './definitions'

/** How the server calls a date without a time of day; for other types it means nothing. */
const DAY = 31

/** What a card shows of a record. */
interface SourceColumns {
  fields: readonly FieldDefinition[]
  layout?: FormLayout
  pairedFields: PairedFields
  picture?: RecordPictureOptions
}

/** How the records of an import are found and chosen. */
export interface SourceSelection {
  select_kind: number
  module_id: number
  query_kind: number
  /** Rows of one record are chosen one by one; otherwise several records as they are. */
  isByRow: boolean
  records: SourceColumns
  rows: SourceColumns
}

export async function loadSourceSelection(select_kind: number): Promise<SourceSelection> {
  const { select_main, select_fields } =
    (await loadDefinition('import/select-data', { select_kind })) ?? {}
  const [main = {}] = listMaps([select_main])
  const columns = listMaps(select_fields)
  const names = columns.map(({ dict_name }) => textOf(dict_name))
  await dictionaryCache().loadDictionaries(names.filter(Boolean))
  const columnsOf = (type: number) =>
    readColumns(columns.filter(({ set_type }) => Number(set_type) === type))
  return {
    select_kind: Number(main.select_kind ?? select_kind),
    module_id: Number(main.module_id ?? 0),
    query_kind: Number(main.query_kind ?? 0),
    isByRow: textOf(main.select_mode) === '0',
    records: columnsOf(0),
    rows: columnsOf(1),
  }
}

/** The first one is the title, the others stand below it two by two. */
function readColumns(maps: readonly JsonMap[]): SourceColumns {
  const shown = maps
    .filter(({ is_visible }) => textOf(is_visible) === '1')
    .toSorted((a, b) => Number(a.sort_id ?? 0) - Number(b.sort_id ?? 0))
  const layout = new FormLayout(0, 0)
  layout.phone = layout.tablet = parseFormSetFields(
    shown.map((map, index) => ({ ...map, row_id: Math.ceil(index / 2), col_id: (index + 1) % 2 })),
  )
  const fields = shown.map((map) => new FieldDefinition({ ...map, control_type: DAY }))
  return { fields, layout, pairedFields: pairAmount(fields) }
}

/** Of several amounts nobody knows which one is in the currency. */
function pairAmount(fields: readonly FieldDefinition[]): PairedFields {
  const currency = fields.find(isCurrency)
  const [amount, other] = fields.filter(
    (field) => field.fieldType === 'ftFloat' && !isCurrency(field),
  )
  return currency && amount && !other ? { [amount.dataKey]: currency.dataKey } : {}
}
