/*
 * Serves the dictionaries from which the app fills its choices: their descriptions, their rows in
 * short or full form, and searched pages of them. Names are resolved by the two helpers at the
 * top, and rows are read through the dictionary's rows function at each request. Dictionaries with
 * searched columns are left out of the short form and can be read page by page, where partners are
 * also narrowed to customers or suppliers.
 */
import { call, existing, type Area } from '../calls.ts'
import type { Dictionary } from '../data/dictionaries.ts'
import { SUPPLIERS } from '../data/forms/vocabulary.ts'
import { importDetails } from '../data/imports.ts'
import { customer } from '../data/modules/customer.ts'
import type { Row } from '../data/modules/module.ts'
import { storage } from '../data/modules/storage.ts'
import { isSupplier } from '../data/partners.ts'
import { worksIn } from '../data/rights.ts'
import { warehouses } from '../data/warehouses.ts'
import { pageFields, pageRows, searchRows } from '../lists.ts'
import type { Store } from '../store.ts'

export default (store: Store): Area => {
  const find = (name: string) =>
    store.dictionaries.find((entry) => entry.name.toLowerCase() === name.toLowerCase())
  // For calls that can't go on without the dictionary. The list uses find instead and passes over
  // unknown names.
  const require = (name: string) => existing(find(name), `字典 ${name}`, `dictionary ${name}`)

  return {
    'dictionary/list': call({ dict_name: 'texts' }, ({ body }) =>
      body.dict_name.flatMap((name) => find(name) ?? []).map(toListRow),
    ),

    'dictionary/get': call({ dict_name: 'texts' }, ({ body }) =>
      Object.fromEntries(
        body.dict_name
          .map((name) => require(name))
          .filter(({ searched }) => !searched.length)
          .map((entry) => [entry.name, toShortRows(entry)]),
      ),
    ),

    'dictionary/get-full': call({ dict_name: 'text' }, ({ body }) => ({
      data: require(body.dict_name).rows(),
    })),

    /** The warehouses that the user may use. Nobody but their keepers gets at the samples. */
    'dictionary/storage': call({}, ({ account: { user } }) => ({
      data: warehouses
        .filter(({ hasOnePlace }) => !hasOnePlace || worksIn(user, storage.moduleId))
        .map(({ id }) => id)
        .join(),
    })),

    'dictionary/fetch-data': call(
      {
        dict_name: 'text',
        filter: 'text?',
        extra: 'text?',
        parent_id: 'integer?',
        import_detail_id: 'integer?',
        ...pageFields,
      },
      ({ body }) => {
        const { rows, searched, filterField, keyField } = require(body.dict_name)
        // Rows have their columns in lower case while the dictionary may spell its fields with
        // capitals, hence the conversion wherever a field name is used as a key.
        const parent = filterField.toLowerCase()
        const isOffered = partnersFor(body.dict_name, body)
        // A parent_id that is missing or 0 sets no limit.
        const below = rows().filter(
          (row) => (!body.parent_id || row[parent] === body.parent_id) && isOffered(row),
        )
        const found = searchRows(below, body.filter ?? '', searched)
        // A product can be found under several numbers, and is one entry.
        return pageRows(uniqueBy(found, keyField.toLowerCase()), body)
      },
    ),
  }
}

/**
 * Whom the company sells to and whom it buys from stand in one dictionary: the field, or the import of a bill, tells who is
 * meant.
 */
function partnersFor(dictionary: string, { import_detail_id, extra }: Row): (row: Row) => boolean {
  const detail = importDetails.find(({ id }) => id === import_detail_id)
  // Either sign is enough: the marker in extra, or an import made for suppliers.
  const isOfSuppliers = extra === SUPPLIERS || !!detail?.ofSuppliers
  const isAsked = isOfSuppliers || detail?.module === customer
  // Every row passes if neither side is asked for, or if the dictionary isn't the one that mixes
  // them.
  if (!isAsked || dictionary.toLowerCase() !== 'dictcustfast') return () => true
  // Comparing the two flags serves both sides: for suppliers isSupplier must be true, for
  // customers false.
  return ({ id }) => isSupplier(Number(id)) === isOfSuppliers
}

function uniqueBy(rows: readonly Row[], column: string) {
  const first = new Map<unknown, Row>()
  // The first row of each value wins and a Map keeps the order of insertion, so keys 7, 8, 7 give
  // the first 7 and then 8. Rows without the column count as equal.
  for (const row of rows) if (!first.has(row[column])) first.set(row[column], row)
  return [...first.values()]
}

/** As the app keeps it of each dictionary. */
function toListRow(entry: Dictionary) {
  // The table name comes from the dictionary's: DictX gives T_X. Flags go out as 0 or 1, and one
  // version fills both version fields.
  return {
    dict_name: entry.name,
    dict_cname: entry.caption,
    table_name: entry.name.replace('Dict', 'T_'),
    comm_dict: 1,
    dict_type: 0,
    key_field: entry.keyField,
    value_field: entry.valueField,
    filter_field: entry.filterField,
    save_mode: Number(entry.savesKeys),
    use_sysNo: Number(entry.searched.length > 0),
    sys_no: 0,
    now_version: entry.version,
    edit_num: entry.version,
  }
}

function toShortRows({ rows, ...entry }: Dictionary) {
  // A row without a value in the filter column gets an empty text, so the field is there in each
  // row.
  return rows().map((row) => ({
    key_field: row[entry.keyField.toLowerCase()],
    value_field: row[entry.valueField.toLowerCase()],
    filter_field: row[entry.filterField.toLowerCase()] ?? '',
  }))
}
