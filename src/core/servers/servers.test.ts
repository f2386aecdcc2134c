/*
 * Drives a server list through refused changes, changed addresses, switched defaults and reloads
 * from the preferences. Adding a server already starts a save, so the two servers set up before
 * each test reach the same stored entry that a fresh list loads. Refusals are recognised by their
 * translation key.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { preferences } from '@/platform/preferences'
import { ServerConnectionList } from '.'

let servers: ServerConnectionList

beforeEach(() => {
  servers = new ServerConnectionList()
  // The second call passes false, which clears only the flag of its own server, so "office" stays
  // the default.
  servers.addServerConnection('office', 'erp.local', 80, true)
  servers.addServerConnection('Home', 'home.local', 9600, false)
})

async function load() {
  // A second list shares no objects with the first, so what it holds can only come from the
  // preferences.
  const stored = new ServerConnectionList()
  await stored.loadServerList()
  return stored.list
}

const defaults = () => servers.list.filter((server) => server.isDefault).map(({ name }) => name)

describe('a change of the list', () => {
  // The rows also pin the order of the checks: index 2 does not exist, yet its empty name is
  // refused first.
  it.each<[string, (list: ServerConnectionList) => void, string]>([
    ['without anything', (list) => list.addServerConnection('', '', undefined), 'name_required'],
    ['without a host', (list) => list.addServerConnection('new', '', 1), 'host_required'],
    ['with port 0', (list) => list.addServerConnection('new', 'new', 0), 'port_required'],
    ['with a known name', (list) => list.addServerConnection('OFFICE', 'new', 1), 'name_duplicate'],
    [
      'with a known host',
      (list) => list.addServerConnection('new', 'ERP.local', 80),
      'host_duplicate',
    ],
    [
      'to the name of another',
      (list) => list.updateServerConnection(1, 'office', 'x', 1),
      'name_duplicate',
    ],
    ['without a name', (list) => list.updateServerConnection(2, '', 'x', 1), 'name_required'],
    ['behind the end', (list) => list.updateServerConnection(2, 'x', 'x', 1), 'index_invalid'],
    ['before the start', (list) => list.removeServerConnection(-1), 'index_invalid'],
    ['of a missing default', (list) => list.setServerDefault(2, true), 'index_invalid'],
  ])('%s is refused', (_, change, reason) => {
    // The servers are edited in place, so a kept reference would change along with them; the text
    // does not.
    const before = JSON.stringify(servers.list)
    expect(() => change(servers)).toThrow(`common.server_connection_${reason}`)
    expect(JSON.stringify(servers.list)).toBe(before)
  })

  it('of its address ends what belonged to the old one', () => {
    servers.setServerGuid({ host: 'erp.local', port: 80 }, 'account')
    servers.updateServerConnection(0, 'main', 'erp.local', 80, true)
    expect(servers.list[0]).toMatchObject({ name: 'main', guid: 'account' })
    servers.updateServerConnection(0, 'main', 'other.local', 80, true)
    expect(servers.list[0]).toMatchObject({ host: 'other.local', guid: '' })
  })

  it('keeps one default server at most', () => {
    // Host and port count together: erp.local with 8080 is no duplicate of erp.local with 80.
    servers.addServerConnection('other port', 'erp.local', 8080, true)
    expect(defaults()).toEqual(['other port'])
    servers.updateServerConnection(1, 'home', 'home.local', 9600, true)
    expect(defaults()).toEqual(['home'])
    servers.setServerDefault(1, false)
    expect(defaults()).toEqual([])
  })
})

describe('the stored list', () => {
  it('is the last state, however fast the changes follow', async () => {
    // Neither change is awaited, though both start a save. The save awaited below takes its turn
    // after them and writes the final list.
    servers.setServerGuid({ host: 'ERP.local', port: 80 }, 'account')
    servers.removeServerConnection(1)
    await servers.saveServerList()
    const connection = { name: 'office', host: 'erp.local', port: 80, isDefault: true }
    expect(await load()).toEqual([{ ...connection, guid: 'account' }])
  })

  it('starts with the servers that the app was given, and stays empty when it is broken', async () => {
    await preferences.remove('server.Repository')
    vi.stubGlobal('document', {
      querySelector: () => ({
        content: '[{"name":"a","host":"a","port":1},{"name":"b","host":"b","port":2}]',
      }),
    })
    expect((await load()).map(({ name, isDefault }) => [name, isDefault])).toEqual([
      ['a', true],
      ['b', false],
    ])
    // The cut-off text makes the parsing throw. The list then keeps its initial empty array, and
    // the given servers stay out because something is stored.
    await preferences.set('server.Repository', '{"list":')
    expect(await load()).toEqual([])
    vi.unstubAllGlobals()
  })
})
