/*
 * Turns the values of a server connection into form fields and writes them back to the server
 * list. Saving checks the fields, takes the host text apart, and then adds or updates an entry,
 * depending on whether the arguments hold an index.
 */
import { Model } from '@/core/model'
import { isSameAddress, serverList } from '@/core/servers'
import { translateKey } from '@/core/translations'
import { validateRequired } from '@/forms/validators'
import { checkFormItems, NumberFormItem, TextFormItem } from '@/ui/form-items/form-items'
import type { ServerConnectionEditArgs } from '../page-args'
import { forgetAccount } from './delete-server-connection'
import { readServerAddress, validateServerHost, validateServerPort } from './server-address'

export class ServerConnectionForm extends Model {
  readonly name: TextFormItem
  readonly host: TextFormItem
  readonly port: NumberFormItem
  isDefault: boolean

  constructor(private readonly args: ServerConnectionEditArgs) {
    super()
    const { name, host, port, isDefault } = args.values
    this.name = new TextFormItem({
      label: translateKey('common.server_name'),
      value: name,
      checks: [validateRequired],
    })
    this.host = new TextFormItem({
      label: translateKey('common.server_host'),
      value: host,
      checks: [validateRequired, validateServerHost],
    })
    this.port = new NumberFormItem({
      label: translateKey('common.server_port'),
      value: port,
      checks: [validateServerPort],
    })
    // The first connection becomes the default, whatever the arguments say.
    this.isDefault = isDefault || serverList.list.length === 0
  }

  /** False when a field is wrong; the list's own checks throw. */
  save() {
    if (!checkFormItems([this.name, this.host, this.port])) return false
    const address = readServerAddress(this.host.text)
    if (!address) return false
    const port = address.port ?? (this.port.text ? Number(this.port.text) : undefined)
    const values: Parameters<typeof serverList.addServerConnection> = [
      this.name.text.trim(),
      address.host,
      port,
      this.isDefault,
    ]
    if (this.args.index === undefined) serverList.addServerConnection(...values)
    else this.update(values)
    return true
  }

  /** Another tab may have changed the list's order since the page was opened. */
  private update(values: Parameters<typeof serverList.addServerConnection>) {
    // The entry is found by the address it had when the page opened; the index in the arguments
    // only tells editing from adding.
    const index = serverList.list.findIndex((server) => isSameAddress(server, this.args.values))
    const server = serverList.list[index]
    // The copy must be taken before the update: it keeps the old address and guid, by which the
    // local data is found once the entry has lost its guid.
    const before = server && { ...server }
    serverList.updateServerConnection(index, ...values)
    // What the device kept of the old address, nobody can reach any more.
    if (before && !server?.guid) void forgetAccount(before)
  }
}
