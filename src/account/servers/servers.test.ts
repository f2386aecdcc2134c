/*
 * Tests how server addresses are read, how the connection form saves, and what deleting a
 * connection removes. The form tests use the real shared server list, so it is emptied before each
 * of them. Expected messages are the translation keys themselves.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { openLocalDatabase } from '@/core/database'
import { serverList } from '@/core/servers'
import { databaseNameOf } from '@/core/session'
import { ServerConnectionEditArgs } from '../page-args'
import { deleteServerConnection } from './delete-server-connection'
import { ServerConnectionForm } from './server-connection-form'
import { readServerAddress, validateServerHost } from './server-address'

test.each([
  ['', true],
  ['192.168.1.10', true],
  ['8.8.8.8', true],
  ['erp.example.com', true],
  ['erp.example.com.', true],
  ['http://erp.example.com:9600', true],
  ['a.b', false],
  ['1.2.3', false],
  ['localhost', false],
  ['服务器', false],
  ['erp.example.com:port', false],
  ['erp.example.com:70000', false],
  ['256.1.1.1', false],
  ['192.168.1', false],
  ['192.168.1.010', false],
])('%j can be a server address: %s', (host, passes) => {
  expect(validateServerHost(host)).toBe(passes ? undefined : 'common.server_host_invalid')
})

// In the last row NFKC turns the wide colon into a plain one, but leaves the ideographic stops,
// which are replaced separately.
test.each([
  ['erp.example.com:80', 'erp.example.com', 80],
  [' http://erp.example.com/ ', 'erp.example.com', undefined],
  ['HTTPS://erp.example.com:8443/login?next=1', 'https://erp.example.com', 8443],
  ['192。168。1。10：9600', '192.168.1.10', 9600],
])('takes %j apart', (text, host, port) => {
  expect(readServerAddress(text)).toEqual({ host, port })
})

const empty = { name: '', host: '', port: 9600, isDefault: false }

describe('the connection form', () => {
  beforeEach(() => {
    serverList.list = []
  })

  test('tells what is wrong once one tries to save', () => {
    const form = new ServerConnectionForm(new ServerConnectionEditArgs(empty))
    // A new form shows no problem although its name and host are empty; the checks run on saving.
    expect(form.host.problem).toBeUndefined()
    form.host.change('a.b')
    expect(form.save()).toBe(false)
    expect(form.name.problem).toBe('common.field_required')
    expect(form.host.problem).toBe('common.server_host_invalid')
    expect(serverList.list).toHaveLength(0)
  })

  test('adds, makes the first one the default, and changes only the edited one', () => {
    const form = new ServerConnectionForm(new ServerConnectionEditArgs(empty))
    form.name.change('Office ')
    form.host.change(' erp.example.com')
    expect(form.save()).toBe(true)
    const office = { name: 'Office', host: 'erp.example.com', port: 9600, isDefault: true }
    expect(serverList.list).toMatchObject([office])

    // Without an index this is an addition, so the list refuses the name it already has.
    const copy = new ServerConnectionForm(new ServerConnectionEditArgs(office))
    expect(() => copy.save()).toThrow('common.server_connection_name_duplicate')

    const edit = new ServerConnectionForm(new ServerConnectionEditArgs(office, 0))
    // An empty port passes the field's own check, since Number('') is 0; it reaches the list as
    // undefined, and the list throws.
    edit.port.change('')
    expect(() => edit.save()).toThrow('common.server_connection_port_required')
    edit.port.change('70000')
    expect(edit.save()).toBe(false)
    edit.host.change('http://erp.example.com:80/')
    edit.port.change('9600')
    edit.save()
    expect(serverList.list).toMatchObject([{ ...office, port: 80 }])
  })
})

async function countTables(name: string) {
  const database = await openLocalDatabase(name)
  return (await database.query('select name from sqlite_master')).length
}

test('a connection takes its own local data along', async () => {
  // Both connections share host and guid and differ in port, which is enough to give them separate
  // databases.
  const connection = { ...empty, host: 'erp.example.com', guid: 'account' }
  serverList.list = [
    { ...connection, name: 'Office', port: 80 },
    { ...connection, name: 'Copy for tests', port: 81 },
  ]
  // The names are collected before the deletion, because the list is shorter afterwards.
  const names = serverList.list.map(databaseNameOf)
  for (const name of names) {
    await (await openLocalDatabase(name)).run('create table Kept (id integer)')
  }
  // The entry must come from the list itself: the deletion looks it up with indexOf, which
  // compares identity.
  const [office] = serverList.list
  if (office) await deleteServerConnection(office)
  // Opening the deleted database again yields an empty one, hence 0; the other still has its
  // table.
  expect(await Promise.all(names.map(countTables))).toEqual([0, 1])
  expect(serverList.list).toHaveLength(1)
})
