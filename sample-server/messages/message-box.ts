/*
 * Keeps the system messages of each user in memory, a list by user code to which new ones are
 * appended. The lists are filled at the first access, with notices for all employees and with what
 * became of the latest contracts; whatever comes later goes through the same keep(), which numbers
 * it. Readers get the newest first, and toWireMessage() gives a message the field names of the
 * wire.
 */
import type { ModuleRecords } from '../bills/records.ts'
import { approvalOutcomes, messageTypes, notices } from '../data/messages.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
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

/** How an approval has gone on, and what whoever decided says to it. */
interface Outcome {
  outcome: string
  from: string
  opinion?: string | undefined
}

/**
 * A status that is not listed has no outcome, and approvals() leaves such a contract out.
 */
const outcomesByStatus: Record<string, string> = {
  1: approvalOutcomes.waiting,
  2: approvalOutcomes.approved,
  3: approvalOutcomes.returned,
}

/**
 * Leaves out the time, which the callers add: now for a fresh decision, an hour after its creation
 * for a past contract.
 */
function approvalMessage(module: BillModule, bill: Row, { outcome, from, opinion }: Outcome) {
  const { moduleId, numberField, idField, main } = module
  const number = bill[numberField]
  const link = `${bill.custname ?? ''} [link]t=${number}|m=${moduleId}|i=${bill[idField]}[/link]`
  return {
    to: `${bill.opcode}`,
    type: messageTypes.approval,
    moduleId,
    from,
    title: `${main.caption.zh}${outcome}：${number}`,
    content: opinion ? `${opinion}\n${link}` : link,
  }
}

/** What the system has to say to its users. */
export class MessageBox {
  private known?: Map<string, SystemMessage[]>
  private lastId = 0

  constructor(private readonly recordsOf: (module: BillModule) => ModuleRecords) {}

  /** The newest first. */
  messagesOf(code: string): readonly SystemMessage[] {
    // Reverses a copy, as the stored list has to stay in the order in which keep() appends.
    return (this.boxes.get(code) ?? []).toReversed()
  }

  /**
   * Hands out the stored message itself, so a change to it lasts. The comparison is strict: "5"
   * does not find 5.
   */
  find(code: string, id: unknown) {
    return this.boxes.get(code)?.find((message) => message.id === id)
  }

  send(message: NewMessage) {
    return this.keep(this.boxes, message)
  }

  /** Whoever made a bill hears what became of it. */
  tellOwner(module: BillModule, bill: Row, { outcome, from, opinion = '' }: Outcome) {
    this.send({ ...approvalMessage(module, bill, { outcome, from, opinion }), time: Date.now() })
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
    // Sorted before they are kept, so that the ids rise with the times.
    const past = [...toAll, ...this.approvals()].toSorted((a, b) => a.time - b.time)
    // The map is passed on because this.boxes is not set yet and would start fill() again. What is
    // older than three days counts as read.
    for (const message of past) this.keep(boxes, message).isRead = message.time < now - 3 * day
    return boxes
  }

  private approvals(): NewMessage[] {
    const contracts = this.recordsOf(sale).all.slice(-latestContracts)
    return contracts.flatMap((contract) => {
      const outcome = outcomesByStatus[`${contract.approvestatus}`]
      if (!outcome) return []
      const message = approvalMessage(sale, contract, { outcome, from: '顾岚' })
      return { ...message, time: Date.parse(`${contract.createtime}`) + 3_600_000 }
    })
  }

  /**
   * Returns the very object that lies in the box; fill() relies on this to mark it as read.
   */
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
