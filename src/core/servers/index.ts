import { inTurn } from '@/core/in-turn'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import type { ServerAddress } from '@/core/requests'
import { equalsIgnoringCase } from '@/core/text'
import { translateKey } from '@/core/translations'
import { preferences } from '@/platform/preferences'
import { presetServers } from '@/platform/preset-servers'

const storageKey = 'server.Repository'

export interface ServerConnection extends ServerAddress {
  name: string
  /** The server that sign-ins go to. */
  isDefault: boolean
  /** The company's account on the server, known after the first sign-in; it names the local database. */
  guid: string
}

/** A change of the server list that is refused, with the message for the user. */
class ServerConnectionError extends Error {
  override name = 'ServerConnectionError'
}

export class ServerConnectionList extends Model {
  list: ServerConnection[] = []

  /** Writes the whole list as it is when its turn comes. Answers whether that worked. */
  readonly saveServerList = inTurn(async () => {
    try {
      await preferences.set(storageKey, JSON.stringify(serverListToMap(this.list)))
      return true
    } catch (error) {
      debugLog('saveServerList: ', error)
      return false
    }
  })

  /** Loads the list, and again whenever another page of the browser has changed it. */
  async start() {
    preferences.onOtherPage(storageKey, () => void this.loadServerList())
    await this.loadServerList()
  }

  /** A device on which no list is stored yet starts with the servers that the app was given. */
  async loadServerList() {
    try {
      const stored = await preferences.get(storageKey)
      this.list = stored === undefined ? givenServers() : serverListFromMap(JSON.parse(stored))
    } catch (error) {
      debugLog('loadServerList: ', error)
    }
  }

  get defaultServer() {
    return this.list.find((server) => server.isDefault)
  }

  addServerConnection(name: string, host: string, port = 0, isDefault = false) {
    validateServerConnection(name, host, port)
    this.checkUnique({ name, host, port })
    this.list.push({ name, host, port, isDefault: false, guid: '' })
    this.setServerDefault(this.list.length - 1, isDefault)
  }

  updateServerConnection(index: number, name: string, host: string, port = 0, isDefault = false) {
    validateServerConnection(name, host, port)
    const server = this.serverAt(index)
    this.checkUnique({ name, host, port }, server)
    // The account, and whoever was signed in there, belong to the old address.
    const guid = isSameAddress(server, { host, port }) ? server.guid : ''
    Object.assign(server, { name, host, port, guid })
    this.setServerDefault(index, isDefault)
  }

  removeServerConnection(index: number) {
    this.serverAt(index)
    this.list.splice(index, 1)
    void this.saveServerList()
  }

  /** Without the flag the list is left without a default server. */
  setServerDefault(index: number, isDefault: boolean) {
    const server = this.serverAt(index)
    if (isDefault) for (const other of this.list) other.isDefault = false
    server.isDefault = isDefault
    void this.saveServerList()
  }

  /** Notes which account a sign-in has led to. Answers the connection, unless it is gone meanwhile. */
  setServerGuid(address: ServerAddress | undefined, guid: string) {
    const server = address && this.list.find((server) => isSameAddress(server, address))
    if (server && guid) server.guid = guid
    void this.saveServerList()
    return server
  }

  private serverAt(index: number) {
    const server = this.list[index]
    if (!server) throw refusal('common.server_connection_index_invalid', index)
    return server
  }

  private checkUnique(
    { name, host, port }: Pick<ServerConnection, 'name' | 'host' | 'port'>,
    edited?: ServerConnection,
  ) {
    const others = this.list.filter((server) => server !== edited)
    if (others.some((server) => equalsIgnoringCase(server.name, name))) {
      throw refusal('common.server_connection_name_duplicate')
    }
    if (others.some((server) => isSameAddress(server, { host, port }))) {
      throw refusal('common.server_connection_host_duplicate')
    }
  }
}

function validateServerConnection(name: string, host: string, port: number) {
  if (!name) throw refusal('common.server_connection_name_required')
  if (!host) throw refusal('common.server_connection_host_required')
  if (!(port > 0)) throw refusal('common.server_connection_port_required')
}

export const serverList = new ServerConnectionList()

export function isSameAddress(one: ServerAddress, other: ServerAddress) {
  return equalsIgnoringCase(one.host, other.host) && one.port === other.port
}

export function serverConnectionToMap({ name, host, port, isDefault, guid }: ServerConnection) {
  return { name, host, port, isDefault, guid }
}

export function serverConnectionFromMap(map: JsonMap): ServerConnection {
  return {
    name: textOf(map.name),
    host: textOf(map.host),
    port: Number(map.port),
    isDefault: map.isDefault === true,
    guid: textOf(map.guid),
  }
}

function givenServers(): ServerConnection[] {
  return presetServers().map((server, index) => ({ ...server, isDefault: index === 0, guid: '' }))
}

// The list stands as a text of its own inside the stored object.
function serverListToMap(list: ServerConnection[]) {
  return { list: JSON.stringify(list.map(serverConnectionToMap)) }
}

function serverListFromMap(map: unknown): ServerConnection[] {
  const list: unknown = JSON.parse(isJsonMap(map) ? textOf(map.list) : '')
  if (!Array.isArray(list)) throw new Error('not a server list')
  return list.filter(isJsonMap).map(serverConnectionFromMap)
}

function refusal(key: string, ...values: unknown[]) {
  return new ServerConnectionError(translateKey(key, ...values))
}
