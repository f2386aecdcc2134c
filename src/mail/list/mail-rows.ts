import { shallowReactive, toRaw } from 'vue'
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
import { operationDone } from '../actions/status-actions'
import { mailService } from '../mail-service'
import { omitDeleted } from '../record/fetch-mail'
import { isPinned, parseMailRecord, type MailRecord } from '../record/mail-record'

/** The mails of a list, and what one can do with them there. */
export class MailRows extends Model {
  readonly list: PagedRows<MailRecord>
  rules: MailControlSet | undefined
  private readonly session = currentSession()
  /** Those that were pinned when they came. */
  private readonly cameOnTop = new WeakSet<MailRecord>()

  /** `query` answers nothing as long as nothing is asked. */
  constructor(private readonly query: () => ListQuery | undefined) {
    super()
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
    const query = this.query()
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
    const { un_read, un_reply } = this.query()?.data ?? {}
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
    const wasSent = mail.sent === '1'
    const wasForApproval = isMailOwnedByCurrentUser(mail)
    const hasLeft = await pages.push<boolean>('/mail/view', mail)
    const isSent = mail.sent === '1' && !wasSent
    const isJudged = wasForApproval && !isMailOwnedByCurrentUser(mail)
    if (hasLeft || isSent || isJudged) this.removeMails([mail])
    else this.showChanges(mail)
  }

  /** A refresh meanwhile may have put another record of it into the list. */
  private showChanges(mail: MailRecord) {
    if (this.list.findRow(this.list.rowKey(mail))) this.list.putRow(mail)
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
    return showMailActionSheet(mail, {
      from: 'list',
      rules: this.rules,
      onListChanged: () => this.removeMails([mail]),
      onMailChanged: () => this.showChanges(mail),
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
    for (const mail of selectedRows) this.showChanges(mail)
    selection.exitMultiSelectMode()
  }

  private async deleteMails(mails: readonly MailRecord[]) {
    const id = (await omitDeleted(mails)).map((mail) => mail.id)
    if (id.length && !(await this.session.postForResult('mail/batch-delete', { id }))) return false
    this.removeMails(mails)
    return true
  }

  private removeMails(mails: readonly MailRecord[]) {
    this.list.removeRows(mails.map(this.list.rowKey))
  }
}
