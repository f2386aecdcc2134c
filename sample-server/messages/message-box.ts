import type { ModuleRecords } from '../bills/records.ts'
import { approvalTitles, messageTypes, notices } from '../data/messages.ts'
import type { BillModule } from '../data/modules/module.ts'
import { sale } from '../data/modules/sale.ts'
import { employees } from '../data/users.ts'
import { formatDateTime } from '../texts.ts'

const day = 86_400_000
/** So many of the latest contracts have told their salespeople what became of them. */
const latestContracts = 1200

interface NewMessage {
  /** The code of the user who gets it. */
  to: string
  type: number
  moduleId: number
  from: string
  title: string
  content: string
  time: number
}

export interface SystemMessage extends NewMessage {
  id: number
  isRead: boolean
}

/** What the system has to say to its users. */
export class MessageBox {
  private known?: Map<string, SystemMessage[]>
  private lastId = 0

  constructor(private readonly recordsOf: (module: BillModule) => ModuleRecords) {}

  /** The newest first. */
  messagesOf(code: string): readonly SystemMessage[] {
    return (this.boxes.get(code) ?? []).toReversed()
  }

  find(code: string, id: unknown) {
    return this.boxes.get(code)?.find((message) => message.id === id)
  }

  send(message: NewMessage) {
    return this.keep(this.boxes, message)
  }

  remove(code: string, ids: readonly unknown[]) {
    const kept = (this.boxes.get(code) ?? []).filter(({ id }) => !ids.includes(id))
    this.boxes.set(code, kept)
  }

  private get boxes() {
    this.known ??= this.fill()
    return this.known
  }

  private fill() {
    const boxes = new Map<string, SystemMessage[]>()
    const now = Date.now()
    const toAll = notices.flatMap(({ days, ...notice }) =>
      employees.map(({ code }) => ({ ...notice, to: code, time: now - days * day })),
    )
    const past = [...toAll, ...this.approvals()].toSorted((a, b) => a.time - b.time)
    for (const message of past) this.keep(boxes, message).isRead = message.time < now - 3 * day
    return boxes
  }

  private approvals(): NewMessage[] {
    const contracts = this.recordsOf(sale).all.slice(-latestContracts)
    return contracts.flatMap(({ id, contractno, custname, opcode, ...head }) => {
      const title = approvalTitles[`${head.approvestatus}`]
      if (!title) return []
      return {
        to: `${opcode}`,
        type: messageTypes.approval,
        moduleId: sale.moduleId,
        from: '顾岚',
        title: `${title}：${contractno}`,
        content: `${custname} [link]t=${contractno}|m=${sale.moduleId}|i=${id}[/link]`,
        time: Date.parse(`${head.createtime}`) + 3_600_000,
      }
    })
  }

  private keep(boxes: Map<string, SystemMessage[]>, message: NewMessage) {
    const kept = { ...message, id: ++this.lastId, isRead: false }
    const box = boxes.get(message.to) ?? []
    box.push(kept)
    boxes.set(message.to, box)
    return kept
  }
}

export type WireMessage = ReturnType<typeof toWireMessage>

export const toWireMessage = (message: SystemMessage) => ({
  id: message.id,
  message_id: message.id,
  message_type: message.type,
  title: message.title,
  content: message.content,
  created_at: formatDateTime(message.time),
  created_by: message.from,
  is_read: message.isRead,
  is_finished: 0,
})
