import { beforeEach, describe, expect, test } from 'vitest'
import { openLocalDatabase } from '@/core/database'
import { serverList } from '@/core/servers'
import { ServerConnectionEditArgs } from '../page-args'
import { deleteServerConnection } from './delete-server-connection'
import { ServerConnectionForm } from './server-connection-form'
import { validateServerHost } from './validate-server-host'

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
])('%j can be a server address: %s', (host, passes) => {
  expect(validateServerHost(host)).toBe(passes ? undefined : 'common.server_host_invalid')
})

const empty = { name: '', host: '', port: 9600, isDefault: false }

describe('the connection form', () => {
  beforeEach(() => {
    serverList.list = []
  })

  test('tells what is wrong once one tries to save', () => {
    const form = new ServerConnectionForm(new ServerConnectionEditArgs(empty))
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

    const copy = new ServerConnectionForm(new ServerConnectionEditArgs(office))
    expect(() => copy.save()).toThrow('common.server_connection_name_duplicate')

    const edit = new ServerConnectionForm(new ServerConnectionEditArgs(office, 0))
    edit.port.change('')
    expect(() => edit.save()).toThrow('common.server_connection_port_required')
    edit.port.change('80')
    edit.save()
    expect(serverList.list).toMatchObject([{ ...office, port: 80 }])
  })
})

async function countTables(name: string) {
  const database = await openLocalDatabase(name)
  return (await database.query('select name from sqlite_master')).length
}

test('a connection takes its local data along unless another one leads to the same account', async () => {
  const connection = { ...empty, host: 'erp.example.com', guid: 'account' }
  serverList.list = [
    { ...connection, name: 'Office' },
    { ...connection, name: 'Outside' },
  ]
  const database = await openLocalDatabase('account')
  await database.run('create table Kept (id integer)')

  const [office, outside] = serverList.list
  if (!office || !outside) throw new Error('no connections')
  await deleteServerConnection(office)
  expect(await countTables('account')).toBe(1)
  await deleteServerConnection(outside)
  expect(await countTables('account')).toBe(0)
  expect(serverList.list).toHaveLength(0)
})
