import { Model } from '@/core/model'
import { serverList } from '@/core/servers'
import { validateInteger32, validateRequired } from '@/forms/validators'
import type { ServerConnectionEditArgs } from '../page-args'
import { validateServerHost } from './validate-server-host'

export class ServerConnectionForm extends Model {
  name: string
  host: string
  port: string
  isDefault: boolean
  readonly index: number | undefined
  private submitted = false

  constructor({ values, index }: ServerConnectionEditArgs) {
    super()
    this.name = values.name
    this.host = values.host
    this.port = String(values.port)
    this.isDefault = values.isDefault || serverList.list.length === 0
    this.index = index
  }

  /** Shown once the user has tried to save, and gone as soon as the field is right. */
  get errors() {
    if (!this.submitted) return {}
    return {
      name: validateRequired(this.name),
      host: validateRequired(this.host) ?? validateServerHost(this.host),
      port: validateInteger32(this.port),
    }
  }

  /** False when a field is wrong; the list's own checks throw. */
  save() {
    this.submitted = true
    this.name = this.name.trim()
    this.host = this.host.trim()
    if (Object.values(this.errors).some(Boolean)) return false
    const port = this.port ? Number(this.port) : undefined
    const values = [this.name, this.host, port, this.isDefault] as const
    if (this.index === undefined) serverList.addServerConnection(...values)
    else serverList.updateServerConnection(this.index, ...values)
    return true
  }
}
