import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { once } from '@/core/once'
import { pause } from '@/core/pause'
import { perSession, type UserSession } from '@/core/session'

/** As the server numbers them: often needed, or followed. */
const markKinds = { common: '0', attention: '1' }
export type MarkKind = keyof typeof markKinds

/** In milliseconds. */
const PATIENCE = 1000

/** Which customers the signed-in user has marked for himself. */
class CustomerMarks {
  private readonly marks = new Set<string>()
  private isTold = false

  constructor(private readonly session: UserSession) {}

  /** Without them the menus offer to set what is set; that is better than no menu. */
  async load() {
    await Promise.race([this.fetch().catch(debugLog), pause(PATIENCE)])
  }

  /** Undefined: the server has not told yet. */
  has(id: number, kind: MarkKind) {
    return this.marks.has(keyOf(id, kind)) || (this.isTold ? false : undefined)
  }

  async set(id: number, kind: MarkKind, isMarked: boolean) {
    const data = { bill_id: id, operator_type: isMarked ? 1 : 0 }
    await this.session.writeData(`customer/${kind}`, { data })
    if (isMarked) this.marks.add(keyOf(id, kind))
    else this.marks.delete(keyOf(id, kind))
  }

  private readonly fetch = once(async () => {
    const rows = await this.session.loadDataList('customer/get-common', { data: { cust_id: 0 } })
    for (const row of rows) this.marks.add(`${textOf(row.cust_id)}|${textOf(row.kind)}`)
    this.isTold = true
    return true
  })
}

const keyOf = (id: number, kind: MarkKind) => `${id}|${markKinds[kind]}`

export const customerMarks = perSession((session) => new CustomerMarks(session))
