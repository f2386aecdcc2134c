import type { UserSession } from '@/core/session'
import { formatDateText } from '@/core/dates'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { newDatedGuid } from '@/core/text/dated-guid'
import { uploadFileBytes } from '@/core/transfers'
import { translateKey } from '@/core/translations'
import { loginOf, type MailReceiveAccount } from '../accounts/accounts'
import { MailServerError } from '../servers/connection'
import { openImapMailbox, type ImapFolder } from '../servers/imap'
import type { ListedMail, Mailbox } from '../servers/mailbox'
import { openPop3Mailbox } from '../servers/pop3'
import type { ReceivedMails } from './received-mails'

/** Who is told how a run goes; `n` counts the mails begun so far. */
export interface ReceiveListener {
  onReceiving(n: number, total: number): void
  onIncoming(n: number, total: number, text: string, isNormal: boolean): void
  /** With `n` and `total` 0 no mail is to blame. */
  onReceiveError(n: number, total: number, reason: string): void
  onReceiveComplete(failed: number, saved: number): void
}

/** What the server's part that takes in mails goes by. */
const RECEIVED_MAIL = -200
const SIZE_LIMIT = 10 * 1024 * 1024
/** So many mails ahead the server is asked whether it has them: each answer takes its time. */
const AHEAD = 8
/** So many connections in a row may break before a mail has come through. */
const ATTEMPTS = 3
/** By `box_type`. */
const folders: ImapFolder[] = ['inbox', 'sent', 'trash', 'trash']

/** Fetches what an account has got since the last time, and hands each mail to the server as it is. */
export class ReceiveRun {
  private readonly begun = new Set<string>()
  private total = 0
  private failed = 0
  private saved = 0
  private skipped = 0

  constructor(
    private readonly session: UserSession,
    private readonly account: MailReceiveAccount,
    private readonly received: ReceivedMails,
    private readonly listener: ReceiveListener,
  ) {}

  /** Always ends well: what goes wrong, the listener hears. */
  async run() {
    try {
      await this.received.load()
      // A mail at which the connection breaks must not keep the others away for ever.
      for (let attempts = ATTEMPTS; attempts > 0; attempts--) {
        const before = this.saved + this.skipped
        if (await this.receiveMails()) break
        if (this.saved + this.skipped > before) attempts = ATTEMPTS
      }
    } catch (error) {
      debugLog('receive mail: ', error)
      this.listener.onReceiveError(this.begun.size, this.total, reasonOf(error))
    }
    this.listener.onReceiveComplete(this.failed, this.saved)
  }

  /** Answers whether that was all; false: the connection broke at a mail. */
  private async receiveMails() {
    const mailbox = await this.openMailbox()
    if (!mailbox) throw new Error(translateKey('public.no_specified_box'))
    try {
      const mails = mailbox.mails.filter((mail) => !this.begun.has(keyOf(mail)))
      this.total = this.begun.size + mails.length
      for (const [mail, isKnown] of ahead(mails, ({ uid }) => this.received.has(uid))) {
        this.begun.add(keyOf(mail))
        try {
          await this.receiveMail(mailbox, mail, isKnown)
        } catch (error) {
          if (this.session.ended || isServerSilent(error)) throw error
          this.fail(reasonOf(error))
          if (error instanceof MailServerError && error.kind !== 'refused') return false
        }
      }
      return true
    } finally {
      await mailbox.quit()
    }
  }

  private async receiveMail(mailbox: Mailbox, mail: ListedMail, isKnown: Promise<boolean>) {
    const { uid, size } = mail
    const { total, listener } = this
    const n = this.begun.size
    if (!uid) throw new Error(translateKey('public.receiving_uid_error'))
    if (await isKnown) {
      this.skipped += 1
      return listener.onIncoming(n, total, translateKey('public.received_skip'), true)
    }
    if (size > SIZE_LIMIT) {
      this.failed += 1
      return listener.onIncoming(n, total, translateKey('public.receiving_limit_size'), false)
    }
    listener.onReceiving(n, total)
    await this.handOver(uid, await mailbox.fetch(mail))
    this.saved += 1
  }

  private async handOver(uid: string, content: Uint8Array<ArrayBuffer>) {
    const date = dateOf(content)
    const name = `${this.account.id}_${newDatedGuid()}`
    const note = `${uid}&&${formatDateText(date)}`
    // Another user may have signed in meanwhile.
    this.session.signal.throwIfAborted()
    const file = await uploadFileBytes(name, content, RECEIVED_MAIL, note)
    if (!file) throw new Error(translateKey('mail.failed_to_save'))
    await this.received.add(uid, date)
  }

  private fail(reason: string) {
    this.failed += 1
    this.listener.onReceiveError(this.begun.size, this.total, reason)
  }

  private openMailbox(): Promise<Mailbox | undefined> {
    const { account } = this
    const { signal } = this.session
    if (account.server_type === 0) return openPop3Mailbox(loginOf(account), { signal })
    const folder = folders[account.box_type ?? 0]
    if (account.server_type !== 1 || !folder) return Promise.resolve(undefined)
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

function reasonOf(error: unknown) {
  return error instanceof Error ? error.message : String(error)
}

/** The day that the mail itself names, or today where there is no such day. */
function dateOf(content: Uint8Array<ArrayBuffer>) {
  const head = new TextDecoder('latin1').decode(content.subarray(0, 65_536)).split(/\r?\n\r?\n/)[0]
  const text = /^date:((?:.|\r?\n[ \t])*)/im.exec(head ?? '')?.[1]?.replace(/\([^()]*\)/g, '') ?? ''
  const date = new Date(text.trim())
  return date.getFullYear() < 10_000 ? date : new Date()
}
