import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { RequestError } from '@/core/requests'
import { reasonOf } from '@/core/text'
import { newDatedGuid } from '@/core/text/dated-guid'
import { uploadFileBytes } from '@/core/transfers/uploads'
import { translateKey } from '@/core/translations'
import { loginOf, type MailReceiveAccount } from '../accounts/accounts'
import { MailServerError } from '../servers/connection'
import { openImapMailbox, type ImapFolder } from '../servers/imap'
import { mailService } from '../mail-service'
import type { ListedMail, Mailbox } from '../servers/mailbox'
import { openPop3Mailbox } from '../servers/pop3'
import { headerOf, titleOfMail } from './mail-head'
import type { ReceivedMails } from './received-mails'

/** What happens to each mail that is new. */
export type ReceiveStep = 'receiving' | 'received' | 'saving' | 'saved'

/** Who is told how a run goes; `n` counts the mails begun so far. */
export interface ReceiveListener {
  onStep(step: ReceiveStep, n: number, total: number): void
  onIncoming(n: number, total: number, text: string, isNormal: boolean): void
  /** With `n` and `total` 0 no mail is to blame. */
  onReceiveError(n: number, total: number, reason: string): void
  /** `isWhole`: nothing kept it from looking at every mail; else the last error tells what did. */
  onReceiveComplete(failed: number, saved: number, isWhole: boolean): void
}

/** What the server's part that takes in mails goes by. */
const RECEIVED_MAIL = -200
const SIZE_LIMIT = 10 * 1024 * 1024
/** So many mails ahead the server is asked whether it has them: each answer takes its time. */
const AHEAD = 8
/** Milliseconds before the next connection, each time twice as long; after the last one it is given up. */
const FIRST_PAUSE = 500
const LAST_PAUSE = 4000
/** By `box_type`. */
const folders: ImapFolder[] = ['inbox', 'sent', 'trash', 'trash']

/** Fetches what an account has got since the last time, and hands each mail to the server as it is. */
export class ReceiveRun {
  private readonly begun = new Set<string>()
  /** The mails at which the connection has broken once. */
  private readonly cut = new Set<string>()
  private total = 0
  private failed = 0
  private saved = 0

  constructor(
    private readonly session: UserSession,
    private readonly account: MailReceiveAccount,
    private readonly received: ReceivedMails,
    private readonly listener: ReceiveListener,
  ) {}

  /** Always ends well: what goes wrong, the listener hears. */
  async run() {
    let isWhole = false
    try {
      await this.received.load()
      await this.receiveAll()
      isWhole = true
    } catch (error) {
      debugLog('receive mail: ', error)
      this.listener.onReceiveError(this.begun.size, this.total, reasonOf(error))
    }
    await this.received.told
    this.listener.onReceiveComplete(this.failed, this.saved, isWhole)
  }

  /** Connects anew when the connection breaks, unless it does so again and again. */
  private async receiveAll() {
    for (let delay = FIRST_PAUSE; ; delay *= 2) {
      const before = this.begun.size
      try {
        return await this.receiveMails()
      } catch (error) {
        if (this.begun.size > before) delay = FIRST_PAUSE
        const wasOpen = error instanceof MailServerError && this.total > 0
        if (!wasOpen || this.session.ended || delay > LAST_PAUSE) throw error
        await pause(delay)
      }
    }
  }

  private async receiveMails() {
    const mailbox = await this.openMailbox()
    if (!mailbox) throw new Error(translateKey('public.no_specified_box'))
    try {
      await this.received.recognise(mailbox)
      const mails = mailbox.mails.filter((mail) => !this.begun.has(keyOf(mail)))
      this.total = this.begun.size + mails.length
      for (const [mail, isKnown] of ahead(mails, (mail) => this.received.has(mail))) {
        this.begun.add(keyOf(mail))
        try {
          await this.receiveMail(mailbox, mail, isKnown)
        } catch (error) {
          await this.fail(mailbox, mail, error)
        }
      }
      await this.received.finish(mailbox)
    } finally {
      await mailbox.quit()
    }
  }

  private async receiveMail(mailbox: Mailbox, mail: ListedMail, isKnown: Promise<boolean>) {
    const { total, listener } = this
    const n = this.begun.size
    if (!mail.uid) throw new Error(translateKey('public.receiving_uid_error'))
    if (await isKnown) {
      return listener.onIncoming(n, total, translateKey('public.received_skip'), true)
    }
    if (mail.size > SIZE_LIMIT) {
      this.failed += 1
      const reason = translateKey('public.receiving_limit_size')
      return listener.onIncoming(n, total, await this.withTitle(reason, mailbox, mail), false)
    }
    listener.onStep('receiving', n, total)
    const content = await mailbox.fetch(mail)
    listener.onStep('received', n, total)
    listener.onStep('saving', n, total)
    await this.handOver(this.received.uidOf(mail), content)
    this.saved += 1
    listener.onStep('saved', n, total)
  }

  private async handOver(uid: string, content: Uint8Array<ArrayBuffer>) {
    const date = dateOf(content)
    const name = `${this.account.id}_${newDatedGuid()}`
    const note = `${uid}&&${formatDateText(date)}`
    // Another user may have signed in meanwhile.
    this.session.signal.throwIfAborted()
    const file = await uploadFileBytes(name, content, RECEIVED_MAIL, note).catch(
      (error: unknown) => {
        // It may be the only one that doesn't get through, so it must not look like a server that is gone.
        throw new Error(reasonOf(error))
      },
    )
    if (!file) throw new Error(translateKey('mail.failed_to_save'))
    await this.received.add(uid, date)
  }

  /** Counts a mail that did not come, or throws what concerns them all. */
  private async fail(mailbox: Mailbox, mail: ListedMail, error: unknown) {
    if (this.session.ended || isServerSilent(error)) throw error
    const key = keyOf(mail)
    const isCut = error instanceof MailServerError && error.kind !== 'refused'
    if (isCut && !this.cut.has(key)) {
      // The next connection tries it again: only then the mail is to blame, and must not keep the others away.
      this.cut.add(key)
      this.begun.delete(key)
      throw error
    }
    this.failed += 1
    const reason = isCut ? reasonOf(error) : await this.withTitle(reasonOf(error), mailbox, mail)
    this.listener.onReceiveError(this.begun.size, this.total, reason)
    if (isCut) throw error
  }

  /** Says which mail it is that did not come, as far as its server tells. */
  private async withTitle(reason: string, mailbox: Mailbox, mail: ListedMail) {
    try {
      const rules = await mailService(this.session).getMailControlSet()
      const title = titleOfMail(await mailbox.head(mail), rules)
      return title ? `${title} (${reason})` : reason
    } catch (error) {
      debugLog(error)
      return reason
    }
  }

  private openMailbox(): Promise<Mailbox | undefined> {
    const { account } = this
    const { signal } = this.session
    const server = account.server_type ?? 0
    if (server === 0) return openPop3Mailbox(loginOf(account), { signal })
    const folder = folders[account.box_type ?? 0]
    if (server !== 1 || !folder) return Promise.resolve(undefined)
    return openImapMailbox(loginOf(account), folder, { signal })
  }
}

/** The items in their order, each with what `look` finds; it has begun to look for some further ones. */
function* ahead<Item, Found>(items: readonly Item[], look: (item: Item) => Promise<Found>) {
  const looking: [Item, Promise<Found>][] = []
  for (const item of items) {
    const found = look(item)
    // Whoever waits for it hears of the failure.
    found.catch(() => {})
    looking.push([item, found])
    const next = looking.length > AHEAD && looking.shift()
    if (next) yield next
  }
  yield* looking
}

/** Mails without a uid are told apart as long as none goes. */
function keyOf({ uid, number }: ListedMail) {
  return uid || `#${number}`
}

/** Without the company's server no mail can be stored; with a refusal only this one can't. */
function isServerSilent(error: unknown) {
  return error instanceof RequestError && error.cause !== undefined
}

/** The day that the mail itself names, or today where there is no such day. */
function dateOf(content: Uint8Array<ArrayBuffer>) {
  const date = new Date(
    headerOf(content, 'date')
      .replace(/\([^()]*\)/g, '')
      .trim(),
  )
  return date.getFullYear() < 10_000 ? date : new Date()
}
