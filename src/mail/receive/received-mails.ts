import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import type { ListedMail, Mailbox } from '../servers/mailbox'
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
  /** Ends when the server has been told of the last mail, or could not be. */
  told = Promise.resolve()
  private readonly known = new Set<string>()
  private untold: ReceivedMail[] = []
  private readonly stored: StoredList
  private readonly numberings: StoredList
  /**
   * Uids that a mailbox has given anew were other mails' before, so a `prefix` tells them apart. The mails until
   * `since` have come with their old ones.
   */
  private numbering = { name: '', prefix: '', since: 0 }

  constructor(
    private readonly session: UserSession,
    private readonly accountId: number,
  ) {
    this.stored = new StoredList(`mail.received|${session.guid}|${accountId}`)
    this.numberings = new StoredList(`mail.numbering|${session.guid}|${accountId}`)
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

  /** Looks whether the mailbox still has the uids of the last time. */
  async recognise({ numbering: name }: Mailbox) {
    if (!name) return
    const [last] = await this.numberings.load()
    const isNew = last !== undefined && last.name !== name
    this.numbering = isNew
      ? { name, prefix: `${name}-`, since: Number(last.latest) }
      : { name, prefix: textOf(last?.prefix), since: Number(last?.since ?? 0) }
  }

  /** All mails of the mailbox have been looked at. */
  async finish({ mails }: Mailbox) {
    const { numbering } = this
    const latest = mails.reduce((last, { arrived = 0 }) => Math.max(last, arrived), numbering.since)
    if (numbering.name) await this.numberings.save([{ ...numbering, latest }])
  }

  /** The uid under which the company's server knows a mail. */
  uidOf({ uid }: ListedMail) {
    return uid && this.numbering.prefix + uid
  }

  async has(mail: ListedMail): Promise<boolean> {
    const uid = this.uidOf(mail)
    if (this.known.has(uid) || (mail.arrived || Infinity) <= this.numbering.since) return true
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
    // The next mail can come meanwhile.
    await this.told
    this.told = this.tell(mail)
  }

  private async tell(mail: ReceivedMail) {
    const done = await this.session.postForResult('mail/save-uid', mail).catch(debugLog)
    if (!done) return
    this.untold = this.untold.filter((other) => other !== mail)
    await this.stored.save(this.untold)
  }
}
