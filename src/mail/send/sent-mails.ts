import type { UserSession } from '@/core/session'
import { isJsonMap, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { StoredList } from '../stored-list'

/** What the server must hear when a mail has gone out. */
export interface SendReport extends JsonMap {
  mail_id: number
}

interface Entry {
  report: SendReport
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

  async find(mailId: number) {
    return (await this.load()).find(({ report }) => report.mail_id === mailId)
  }

  async put(entry: Entry) {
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

  /** Tells the server of the mails that it hasn't heard of yet. */
  async reportAll() {
    for (const { report, isSent } of await this.load()) if (isSent) await this.report(report)
  }

  /** One after the other: what is told of one mail must not undo what was told of another. */
  private replace(mailId: number, ...entries: Entry[]) {
    const change = this.lastChange.then(async () => {
      const others = (await this.load()).filter(({ report }) => report.mail_id !== mailId)
      await this.stored.save([...others, ...entries])
    })
    this.lastChange = change.catch(() => {})
    return change
  }

  private async load(): Promise<Entry[]> {
    return (await this.stored.load()).flatMap(({ report, isSent }) => {
      if (!isJsonMap(report)) return []
      return [{ report: { ...report, mail_id: Number(report.mail_id) }, isSent: isSent === true }]
    })
  }
}
