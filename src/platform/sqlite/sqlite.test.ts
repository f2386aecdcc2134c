/*
 * Checks the database functions by what callers can observe: separate files per name, writes that
 * succeed or fail as a whole, and upgrades between versions. The tests share names such as `main`,
 * so they depend on the removal after each one.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { deleteSqlite, insertion, openSqlite, type SqliteDatabase, type SqlValue } from '.'

/**
 * These would collide if a name went into the path as it is or were decoded: `ma%69n` decodes to
 * `main`, but its file is `/ma%2569n.db`.
 */
const names = ['main', 'main-journal', 'main.db', '../main', '/main', 'MAIN', 'ma%69n', '主 #?']

afterEach(async () => {
  for (const name of names) await deleteSqlite(name)
})

const tables = (database: SqliteDatabase) =>
  database.query('select name from sqlite_schema order by name')

it('keeps databases apart, whatever their names', async () => {
  const databases = await Promise.all(names.map((name) => openSqlite(name, { version: 1 })))
  for (const [index, database] of databases.entries()) {
    await database.run('create table numbers (value integer)')
    await database.run('insert into numbers values (?)', [index])
  }
  for (const [index, database] of databases.entries()) {
    // Closing drops the connection, so the query has to open the file of that name again.
    await database.close()
    expect(await database.query('select * from numbers')).toEqual([{ value: index }])
  }
})

describe('writing', () => {
  let database: SqliteDatabase
  beforeEach(async () => {
    database = await openSqlite('main', { version: 1 })
    // Doubled quotes inside a quoted name stand for one: the column is `first "name`.
    await database.run('create table people ("first ""name" text not null, age integer, size real)')
  })

  const columns = ['first "name', 'age', 'size']
  const add = (...rows: SqlValue[][]) => database.run(...insertion('people', columns, rows))

  it('adds many rows at once and reads them back', async () => {
    const rows = Array.from({ length: 3000 }, (_, age) => [`人 ${age}`, age, null])
    // A quote, a backslash, a null character and a line break must survive the JSON that carries
    // all rows as one bound value.
    await add(['"\\\0\n', null, 0.1], ...rows)
    const stored = await database.query('select * from people order by rowid')
    expect(stored).toHaveLength(3001)
    expect(stored[0]).toEqual({ 'first "name': '"\\\0\n', age: null, size: 0.1 })
    expect(stored[3000]).toEqual({ 'first "name': '人 2999', age: 2999, size: null })
    expect(await database.readRows('people', columns)).toEqual(stored)
  })

  it('writes all or nothing', async () => {
    // Both rows belong to one statement, so the null name in the second undoes the first as well.
    await expect(add(['A', 1, null], [null, 2, null])).rejects.toThrow('NOT NULL')
    await expect(
      database.batch([
        ["insert into people values ('B', 1, null)"],
        ['insert into nowhere values (1)'],
      ]),
    ).rejects.toThrow('nowhere')
    expect(await database.query('select * from people')).toEqual([])
  })

  it('tells how many rows changed', async () => {
    expect(await add(['A', 0, null], ['B', 1, null], ['C', 2, null])).toBe(3)
    // Of the ages 0, 1 and 2 two are above 0.
    expect(await database.run('update people set age = 7 where age > ?', [0])).toBe(2)
    expect(await database.run('create table other (a)')).toBe(0)
  })
})

describe('opening', () => {
  it('runs the steps between two versions once, and none for a new file', async () => {
    const upgrades = {
      2: ['create table second (a)'],
      3: ['create table third (a)'],
      4: ['create table fourth (a)'],
    }
    // A new file skips the steps, so `second` is never made. From 2 to 4 steps 3 and 4 run; the
    // third opening finds version 4 and runs none, else `create table` would fail.
    await (await openSqlite('main', { version: 2, upgrades })).close()
    await (await openSqlite('main', { version: 4, upgrades })).close()
    const database = await openSqlite('main', { version: 4, upgrades })
    expect(await tables(database)).toEqual([{ name: 'fourth' }, { name: 'third' }])
  })

  it('leaves the file as it was when a step fails, and tries again', async () => {
    await openSqlite('main', { version: 1 })
    // The first statement works before the second fails. If its table outlived the rollback, the
    // retry could not create it again.
    const upgrades = { 2: ['create table second (a)', 'drop table missing'] }
    await expect(openSqlite('main', { version: 2, upgrades })).rejects.toThrow('missing')
    const database = await openSqlite('main', {
      version: 2,
      upgrades: { 2: ['create table second (a)'] },
    })
    expect(await tables(database)).toEqual([{ name: 'second' }])
  })

  it('replaces a file of a later version by a new one', async () => {
    const old = await openSqlite('main', { version: 2 })
    await old.run('create table old (a)')
    await old.close()
    // The stored 2 is above 1, so the file is discarded, and its table with it.
    const database = await openSqlite('main', { version: 1 })
    expect(await tables(database)).toEqual([])
  })
})
