import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { isTrue, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import type { ListedMail, Mailbox } from '../servers/mailbox'
import { StoredList } from '../stored-list'

/** So many requests are on their way together. */
const AT_ONCE = 8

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
  /** Uids that a mailbox has given anew were other mails' before: this tells them apart. */
  private prefix = ''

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

  /**
   * Looks whether the mailbox still has the uids of the last time. The first device to see that it hasn't tells the server
   * under which new ones it has the old mails, and then the other devices, by a uid that no mail has.
   */
  async recognise({ numbering: name, mails }: Mailbox) {
    if (!name) return
    const [last] = await this.numberings.load()
    const isNew = last !== undefined && last.name !== name
    const prefix = `${name}-`
    this.prefix = isNew ? '' : textOf(last?.prefix)
    if (this.prefix) return
    const isTold = await this.isStored(prefix)
    if (isNew && !isTold) {
      const missing = new Set(Array.isArray(last.missing) ? last.missing : [])
      const before = mails.filter(
        ({ arrived = 0 }) => arrived <= Number(last.latest) && !missing.has(arrived),
      )
      for (let at = 0; at < before.length; at += AT_ONCE) {
        const some = before.slice(at, at + AT_ONCE)
        await Promise.all(some.map(({ uid, arrived = 0 }) => this.mark(prefix + uid, arrived)))
      }
      await this.mark(prefix, Date.now())
    }
    if (isNew || isTold) this.prefix = prefix
  }

  /** All mails of the mailbox have been looked at. */
  async finish({ numbering: name, mails }: Mailbox) {
    const latest = mails.reduce((last, { arrived = 0 }) => Math.max(last, arrived), 0)
    // They are still to come, whatever they will be called by then.
    const missing = mails
      .filter((mail) => !this.known.has(this.uidOf(mail)))
      .map(({ arrived = 0 }) => arrived)
    if (name) await this.numberings.save([{ name, prefix: this.prefix, latest, missing }])
  }

  /** The uid under which the company's server knows a mail. */
  uidOf({ uid }: ListedMail) {
    return uid && this.prefix + uid
  }

  async has(mail: ListedMail): Promise<boolean> {
    const uid = this.uidOf(mail)
    if (!uid || (!this.known.has(uid) && !(await this.isStored(uid)))) return false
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

  private async isStored(uid: string) {
    const options = { data: { pop_id: this.accountId, uid }, notFoundIsError: false }
    return isTrue((await this.session.loadData('mail/check-uid', options))?.data)
  }

  private async mark(uid: string, time: number) {
    const mail = { pop_id: this.accountId, uid, date: formatDateText(new Date(time)) }
    const isDone = await this.session.postForResult('mail/save-uid', mail)
    if (!isDone) throw new Error(translateKey('common.request_exception'))
  }

  private async tell(mail: ReceivedMail) {
    const done = await this.session.postForResult('mail/save-uid', mail).catch(debugLog)
    if (!done) return
    this.untold = this.untold.filter((other) => other !== mail)
    await this.stored.save(this.untold)
  }
}
