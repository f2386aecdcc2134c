import type { UserSession } from '@/core/session'
import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { StoredList } from '../stored-list'

/** What the server must hear when a mail has gone out. */
export interface SendReport extends JsonMap {
  mail_id: number
}

export interface SentMail {
  report: SendReport
  /** The addresses by which the company's rules find the customer, joined by ",". */
  recipients: string
  /** False: it was on its way when this app heard the last of it. */
  isSent: boolean
}

/**
 * The mails that have gone out, or may have, without the company's server knowing it. They stay on the device until it
 * does, so that nobody takes a sent mail for a draft and sends it again.
 */
export class SentMails {
  private readonly stored: StoredList
  private lastChange: Promise<unknown> = Promise.resolve()

  constructor(private readonly session: UserSession) {
    this.stored = new StoredList(`mail.sent|${session.guid}|${session.userName}`)
  }

  async load(): Promise<SentMail[]> {
    return (await this.stored.load()).flatMap(({ report, recipients, isSent }) => {
      if (!isJsonMap(report)) return []
      const mail_id = Number(report.mail_id)
      return [
        { report: { ...report, mail_id }, recipients: textOf(recipients), isSent: isSent === true },
      ]
    })
  }

  async find(mailId: number) {
    return (await this.load()).find(({ report }) => report.mail_id === mailId)
  }

  async put(entry: SentMail) {
    // A mail without an id could be told from no other.
    if (!entry.report.mail_id) return
    await this.replace(entry.report.mail_id, entry)
  }

  async remove(mailId: number) {
    await this.replace(mailId)
  }

  /** Answers whether the server has taken note. */
  async report(report: SendReport) {
    const done = await this.session.postForResult('mail/send-result', report).catch(debugLog)
    if (done) await this.remove(report.mail_id)
    return done === true
  }

  /** One after the other: what is told of one mail must not undo what was told of another. */
  private replace(mailId: number, ...entries: SentMail[]) {
    const change = this.lastChange.then(async () => {
      const others = (await this.load()).filter(({ report }) => report.mail_id !== mailId)
      await this.stored.save([...others, ...entries])
    })
    this.lastChange = change.catch(() => {})
    return change
  }
}
