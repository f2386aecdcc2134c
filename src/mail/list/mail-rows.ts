import { shallowReactive, toRaw } from 'vue'
import { fireAppEvent, onAppEvent } from '@/core/events'
import { isJsonMap } from '@/core/json'
import { Model } from '@/core/model'
import { currentSession } from '@/core/session'
import { asExclamation, asQuestion, translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { queryPage, type ListQuery } from '@/ui/lists/list-query'
import { PagedRows, type PageRequest } from '@/ui/lists/paged-rows'
import type { SwipeAction } from '@/ui/lists/swipe-row'
import { showActionGrid } from '@/ui/menus/action-grid'
import { menuEntry } from '@/ui/menus/action-menu'
import { showWarningToast } from '@/ui/overlay'
import { runOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import type { MailControlSet } from '../accounts/control-set'
import { pickMailLabel } from '../labels/labels'
import { showMailActionSheet } from '../actions/mail-action-sheet'
import { isMailOwnedByCurrentUser } from '../record/mail-owner'
import { deleteAsSeen, operationDone } from '../actions/status-actions'
import { mailService } from '../mail-service'
import { isGivenAway } from '../record/fetch-mail'
import { isPinned, parseMailRecord, type MailRecord } from '../record/mail-record'

/** Told to all lists: what is done among the results of a search concerns the one below them, too. */
class MailsChanged {
  constructor(
    readonly mails: readonly MailRecord[],
    readonly change: 'edited' | 'gone',
  ) {}
}

/** The mails of a list, and what one can do with them there. */
export class MailRows extends Model {
  readonly list: PagedRows<MailRecord>
  rules: MailControlSet | undefined
  private readonly session = currentSession()
  /** Those that were pinned when they came. */
  private readonly cameOnTop = new WeakSet<MailRecord>()

  /** `query` answers nothing as long as nothing is asked. `signal`: ends with the page that shows them. */
  constructor(
    private readonly query: (askedAt: Date) => ListQuery | undefined,
    signal: AbortSignal,
  ) {
    super()
    const stop = onAppEvent(MailsChanged, (event) => this.follow(event))
    signal.addEventListener('abort', stop)
    this.list = new PagedRows<MailRecord>({
      // It never changes, so nobody need watch thousands of mails for it.
      rowKey: (mail) => toRaw(mail).id ?? 0,
      query: (request) => this.loadMailPage(request),
      findLeft: (mails) => this.findLeft(mails),
      open: (mail) => this.openMailFromList(mail),
      rowActions: (mail) => this.rowActions(mail),
      batchActions: () => [
        { title: translateKey('public.operate'), action: () => this.showBatchActionSheet() },
      ],
    })
  }

  /** They say whose addresses must stay hidden, so no mail shows before. */
  async load() {
    this.rules = await mailService().getMailControlSet()
  }

  private async loadMailPage(page: PageRequest<MailRecord>) {
    const query = this.query(page.askedAt)
    if (!query) return []
    // Pinned ones lie on top, however old they are, and don't tell how far down the list has got.
    const others = page.rows.filter((mail) => !this.cameOnTop.has(mail))
    const place = others.length ? { ...page, rows: others } : page
    const answer = await queryPage(this.session, query, place, ({ id }) => id)
    // Pages above change their mail in place, and its row shows it.
    const mails = answer.map((row) =>
      shallowReactive(parseMailRecord(isJsonMap(row.mail) ? row.mail : {})),
    )
    for (const mail of mails.filter(isPinned)) this.cameOnTop.add(mail)
    return mails
  }

  private findLeft(mails: readonly MailRecord[]) {
    const { un_read, un_reply } = this.query(this.list.askedAt)?.data ?? {}
    return mails.filter(
      (mail) =>
        (un_read && mail.read) ||
        // Of one that nobody has answered servers may say nothing.
        (un_reply && Number(mail.replied)) ||
        // It has gone back among those of its day.
        (this.cameOnTop.has(mail) && !isPinned(mail)),
    )
  }

  /** What became of the mail there decides whether it still belongs here. */
  private async openMailFromList(mail: MailRecord) {
    const before = { ...mail }
    const wasForApproval = isMailOwnedByCurrentUser(mail)
    const hasLeft = await pages.push<boolean>('/mail/view', mail)
    const isJudged = wasForApproval && !isMailOwnedByCurrentUser(mail)
    tell([mail], hasLeft || hasMoved(mail, before) || isJudged ? 'gone' : 'edited')
  }

  private follow({ mails, change }: MailsChanged) {
    const { list, cameOnTop } = this
    if (change === 'gone') return list.removeRows(mails.map(list.rowKey))
    for (const mail of mails) {
      // Another list, or a refresh meanwhile, has a record of its own.
      const row = list.findRow(list.rowKey(mail))
      if (row && cameOnTop.has(row)) cameOnTop.add(mail)
      if (row) list.putRow(mail)
    }
  }

  private rowActions(mail: MailRecord): SwipeAction[] {
    const remove = {
      title: translateKey('public.delete'),
      dangerous: true,
      confirmText: translateKey('public.confirm_deletion'),
      action: () => runOperation(() => this.deleteMails([mail])),
    }
    const operate = {
      title: translateKey('public.operate'),
      action: () => this.showRowActionMenu(mail),
    }
    // One that waits for the user's approval must be read first.
    return isMailOwnedByCurrentUser(mail) ? [remove] : [remove, operate]
  }

  private showRowActionMenu(mail: MailRecord) {
    const before = { ...mail }
    return showMailActionSheet(mail, {
      from: 'list',
      rules: this.rules,
      onListChanged: () => tell([mail], 'gone'),
      onMailChanged: () => tell([mail], hasMoved(mail, before) ? 'gone' : 'edited'),
    })
  }

  private showBatchActionSheet() {
    if (!this.list.selectedRows.length) {
      return showWarningToast(asExclamation(translateKey('mail.select_operation_record')))
    }
    const remove = menuEntry('public.delete', 'delete', () => this.deleteSelectedMails())
    void showActionGrid([
      { ...menuEntry('mail.set_label', '', () => this.noteSelectedMails()), image: 'tag' },
      menuEntry('mail.set_unread', 'mark_email_unread', () => this.setSelectedMailsRead(false)),
      menuEntry('mail.set_read', 'mark_email_read', () => this.setSelectedMailsRead(true)),
      { ...remove, dangerous: true },
    ])
  }

  private setSelectedMailsRead(read: boolean) {
    return this.changeSelected(async (mails) => {
      const data = { mails: mails.map(({ id }) => ({ mail_id: id, read_status: read })) }
      if (!(await this.session.postForResult('mail/batch-read-status', data))) return false
      for (const mail of mails) mail.read = read
      return true
    })
  }

  private async noteSelectedMails() {
    const note = await pickMailLabel()
    if (!note) return
    await this.changeSelected(async (mails) => {
      const data = {
        mails: mails.map(({ id, note_color, note_content }) => ({
          mail_id: id,
          note_color,
          note,
          origin_note: note_content,
        })),
      }
      if (!(await this.session.postForResult('mail/batch-note', data))) return false
      for (const mail of mails) mail.note_content = note
      return true
    }, translateKey('mail.is_submitting'))
  }

  private async deleteSelectedMails() {
    const question = asQuestion(translateKey('mail.confirm_to_delete'))
    if ((await showConfirmDialog(question, { showCancel: true })) !== 'yes') return
    await this.changeSelected((mails) => this.deleteMails(mails))
  }

  private async changeSelected(
    change: (mails: readonly MailRecord[]) => Promise<boolean>,
    waiting?: string,
  ) {
    const { selectedRows, selection } = this.list
    const texts = { waiting, done: operationDone() }
    if (!(await runOperation(() => change(selectedRows), texts))) return
    tell(selectedRows, 'edited')
    selection.exitMultiSelectMode()
  }

  private async deleteMails(mails: readonly MailRecord[]) {
    const before = new Map(mails.map((mail) => [mail, { ...mail }]))
    const gone = await deleteAsSeen(mails, (id) =>
      this.session.postForResult('mail/batch-delete', { id }),
    )
    // Another try would delete what it has shown to be somewhere else, such as a draft that has been sent.
    const moved = [...before].filter((entry) => hasMoved(...entry)).map(([mail]) => mail)
    tell([...gone, ...moved], 'gone')
    return gone.length === mails.length
  }
}

/** Others, or another device, may have put a mail elsewhere, which shows once it is brought up to date. */
const hasMoved = (mail: MailRecord, before: MailRecord) =>
  mail.group_id !== before.group_id || isGivenAway(mail, before)

const tell = (mails: readonly MailRecord[], change: MailsChanged['change']) =>
  fireAppEvent(new MailsChanged(mails, change))
