import type { ModuleRecords } from '../bills/records.ts'
import { messageTypes } from '../data/messages.ts'
import type { Row } from '../data/modules/module.ts'
import { formatDateTime } from '../texts.ts'
import type { MessageBox, SystemMessage } from './message-box.ts'

/** By which the app knows the module of what a message speaks of. */
const CONTACT_RECORDS = 300

/** Reminds salespeople of what they have promised to customers. */
export class ContactReminders {
  /** By the ids of the records. */
  private readonly sent = new Map<unknown, SystemMessage & { remindtime: unknown }>()

  constructor(
    private readonly messages: MessageBox,
    private readonly contacts: () => ModuleRecords,
  ) {}

  /** Once for each time that somebody has set; a reminder of what is settled or deleted goes again. */
  remind() {
    const now = formatDateTime(Date.now())
    const due = this.contacts().all.filter((row) => isOpen(row) && `${row.remindtime}` <= now)
    const open = new Map(due.map((row) => [row.id, row]))
    for (const [id, message] of this.sent) {
      if (open.get(id)?.remindtime === message.remindtime) continue
      this.messages.remove(message.to, [message.id])
      this.sent.delete(id)
    }
    for (const [id, row] of open) {
      if (this.sent.has(id)) continue
      const { custname, linker, content, opcode, remindtime } = row
      const message = this.messages.send({
        to: `${opcode}`,
        type: messageTypes.reminder,
        moduleId: 0,
        from: '系统',
        title: `联系提醒：${linker || custname}`,
        content: `${content ?? ''} [link]t=${custname}|m=${CONTACT_RECORDS}|i=${id}[/link]`,
        time: Date.parse(`${remindtime}`),
      })
      this.sent.set(id, { ...message, remindtime })
    }
  }
}

const isOpen = ({ remindtime, reminded, isfinished, status }: Row) =>
  !!remindtime && reminded === '1' && !isfinished && status === '0'
