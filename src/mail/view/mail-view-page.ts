import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showTextInputSheet } from '@/ui/dialogs'
import { unsentTexts } from '@/ui/dialogs/unsent-texts'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showInfoToast, showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import type { MailControlSet } from '../accounts/control-set'
import { secretAddresses } from '../accounts/secret-addresses'
import { showMailActionSheet } from '../actions/mail-action-sheet'
import { isMailOwnedByCurrentUser } from '../record/mail-owner'
import { confirmAndDeleteMail, operationDone } from '../actions/status-actions'
import { answerMail } from '../compose/answer'
import { editMail } from '../compose/compose-args'
import { mailService } from '../mail-service'
import { refreshMail } from '../record/fetch-mail'
import { loadMailBodyText } from '../record/mail-body'
import { approval, boxIds, type MailRecord } from '../record/mail-record'
import { sendStoredMail } from '../send/stored-mail'

/** So long after it was opened, a mail counts as read. */
const READ_AFTER = 1000

/** What it says comes by itself: who wrote it and what is attached can be used without it. */
class MailText extends Page {
  html: string | undefined

  constructor(private readonly mail: MailRecord) {
    super()
  }

  protected override async load() {
    const { mail, signal } = this
    const { file_guid } = mail
    // An answer must not quote what the mail says no more.
    this.html = undefined
    const html = await loadMailBodyText(mail, signal)
    if (file_guid === mail.file_guid) this.html = html
  }
}

/** One mail to read, and what can be done with it. */
export class MailViewPage extends Page {
  readonly body: MailText
  rules: MailControlSet | undefined
  private readonly session = currentSession()
  /** The user has to say whether the mail may leave. */
  private readonly isApproverView: boolean
  private isSending = false

  constructor(
    readonly mail: MailRecord,
    /** Takes the page off the screen; true: the mail has left the list that it was opened from. */
    private readonly leave: (hasLeftList: boolean) => void,
  ) {
    super()
    this.body = new MailText(mail)
    this.isApproverView = isMailOwnedByCurrentUser(mail)
    if (!mail.read) setTimeout(() => this.markRead().catch(debugLog), READ_AFTER)
  }

  private get isOwnUnsent() {
    const { in_out, group_id } = this.mail
    return in_out === '1' && (group_id === boxIds.drafts || group_id === boxIds.toBeSent)
  }

  /** One that has passed its approval, or needed none. */
  get canSend() {
    const { group_id, in_out, approve_status } = this.mail
    return group_id === boxIds.toBeSent && in_out === '1' && approve_status !== approval.waiting
  }

  get actions(): ActionMenuEntry[] {
    const edit = menuEntry('public.edit', 'edit', () => this.edit())
    if (this.isApproverView) {
      return [
        menuEntry('mail.pass_and_send', 'send', () => this.passAndSend()),
        menuEntry('mail.approved', 'check_circle', () => this.reviewMail(approval.passed)),
        menuEntry('mail.approval_returned', 'keyboard_return', () => this.returnMail()),
        edit,
      ]
    }
    const more = menuEntry('public.more', 'more_horiz', () => this.showMore())
    if (this.isOwnUnsent) {
      return [edit, menuEntry('public.delete', 'delete', () => this.delete()), more]
    }
    return [
      menuEntry('public.reply', 'reply', () => this.answer('reply')),
      menuEntry('public.reply_all', 'reply_all', () => this.answer('replyAll')),
      menuEntry('public.forward', 'forward', () => this.answer('forward')),
      more,
    ]
  }

  /** The rules come first: they say whose addresses must stay hidden. */
  protected override async load() {
    void this.body.start()
    // It may have been approved or sent since the list was loaded.
    if (this.isOwnUnsent && !this.isApproverView) refreshMail(this.mail).catch(debugLog)
    const [rules] = await Promise.all([
      mailService().getMailControlSet(),
      secretAddresses().findFor(this.mail),
    ])
    this.rules = rules
  }

  override close() {
    super.close()
    this.body.close()
  }

  private async markRead() {
    const { mail, session } = this
    if (mail.read || !mail.id) return
    const data = { mail_id: mail.id, read_status: true }
    if (await session.postForResult('mail/read-status', data)) mail.read = true
  }

  private async answer(kind: Parameters<typeof answerMail>[1]) {
    const { mail, body } = this
    // An answer waits for what it quotes.
    if (kind === 'forward' && body.loadState === 'loading') {
      return showInfoToast(`${translateKey('mail.content_not_loaded')}...`)
    }
    await answerMail(mail, kind, { body: body.html })
  }

  private showMore() {
    const { mail, rules } = this
    return showMailActionSheet(mail, { from: 'view', rules, onListChanged: () => this.leave(true) })
  }

  private async edit() {
    if (!this.isSending && (await editMail(this.mail))) this.leave(true)
  }

  private async delete() {
    if (!this.isSending && (await confirmAndDeleteMail(this.mail))) this.leave(true)
  }

  /** Sends a mail that waits for it. */
  async send() {
    if (await this.sendViewedMail()) this.leave(true)
  }

  private async sendViewedMail(options?: Parameters<typeof sendStoredMail>[1]) {
    if (this.isSending) return false
    this.isSending = true
    try {
      return await sendStoredMail(this.mail, options)
    } finally {
      this.isSending = false
    }
  }

  /** Answers whether the server has taken the verdict. */
  private reviewMail(approve: string, { comment = null as string | null, leaves = true } = {}) {
    const { mail, session } = this
    return runOperation(
      async () => {
        const isSame = await refreshMail(mail)
        // An earlier try may have arrived though its answer didn't.
        const isDone = mail.approve_status === approve
        if (!isSame || (!isDone && !isMailOwnedByCurrentUser(mail))) {
          showWarningToast(translateKey('mail.changed_meanwhile'))
          return false
        }
        const data = { mail_id: mail.id, approve, comment }
        if (!isDone && !(await session.postForResult('mail/review', data))) return false
        Object.assign(mail, { approve_status: approve, approve_op_code: session.userName })
        if (leaves) this.leave(true)
        return true
      },
      leaves ? { done: operationDone() } : {},
    )
  }

  private async returnMail() {
    const title = translateKey('mail.approval_comments')
    const unsent = unsentTexts()
    const purpose = `mail ${this.mail.id}`
    const comment = await showTextInputSheet(title, {
      initialText: unsent.get(purpose) ?? '',
      maximumLength: 1024,
    })
    if (!comment) return
    unsent.set(purpose, comment)
    if (await this.reviewMail(approval.returned, { comment })) unsent.delete(purpose)
  }

  /** A mail that can't be sent now stays approved, and its writer can do it. */
  private async passAndSend() {
    if (!(await this.reviewMail(approval.passed, { leaves: false }))) return
    await this.sendViewedMail({ isApproved: true })
    this.leave(true)
  }
}
