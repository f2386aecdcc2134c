import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { isJsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { preferences } from '@/platform/preferences'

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

  constructor(
    private readonly session: UserSession,
    private readonly accountId: number,
  ) {}

  /** Takes up what an earlier run could not tell. */
  async load() {
    this.untold = readUntold(await preferences.get(this.storageKey))
    for (const { uid } of this.untold) this.known.add(uid)
    await this.tell()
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
    this.known.add(uid)
    this.untold.push({ pop_id: this.accountId, uid, date: formatDateText(date) })
    await this.store()
    await this.tell()
  }

  private async tell() {
    const told = new Set<ReceivedMail>()
    for (const mail of this.untold) {
      const done = await this.session.postForResult('mail/save-uid', mail).catch(debugLog)
      if (done) told.add(mail)
    }
    if (!told.size) return
    this.untold = this.untold.filter((mail) => !told.has(mail))
    await this.store()
  }

  private async store() {
    // A full device can't keep a mail that the server has from counting as received.
    await preferences.set(this.storageKey, JSON.stringify(this.untold)).catch(debugLog)
  }

  private get storageKey() {
    return `mail.received|${this.session.guid}|${this.accountId}`
  }
}

function readUntold(stored = '[]'): ReceivedMail[] {
  const list: unknown = JSON.parse(stored)
  if (!Array.isArray(list)) return []
  return list
    .filter(isJsonMap)
    .map(({ pop_id, uid, date }) => ({ pop_id: Number(pop_id), uid: `${uid}`, date: `${date}` }))
}
