import { perSession, type UserSession } from '@/core/session'
import { markRaw, shallowReactive } from 'vue'
import { debugLog } from '@/core/log'
import { Model } from '@/core/model'
import { asExclamation, translateKey, withCaption } from '@/core/translations'
import { showErrorToast, showWarningToast } from '@/ui/overlay'
import { receiveAccountDisplayName, type MailReceiveAccount } from '../accounts/accounts'
import { ReceivedMails } from './received-mails'
import { ReceiveRun, type ReceiveListener, type ReceiveStep } from './receive-run'

export interface ProgressLine {
  level: 'normal' | 'warning' | 'error'
  text: string
}

/** Each comes before the number of the mail. */
const stepTexts: Record<ReceiveStep, string> = {
  receiving: 'mail.receiving_the_first',
  received: 'mail.successfully_received_the',
  saving: 'mail.saving_the_first',
  saved: 'mail.successfully_saved',
}

/** Receives the mails of the user's accounts, one account after the other, and tells how far it is. */
class MailReceiving extends Model implements ReceiveListener {
  /** The account of the last run. */
  account: MailReceiveAccount | undefined
  isReceiving = false
  /** The mail that is being fetched, and how many there are; 0: not known yet. */
  current = 0
  total = 0
  /** How the last run ended for each account. */
  private ends: readonly { text: string; isFine: boolean }[] = []
  /** What went wrong first at the account that is being asked. */
  private trouble = ''
  /** What has happened since the user last read it, oldest first. */
  lines = shallowReactive<ProgressLine[]>([])
  /** One of them tells of something that went wrong. */
  hasTrouble = false
  private readonly received = markRaw(new Map<number, ReceivedMails>())

  constructor(private readonly session: UserSession) {
    super()
  }

  /** Whoever has had trouble comes first: there is room for little. */
  get summary() {
    const { ends } = this
    const sorted = [...ends.filter(({ isFine }) => !isFine), ...ends.filter(({ isFine }) => isFine)]
    return sorted.map(({ text }) => text).join(' ')
  }

  /** Answers whether it has run to its end, whatever became of the single mails. */
  async startMailReceiving(accounts: readonly MailReceiveAccount[]): Promise<boolean> {
    if (this.isReceiving) {
      showWarningToast(translateKey('mail.receiving_check'))
      return false
    }
    this.isReceiving = true
    try {
      if (!(await this.isServerReady())) {
        showErrorToast(asExclamation(translateKey('public.incorrect_configuration')))
        return false
      }
      this.ends = []
      for (const account of accounts) await this.receive(account)
      return !this.session.ended
    } finally {
      this.isReceiving = false
    }
  }

  /** The user has read the lines. */
  clear() {
    this.account = undefined
    this.lines.length = 0
    this.hasTrouble = false
  }

  onStep(step: ReceiveStep, n: number, total: number) {
    this.show(n, total)
    const text = translateKey(stepTexts[step]) + n + translateKey('mail.seal_up')
    // The unit is only a blank in English.
    this.add('normal', text.trimEnd() + translateKey('public.comma') + allMails(total))
  }

  onIncoming(n: number, total: number, text: string, isNormal: boolean) {
    this.show(n, total)
    const place = translateKey('mail.incoming_several_emails', n, total)
    this.add(isNormal ? 'normal' : 'warning', place + translateKey('public.colon') + text)
  }

  onReceiveError(n: number, total: number, reason: string) {
    if (!n && !total) {
      return this.add('error', withCaption('mail.failed_to_receive', reason))
    }
    this.show(n, total)
    const mail = translateKey('mail.receive_the_first') + n + translateKey('mail.failed_to_seal')
    const why = withCaption('mail.reason_for_failure', reason)
    this.add('error', `${mail}${translateKey('public.comma')}${allMails(total)} \n${why}`)
  }

  onReceiveComplete(failed: number, saved: number, isWhole: boolean) {
    const name = `[${receiveAccountDisplayName(this.account)}]`
    const end = failed
      ? translateKey('mail.receive_complete_skip', saved, failed)
      : translateKey('mail.receive_complete', saved)
    // "Done" alone would hide what is missing.
    const text = [name, this.trouble, isWhole && end].filter(Boolean).join(' ')
    this.ends = [...this.ends, { text, isFine: !this.trouble }]
    this.add(failed ? 'warning' : 'normal', `${name} ${end}`)
  }

  private async receive(account: MailReceiveAccount) {
    const id = account.id ?? 0
    const received = this.received.get(id) ?? new ReceivedMails(this.session, id)
    this.received.set(id, received)
    this.account = account
    this.trouble = ''
    this.show(0, 0)
    const name = receiveAccountDisplayName(account)
    this.add('normal', `${translateKey('mail.receiving')} [${name}]`)
    await new ReceiveRun(this.session, account, received, this).run()
  }

  private async isServerReady() {
    try {
      return await this.session.postForResult('mail/check-receive-plugin')
    } catch (error) {
      debugLog('check-receive-plugin: ', error)
      return false
    }
  }

  private show(n: number, total: number) {
    this.current = n
    this.total = total
  }

  private add(level: ProgressLine['level'], text: string) {
    const line = { level, text: text.replaceAll('\n', ' ') }
    this.lines.push(line)
    if (level === 'normal') return
    this.hasTrouble = true
    this.trouble ||= line.text
  }
}

export const mailReceiving = perSession((session) => new MailReceiving(session))

function allMails(total: number) {
  return translateKey('mail.common') + total + translateKey('mail.seal_up')
}
