/*
 * Gives the rows of the tables that were added to a record: their data, their files and their
 * directories. Each route turns an id from the request into the name of a table, and rowsOf passes
 * it to rowsBelow. The rights to the record are therefore checked there, before a route filters or
 * reshapes the rows.
 */
import type { Account } from '../account.ts'
import { call, isMap, type Area } from '../calls.ts'
import { customTable, directoryTable, fileTable } from '../data/modules/module.ts'
import type { Store } from '../store.ts'
import { findModule, rowsBelow } from './bills.ts'

/** What companies have added to records, and the files of these. */
export default (store: Store): Area => {
  const rowsOf = (
    { user }: Account,
    { module_id, bill_id }: { module_id: number; bill_id: number },
    table: string,
  ) => rowsBelow(store.recordsOf(findModule(module_id)), user, table, bill_id)

  // A file whose source is a map gets its addresses by the guid of that source, otherwise by its
  // own. The source itself isn't sent.
  return {
    'customize/data': call(
      { module_id: 'integer', track_id: 'integer', bill_id: 'integer', id: 'integer' },
      ({ body, account }) => rowsOf(account, body, customTable(body.id)),
    ),

    'customize/attachment': call(
      {
        module_id: 'integer',
        catalog_id: 'integer',
        bill_id: 'integer',
        file_type: 'integer',
        is_third: 'flag',
      },
      ({ body, account }) =>
        rowsOf(account, body, fileTable(body.catalog_id))
          .filter(({ type }) => type === body.file_type)
          .map(({ source, ...file }) => ({
            ...file,
            ...store.addressesOf(isMap(source) ? source.guid : file.guid),
          })),
    ),

    'customize/directory': call(
      { module_id: 'integer', catalog_id: 'integer', bill_id: 'integer', rec_guid: 'text?' },
      ({ body, account }) =>
        rowsOf(account, body, directoryTable(body.catalog_id)).filter(
          ({ recguid }) => !body.rec_guid || recguid === body.rec_guid,
        ),
    ),
  }
}
