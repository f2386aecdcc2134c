import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { debugLog } from '@/core/log'
import { StoredList } from '../stored-list'

interface ReceivedMail {
  pop_id: number
  uid: string
  date: string
}

/**
 * Which mails of an account the server has. It is told of each one after it got it; what it could not be told
 * stays on the device until it can, so that no mail comes twice.
 */
export class ReceivedMails {
  private readonly known = new Set<string>()
  private untold: ReceivedMail[] = []
  private readonly stored: StoredList

  constructor(
    private readonly session: UserSession,
    private readonly accountId: number,
  ) {
    this.stored = new StoredList(`mail.received|${session.guid}|${accountId}`)
  }

  /** Takes up what an earlier run could not tell. */
  async load() {
    this.untold = (await this.stored.load()).map(({ uid, date }) => ({
      pop_id: this.accountId,
      uid: `${uid}`,
      date: `${date}`,
    }))
    for (const { uid } of this.untold) this.known.add(uid)
    for (const mail of this.untold) await this.tell(mail)
  }

  async has(uid: string): Promise<boolean> {
    if (this.known.has(uid)) return true
    const data = { pop_id: this.accountId, uid }
    const options = { data, notFoundIsError: false }
    const answer = await this.session.getPostData('mail/check-uid', options)
    if (answer?.data !== true) return false
    this.known.add(uid)
    return true
  }

  async add(uid: string, date: Date) {
    const mail = { pop_id: this.accountId, uid, date: formatDateText(date) }
    this.known.add(uid)
    this.untold.push(mail)
    await this.stored.save(this.untold)
    await this.tell(mail)
  }

  private async tell(mail: ReceivedMail) {
    const done = await this.session.postForResult('mail/save-uid', mail).catch(debugLog)
    if (!done) return
    this.untold = this.untold.filter((other) => other !== mail)
    await this.stored.save(this.untold)
  }
}
