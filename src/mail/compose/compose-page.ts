import { addDays } from '@/core/dates'
import { fireAppEvent } from '@/core/events'
import { inTurn } from '@/core/in-turn'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { RequestError } from '@/core/requests'
import { asQuestion, translateKey } from '@/core/translations'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { showConfirmDialog } from '@/ui/dialogs'
import { overlay, showInfoToast, showSuccessToast, showWarningToast } from '@/ui/overlay'
import type { Job } from '@/ui/overlay/job'
import { askMeanwhile, waitForResult, runOperation, tryOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import type { PickOption } from '@/ui/sheets'
import { defaultSmtpAccount, type SmtpAccount } from '../accounts/accounts'
import type { MailControlSet } from '../accounts/control-set'
import { secretAddresses } from '../accounts/secret-addresses'
import { isCurrentUserCode, isMailOwnedByCurrentUser } from '../record/mail-owner'
import { loadSourceAttachments, mayHaveFiles } from '../attachments/mail-files'
import { mailService } from '../mail-service'
import type { MailAddress } from '../mime/addresses'
import { loadMailBodyText } from '../record/mail-body'
import { findMailById, isDeleted, isSameText, refreshMail } from '../record/fetch-mail'
import { boxIds, type MailRecord } from '../record/mail-record'
import { checkRecipientsFiled } from '../send/filing-check'
import { findMailByBody } from '../send/find-mail'
import { mailSending, wantsToSendAgain } from '../send/mail-sending'
import type { ComposedMail } from '../send/save-mail'
import { sendingTexts } from '../send/stored-mail'
import { MailWritten, type MailComposeArgs } from './compose-args'
import { composeDrafts } from './drafts'
import {
  addNewRecipients,
  readRecipients,
  takeTypedRecipients,
  writeRecipients,
} from './recipients/recipients'
import { MailComposeEditor } from './templates/mail-compose-editor'

interface StoreOptions {
  skipApproval: boolean
  handleAtServer: boolean
  job: Job
}

/** A mail while it is written: a new one, an answer, or a stored one that is edited. */
export class MailComposePage extends Page {
  readonly to: MailAddress[]
  readonly cc: MailAddress[]
  readonly bcc: MailAddress[]
  /** What stands in their fields and is no address. */
  readonly typed = { to: '', cc: '', bcc: '' }
  subject: string
  /** Its label. */
  note: string
  files: readonly File[]
  /** Those who get it within the company. */
  colleagues: readonly PickOption[]
  /** The rows that stay when they hold nothing; the others show while they do. */
  private readonly openRows = { cc: false, bcc: false, colleagues: false }
  rules: MailControlSet | undefined
  accounts: readonly SmtpAccount[] = []
  sendingAccount: SmtpAccount | undefined
  readonly editor: MailComposeEditor
  /** It is being saved or sent. */
  isBusy = false
  private readonly session = currentSession()
  private readonly service = mailService()
  private readonly drafts = composeDrafts()
  private readonly draftId: string
  /** What the server has of it. */
  private stored: MailRecord | undefined
  /** The body with which it was last handed to the server, which may not have answered. */
  private handedOver: string | undefined
  /** Whether the server may know colleagues who get it. */
  private hasTransits: boolean
  /** The mail is stored, but nobody knows of the colleagues who should get it. */
  private hasLostTransits = false
  private hasMissedFiles = false
  /** What the page has begun with. */
  private beginning = ''
  /** Gives a stored mail back what it said then. */
  private restore: ((now: MailRecord, job: Job) => Promise<void>) | undefined

  constructor(
    private readonly args: MailComposeArgs,
    /** Takes the page off the screen; true: the server has the mail as it is now. */
    private readonly leave: (isSaved: boolean) => void,
  ) {
    super()
    const asStored = args.existing !== undefined
    this.to = readRecipients(args.to, { asStored })
    this.cc = readRecipients(args.cc, { asStored })
    this.bcc = readRecipients(args.bcc, { asStored })
    this.subject = args.subject ?? ''
    this.note = args.note ?? ''
    this.files = args.files ?? []
    this.colleagues = args.colleagues ?? []
    this.stored = args.existing
    this.hasTransits = args.existing !== undefined
    this.handedOver = args.handedOver
    this.editor = new MailComposeEditor(this.session, this.type, this.to)
    this.draftId = this.drafts.begin(args.draft)
  }

  get title() {
    return translateKey(this.isNew ? 'mail.write_an_email' : 'mail.edit_mail')
  }

  get showCc() {
    return this.openRows.cc || this.isFilled('cc')
  }

  get showBcc() {
    return this.openRows.bcc || this.isFilled('bcc')
  }

  private isFilled(row: 'cc' | 'bcc') {
    return this[row].length > 0 || !!this.typed[row]
  }

  get showInternalForward() {
    return this.openRows.colleagues || this.colleagues.length > 0
  }

  /** Opens both rows, or closes those in which nobody stands. */
  toggleCopies() {
    const rows = ['cc', 'bcc'] as const
    const hasEmpty = rows.some((row) => this.openRows[row] && !this.isFilled(row))
    for (const row of rows) this.openRows[row] = !hasEmpty || this.isFilled(row)
  }

  /** Opens the row, or takes everybody in it off the mail but for those whom the company wants there. */
  toggleCopy(row: 'cc' | 'bcc') {
    const isShown = row === 'cc' ? this.showCc : this.showBcc
    this.openRows[row] = !isShown
    if (!isShown) return
    const forced = (row === 'cc' ? this.rules?.forcedCc : this.rules?.forcedBcc) ?? []
    const isForced = ({ address }: MailAddress) =>
      forced.some((other) => equalsIgnoringCase(other, address))
    this[row].splice(0, Infinity, ...this[row].filter(isForced))
    this.typed[row] = ''
  }

  toggleInternalForward() {
    this.openRows.colleagues = !this.showInternalForward
    if (!this.openRows.colleagues) this.colleagues = []
  }

  get isNew() {
    return !this.args.existing
  }

  /** A received mail can only be mended; who approves somebody's mail sends it from where he reads it. */
  get canSend() {
    const { existing } = this.args
    // Until then it has neither text nor files.
    if (this.loadState !== 'ready') return false
    if (!existing) return true
    const isApproved = isMailOwnedByCurrentUser(existing) && !isCurrentUserCode(existing.op_code)
    return !this.isReceived && !isApproved
  }

  private get isReceived() {
    return this.args.existing?.in_out === '0'
  }

  /** Tells one state of the mail from another. */
  get state() {
    const { files, colleagues, sendingAccount, editor } = this
    const codes = colleagues.map(({ key }) => key)
    // A corrected one may be as large as before.
    const attached = files.map(({ name, size, lastModified }) => [name, size, lastModified])
    const { changes } = editor.html
    // Nobody keeps a new mail for the sake of its account alone.
    const account = this.isNew ? undefined : sendingAccount?.id
    return JSON.stringify([this.head, attached, codes, account, changes])
  }

  /** What stands above the text, as a mail's record keeps it. */
  private get head() {
    return {
      to: this.peopleIn('to'),
      cc: this.peopleIn('cc'),
      bcc: this.peopleIn('bcc'),
      subject: this.subject,
      note: this.note,
    }
  }

  /** Also those whose addresses still stand in the field. */
  private peopleIn(row: 'to' | 'cc' | 'bcc') {
    const people = [...this[row]]
    takeTypedRecipients(people, this.typed[row])
    return writeRecipients(people)
  }

  get isChanged() {
    return this.loadState === 'ready' && this.state !== this.beginning
  }

  private get type() {
    return this.args.type ?? 'ctNew'
  }

  protected override async load() {
    const { args } = this
    await Promise.all([this.loadRulesAndAccounts(), this.keepSecrets()])
    if (args.draft) await this.goOn()
    else await this.begin()
    // Who takes off the only one there may want to put in another.
    const { showCc, showBcc, showInternalForward } = this
    Object.assign(this.openRows, { cc: showCc, bcc: showBcc, colleagues: showInternalForward })
    const isShared = this.isNew && this.type === 'ctNew' && !!args.body
    this.beginning = args.draft || isShared ? '' : this.state
    const { existing, draft } = args
    // The app's end has taken along what the mail said before.
    if (existing && !draft && this.sendingAccount) {
      this.restore = this.rememberStored(existing, this.sendingAccount)
    }
  }

  private async keepSecrets() {
    const { secret, existing } = this.args
    const addresses = secretAddresses(this.session)
    addresses.keep(secret)
    if (existing) await addresses.findFor(existing)
  }

  /** Keeps what a stored mail says now; run, it gives the mail that back. */
  private rememberStored(existing: MailRecord, account: SmtpAccount) {
    const { colleagues } = this
    const { trace_date } = existing
    const composed = {
      ...this.compose(account),
      existing: { ...existing },
      ...(trace_date && { followUpDate: trace_date }),
    }
    return async (now: MailRecord, job: Job) => {
      // No try has arrived.
      if (isSameText(now, composed.existing)) return
      const { mail } = await mailSending().saveComposedMail(composed, { skipApproval: true, job })
      this.keepStored(mail)
      this.colleagues = colleagues
      await this.updateTransits(mail)
    }
  }

  private async loadRulesAndAccounts() {
    const { args, service, cc, bcc } = this
    const [rules, accounts] = await Promise.all([service.getMailControlSet(), this.loadAccounts()])
    this.rules = rules
    this.accounts = accounts
    const address = args.account || args.existing?.account
    this.sendingAccount ??=
      accounts.find(({ email_addr }) => equalsIgnoringCase(email_addr, address)) ??
      defaultSmtpAccount(accounts)
    if (!rules || args.existing) return
    const withoutName = (address: string) => ({ name: '', address })
    addNewRecipients(cc, rules.forcedCc.map(withoutName))
    addNewRecipients(bcc, rules.forcedBcc.map(withoutName))
  }

  /** Those of the writer, also when somebody else approves the mail. */
  private async loadAccounts() {
    const writer = this.args.existing?.op_code ?? this.session.userName
    if (!isCurrentUserCode(writer)) return this.service.fetchSmtpAccounts(writer)
    return (await this.service.ensureSmtpAccounts()) ?? []
  }

  /** Takes up a mail that was begun before. */
  private async goOn() {
    const { body = '', customer_id, contact_id, missing } = this.args
    this.editor.html.setEditorContent(body)
    tellMissing(missing)
    await this.editor.loadComposeCustomerContact({
      customerId: customer_id,
      contactId: contact_id,
    })
  }

  /** Fills in what such a mail begins with. */
  private async begin() {
    const { args, editor } = this
    const { existing, spec_id } = args
    const template = spec_id && (await editor.pickProductMailTemplate())
    if (spec_id && !template) return this.leave(false)
    const source = existing && mayHaveFiles(existing) ? existing : args.attachments_of
    const [attached, colleagues, body] = await Promise.all([
      source ? loadSourceAttachments(source, this.signal) : undefined,
      existing ? this.loadTransits(existing) : [],
      existing ? loadMailBodyText(existing, this.signal) : args.body,
    ])
    // A save would take them off the mail. Whoever tries again is told that they are gone.
    if (existing && attached?.isUnknown && !this.hasMissedFiles) {
      this.hasMissedFiles = true
      throw new RequestError(translateKey('common.file_download_error'))
    }
    await editor.prepareComposeEditor({
      customerId: args.customer_id,
      contactId: args.contact_id,
      productTemplateId: template,
      productSpecId: spec_id,
      body,
    })
    this.files = [...(args.files ?? []), ...(attached?.files ?? [])]
    tellMissing(attached?.missing)
    this.colleagues = colleagues
    this.hasTransits = colleagues.length > 0
  }

  private async loadTransits({ id }: MailRecord): Promise<PickOption[]> {
    const data = { mail_id: id }
    const answer = await this.session.loadData('mail/get-transits', { data })
    const codes = textOf(answer?.data).split(',').filter(Boolean)
    const users = codes.length ? await dictionaryCache().loadDictionary('DictUser') : undefined
    return codes.map((key) => ({ key, text: users?.getDictionaryValueByKey(key) ?? key }))
  }

  /** Keeps it on the device, for the case that the app ends before the user has finished. */
  readonly keepDraft = inTurn(async () => {
    if (!this.isChanged || this.closed) return
    const { args, head, files, colleagues, editor, handedOver } = this
    await this.drafts.save(this.draftId, {
      ...args,
      ...head,
      ...(handedOver && { handedOver }),
      files,
      colleagues,
      account: this.sendingAccount?.email_addr ?? undefined,
      body: editor.html.getEditorInnerHtml(),
      existing: this.stored,
    })
  })

  override close() {
    super.close()
    this.drafts.release(this.draftId)
  }

  /** Answers whether the page may close. */
  async confirmLeave() {
    if (this.isBusy) return false
    // What was begun before and hasn't come back yet is offered once more.
    if (this.loadState !== 'ready') return true
    this.takeTyped()
    return (!this.isChanged || (await this.confirmSaveToDrafts())) && this.giveUp()
  }

  private async confirmSaveToDrafts() {
    const answer = await showConfirmDialog(asQuestion(translateKey('mail.save_to_drafts')), {
      yesText: translateKey('mail.save'),
      noText: translateKey('mail.do_not_save'),
      showCancel: true,
    })
    if (answer === 'yes') return !!(await this.saveMailFromPage())
    if (answer === 'no') await this.takeBack()
    return answer === 'no'
  }

  /** A try to send it, or a save without an answer, may have stored what the user doesn't want. */
  private async takeBack() {
    const { args, session, type, handedOver, restore } = this
    if (!handedOver) return
    const mayBeKept = translateKey('mail.changes_kept')
    await waitForResult(
      async (job) => {
        const mail = await this.findUnwanted(handedOver, job.signal)
        if (!mail) return
        // What he has saved as a new mail isn't the one that he opened.
        const isEdited = type === 'ctEdit' && mail.id === args.existing?.id
        if (!isEdited) await session.postForResult('mail/delete', { id: mail.id })
        else if (restore) await restore(mail, job)
        else showWarningToast(mayBeKept)
      },
      { failed: mayBeKept },
    )
  }

  /** Nothing if others have changed it since, or it has left or may have. */
  private async findUnwanted(handedOver: string, signal: AbortSignal) {
    const { session, stored } = this
    const found = await (stored?.id
      ? findMailById(session, stored.id, signal)
      : findMailByBody(session, handedOver, signal))
    const isLeft = found && this.isOwn(found) && !isDeleted(found)
    // The server may be sending it just now.
    const isWaiting = isLeft && found.sent !== '1' && !found.handle_at_server
    return isWaiting && !(await mailSending().mayHaveLeft(found)) ? found : undefined
  }

  /** Whatever became of the mail, the device need not keep it any more. Who stayed here would send it twice. */
  private async giveUp() {
    await this.drafts.end(this.draftId).catch(debugLog)
    const { stored, args } = this
    if (stored?.id && stored !== args.existing) fireAppEvent(new MailWritten(stored.id))
    if (this.hasLostTransits) showWarningToast(`${translateKey('mail.forwarding_failed')}!`)
    return true
  }

  private async finish(isSaved: boolean) {
    await this.giveUp()
    this.leave(isSaved)
  }

  async save() {
    if (await this.saveMailFromPage()) await this.finish(true)
  }

  /** Saves it first, so that a mail that can't leave now isn't lost. */
  async sendMailFromPage() {
    if (!(await this.mayLeave())) return
    const saved = await this.saveMailFromPage({ skipApproval: false })
    if (!saved) return
    if (saved.approver !== undefined) return this.finishSubmitted(saved.approver)
    const options = {
      transitCodes: this.colleagues.map(({ key }) => key),
      // Should the app end now, it must not offer to go on with it.
      onSent: () => this.drafts.end(this.draftId),
    }
    const isSent = await this.work(() =>
      runOperation(
        (onProgress) => mailSending().sendMail(saved, { ...options, onProgress }),
        sendingTexts(),
      ),
    )
    if (isSent) await this.finish(true)
  }

  async sendByServer() {
    if (!(await this.mayLeave())) return
    if (this.stored && !(await mailSending().isWanted(this.stored))) return
    const saved = await this.saveMailFromPage({ skipApproval: false, handleAtServer: true })
    if (!saved) return
    if (saved.approver !== undefined) return this.finishSubmitted(saved.approver)
    // Whoever opened a draft sees that it is none any more.
    saved.mail.group_id = boxIds.sent
    // The save may just have warned of a picture that got lost.
    if (!overlay.closable) showSuccessToast(sendingTexts().done)
    await this.finish(true)
  }

  private finishSubmitted(approver: string) {
    showInfoToast(translateKey('mail.mail_has_been_submitted', approver))
    return this.finish(true)
  }

  private mayLeave() {
    this.takeTyped()
    const { to, cc, bcc, note } = this
    const recipients = [...to, ...cc, ...bcc]
    return this.work(() => tryOperation(() => checkRecipientsFiled(recipients, note)))
  }

  private async saveMailFromPage({ skipApproval = true, handleAtServer = false } = {}) {
    this.takeTyped()
    const mistake = this.findMistake()
    if (mistake) {
      showWarningToast(mistake)
      return undefined
    }
    return this.work(() =>
      waitForResult((job) => this.store({ skipApproval, handleAtServer, job }), {
        waiting: translateKey('public.saving'),
        failed: `${translateKey('mail.failed_to_save')}!`,
        ...(handleAtServer && { unanswered: translateKey('common.may_have_arrived') }),
      }),
    )
  }

  /** Some phones leave the focus in a field, and what was typed with it, while one taps a button. */
  private takeTyped() {
    for (const field of ['to', 'cc', 'bcc'] as const) {
      this.typed[field] = takeTypedRecipients(this[field], this.typed[field])
    }
  }

  private findMistake() {
    const { typed } = this
    const text = typed.to || typed.cc || typed.bcc
    if (text) return text + translateKey('public.colon') + translateKey('common.mail_invalid')
    const missing = this.findMissing()
    return missing && translateKey(missing) + translateKey('mail.can_not_be_empty')
  }

  private findMissing() {
    // Who got a blind copy finds nobody there.
    const isMeant = this.to.length > 0 || this.colleagues.length > 0 || this.isReceived
    if (!isMeant) return 'mail.recipient'
    // Files can go without a word.
    return this.subject ? undefined : 'mail.subject'
  }

  private async store({ handleAtServer, ...options }: StoreOptions) {
    // The server may not have told them when the page began.
    if (!this.rules || !this.sendingAccount) await this.loadRulesAndAccounts()
    const { args, rules } = this
    // Whoever wrote the mail may have no account any more.
    const account =
      this.sendingAccount ?? defaultSmtpAccount((await this.service.ensureSmtpAccounts()) ?? [])
    if (!account) throw new Error(translateKey('mail.email_not_configured'))
    const found = await this.findExisting(options.job.signal)
    const existing = typeof found === 'string' ? undefined : found
    if (typeof found === 'string') {
      const isRepeated = found === 'sent' && !options.skipApproval
      if (!(await (isRepeated ? wantsToSendAgain() : wantsNewMail()))) return undefined
      // Whoever shows the other one sees what has become of it.
      if (this.stored) refreshMail(this.stored).catch(debugLog)
      this.stored = this.handedOver = undefined
    }
    // The server marks it only once it has left.
    const isOnItsWay = existing?.handle_at_server && existing.file_guid === this.handedOver
    if (isOnItsWay && !options.skipApproval && !(await wantsToSendAgain())) return undefined
    // Others may have labelled it meanwhile, or want to be reminded of it.
    const hasOwnNote = this.note !== (this.stored?.note_content ?? '')
    if (existing && !hasOwnNote) this.note = existing.note_content ?? ''
    const known = existing ?? args.existing
    const follows = rules?.auto_add_trace && addDays(new Date(), rules.trace_days ?? 0)
    const followUpDate = known ? known.trace_date : follows
    const composed = {
      ...this.compose(account),
      handleAtServer,
      ...(existing && { existing }),
      ...(followUpDate && { followUpDate }),
    }
    const onStoring = (body: string) => {
      // Should it not get this body, nobody could find it by that.
      if (existing) this.stored = Object.assign(this.stored ?? existing, existing)
      this.handedOver = body
      return this.keepDraft().catch(debugLog)
    }
    const saved = await mailSending().saveComposedMail(composed, { ...options, onStoring })
    this.keepStored(saved.mail)
    // Should the app end now, it must not come back as a mail that nobody has stored or sent.
    await this.keepDraft().catch(debugLog)
    await this.updateTransits(saved.mail)
    return { ...saved, mail: this.stored ?? saved.mail }
  }

  private compose(account: SmtpAccount): ComposedMail {
    const { args, type, head, files, colleagues, editor } = this
    return {
      composeType: type,
      account,
      ...head,
      body: editor.html.getEditorDocumentHtml(),
      files,
      innerOperator: colleagues[0]?.key ?? '',
      customerId: args.customer_id,
      contactId: args.contact_id,
      ...(args.mail_id && { sourceMailId: args.mail_id }),
    }
  }

  /**
   * The mail that the next save changes, as the server has it now. "lost": others, or another device, have changed it, or it
   * has gone, so what the user has written can only become a mail of its own. "sent": so it can, for the mail has left from
   * elsewhere, or from here though no answer told so.
   */
  private async findExisting(signal: AbortSignal) {
    const { session, stored, handedOver } = this
    if (!stored?.id && !handedOver) return undefined
    const now = await (stored?.id
      ? findMailById(session, stored.id, signal)
      : findMailByBody(session, handedOver ?? '', signal))
    if (!now) return stored?.id ? 'lost' : undefined
    if (now.sent === '1' && stored?.sent !== '1') return 'sent'
    return this.isOwn(now) && !isDeleted(now) ? now : 'lost'
  }

  /** Whether the last try has made the mail what it is now or, if that one didn't arrive, what was there before it. */
  private isOwn(now: MailRecord) {
    const { stored, handedOver } = this
    return now.file_guid === handedOver || (!!stored && isSameText(now, stored))
  }

  /** From now on this mail is changed, and who shows it sees that. */
  private keepStored(mail: MailRecord) {
    this.stored = Object.assign(this.stored ?? mail, mail)
    // Who shows them asks anew.
    delete this.stored.attachments
  }

  private async updateTransits({ id }: MailRecord) {
    // Also where no answer comes.
    this.hasTransits ||= this.colleagues.length > 0
    if (!this.hasTransits) return
    const data = { mail_id: id, dest_opcodes: this.colleagues.map(({ key }) => key) }
    // The mail itself is stored, and may have left: a second try would double it.
    const update = this.session.postForResult('mail/update-transit', data).catch(debugLog)
    this.hasLostTransits = !(await update)
  }

  /** One thing at a time. */
  private async work<Result>(run: () => Promise<Result>) {
    if (this.isBusy) return undefined
    this.isBusy = true
    try {
      return await run()
    } finally {
      this.isBusy = false
    }
  }
}

async function wantsNewMail() {
  const question = translateKey('mail.save_as_new')
  return (await askMeanwhile(() => showConfirmDialog(question))) === 'yes'
}

function tellMissing(names: readonly string[] = []) {
  if (!names.length) return
  showWarningToast(`${translateKey('common.file_download_error')}\n${names.join('\n')}`)
}
