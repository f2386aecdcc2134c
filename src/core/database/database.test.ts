/*
 * Tests the local databases, which are shared by name, and the tables that create themselves in
 * them on first use. The helpers ask for the database anew on each call, so they also reopen one
 * that was closed and create a table that is gone. Because open databases outlive a single test,
 * cleaning up closes them first and then deletes them by name, which keeps rows from reaching the
 * next test.
 */
import { afterEach, expect, it } from 'vitest'
import { deleteSqlite, insertion, openSqlite, quoteName } from '@/platform/sqlite'
import { closeLocalDatabase, deleteLocalDatabaseFile, LocalTable, openLocalDatabase } from '.'
import { ServerTable } from './server-table'

afterEach(async () => {
  await closeLocalDatabase()
  for (const name of ['a', 'b', '/ZARNRUN.db']) await deleteSqlite(name)
})

const columns = 'key_field text, value_field text'
const add = async (table: LocalTable, key: string) =>
  (await table.getDatabase()).run(...insertion(table.tableName, ['key_field'], [[key]]))
const keys = async (table: LocalTable) =>
  (await table.getDatabase()).query('select key_field from DictList')

it('makes a table on first use, also when several uses come at once', async () => {
  const table = new LocalTable('DictUser', columns, 'a')
  // All three calls may reach the create statement before the table has noted that it exists; "if
  // not exists" lets the later ones pass.
  const databases = await Promise.all([1, 2, 3].map(() => table.getDatabase()))
  await add(table, '1')
  const rows = await databases[2]?.query('select * from DictUser')
  expect(rows).toEqual([{ _id: 1, key_field: '1', value_field: null }])
})

it.each(['order', 'a "b" c', "x'; drop table y; --", '客户'])(
  'takes the table name %s as it is',
  async (name) => {
    const table = new LocalTable(name, columns, 'a')
    await add(table, '1')
    const database = await table.getDatabase()
    // Quoted here as well, since a keyword such as order would not parse as a bare table name.
    expect(await database.query(`select key_field from ${quoteName(name)}`)).toEqual([
      { key_field: '1' },
    ])
  },
)

it('keeps what the server sends, flags in whatever form', async () => {
  const table = new ServerTable('FormSet', { field_name: 'text', is_must_input: 'integer' }, 'a')
  const flags = [true, 'true', 1, '1', false, 'false', 0, null, undefined]
  const rows = flags.map((is_must_input, index) => ({ field_name: index, is_must_input }))
  const database = await table.getDatabase()
  await database.batch([table.insertion(rows)])
  const kept = await table.readRows()
  // Flags are read as text: "1" becomes the number 1, while "true" is not a number, so isTrue
  // decides and its answer is turned into 1 or 0. Null and undefined end as 0.
  expect(kept.map(({ is_must_input }) => is_must_input)).toEqual([1, 1, 1, 1, 0, 0, 0, 0, 0])
  expect(kept[1]?.field_name).toBe('1')
})

it('keeps two servers apart, also when the server changes while a database opens', async () => {
  const a = new LocalTable('DictList', columns, 'a')
  const b = new LocalTable('DictList', columns, 'b')
  // Left unawaited, so that the close below comes while this database is still opening.
  const opening = a.getDatabase()
  await closeLocalDatabase()
  await add(b, 'of b')
  await (await opening).run("insert into DictList (key_field) values ('of a')")
  // Closing once more makes both reads below open their databases again by name, so the rows must
  // come from what was stored.
  await closeLocalDatabase()
  expect([await keys(a), await keys(b)]).toEqual([[{ key_field: 'of a' }], [{ key_field: 'of b' }]])
})

it('starts over after the database was removed', async () => {
  const table = new LocalTable('DictList', columns, 'a')
  await add(table, '1')
  await deleteLocalDatabaseFile('a')
  // The table object still remembers the removed database. Opening gives a different object, and
  // that difference is what makes getDatabase create the table again.
  expect(await (await table.getDatabase()).query('select * from DictList')).toEqual([])
})

it('starts over after the file turned out damaged, but not after a mistake', async () => {
  const table = new LocalTable('DictList', columns, 'a')
  await add(table, '1')
  const database = await table.getDatabase()
  // An error in a statement must not cost any data: the row added before is still there
  // afterwards.
  await expect(database.run('insert into nowhere values (1)')).rejects.toThrow('nowhere')
  expect(await keys(table)).toEqual([{ key_field: '1' }])

  // Points the schema's entries at page 99, far beyond the end of this small database, so that
  // SQLite finds it malformed when it is next opened and read.
  for (const sql of ['pragma writable_schema = on', 'update sqlite_schema set rootpage = 99']) {
    await database.run(sql)
  }
  await database.close()
  // The first use after the damage still fails and the caller sees the error; only the next one
  // starts with an empty database.
  await expect(keys(table)).rejects.toThrow()
  expect(await keys(table)).toEqual([])
  await add(table, '2')
  expect(await keys(table)).toEqual([{ key_field: '2' }])
})

// Both versions are below 3, whose upgrade drops FormSetChange. The old table lacks now_scheme_id,
// and without the drop "create table if not exists" would leave it that way; DictList keeps its
// row.
it.each([1, 2])('brings a file of version %i up to date', async (version) => {
  const old = await openSqlite('a', { version })
  await old.batch([
    ['create table DictList (dict_name text)'],
    ["insert into DictList values ('kept')"],
    ['create table FormSetChange (scheme_id integer)'],
  ])
  await old.close()

  const layouts = new LocalTable('FormSetChange', 'now_scheme_id integer', 'a')
  const database = await layouts.getDatabase()
  expect(await database.query('select now_scheme_id from FormSetChange')).toEqual([])
  expect(await database.query('select * from DictList')).toEqual([{ dict_name: 'kept' }])
})

it('uses one file for all who name no server', async () => {
  // Undefined and null both lead to the default name, and toBe asks for the very same object, not
  // merely an equal one.
  expect(await openLocalDatabase()).toBe(await openLocalDatabase(null))
})
