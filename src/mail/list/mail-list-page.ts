import { textOf } from '@/core/json'
import { onAppEvent } from '@/core/events'
import { debugLog } from '@/core/log'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase, reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { DateRangeFilter, OptionFilter, type ListFilter } from '@/ui/filter-bar/list-filter'
import { OperatorFilter } from '@/bills/list/operator-filter'
import { showConfirmDialog } from '@/ui/dialogs'
import { OptionMenu } from '@/ui/filter-bar/option-menu'
import { createOptionTreeNode, type OptionTreeNode } from '@/ui/filter-bar/option-tree'
import { showErrorSnackBar, showWarningToast } from '@/ui/overlay'
import { waitForResult, tryOperation } from '@/ui/overlay/run-operation'
import { Page } from '@/ui/page'
import { pages } from '@/ui/page-stack/pages'
import { readAnew, type MailReceiveAccount } from '../accounts/accounts'
import { MailBoxes } from '../boxes/mail-boxes'
import type { MailBoxNode } from '../boxes/mail-box-node'
import { MailWritten } from '../compose/compose-args'
import { composeDrafts } from '../compose/drafts'
import { mailService } from '../mail-service'
import { mailReceiving } from '../receive/mail-receiving'
import { mailSending } from '../send/mail-sending'
import { buildBoxQuery } from '../boxes/box-query'
import { findMailById } from '../record/fetch-mail'
import { MailRows } from './mail-rows'

/** What "/mail" can be opened with. */
export interface MailListRouteArgs {
  /** Shows the mails of this customer. */
  customer_id?: number | null
  /** The box that it begins with. */
  box_value?: number | null
  show_unread?: boolean
}

/** Further limits, each with its name; the first one is none. */
const mailFilters = {
  '': 'message.all',
  un_read: 'mail.unread',
  un_reply: 'mail.unanswered',
  attached: 'mail.with_attachments',
}

/** The accounts of a user, below an option for all of them, to which a second tap on the chosen one leads back. */
class AccountMenu extends OptionMenu {
  protected override select(option: OptionTreeNode) {
    const [all = option] = this.options
    super.select(option.isSelected ? all : option)
  }
}

/** The mails of a box. */
export class MailListPage extends Page {
  readonly rows = new MailRows((askedAt) => this.buildMailListQuery(askedAt), this.signal)
  readonly boxes: MailBoxes
  readonly dates = new DateRangeFilter(moduleIds.mail)
  readonly kinds: OptionFilter = new OptionFilter(
    new OptionMenu(
      Object.entries(mailFilters).map(([value, name]) =>
        createOptionTreeNode({ name: translateKey(name), value, isSelected: !value }),
      ),
    ),
    { title: () => (this.kinds.value ? undefined : translateKey('mail.filter')) },
  )
  readonly people = new OperatorFilter(moduleIds.mail, {
    single: true,
    enabled: () => !this.owner.customer_id,
  })
  readonly accounts: OptionFilter = new OptionFilter(new OptionMenu([]), {
    title: () => this.account ?? translateKey('mail.all_accounts'),
    enabled: () =>
      equalsIgnoringCase(this.operator, this.session.userName) &&
      this.accounts.menu.options.length > 1,
  })
  readonly filters: readonly ListFilter[] = [this.dates, this.kinds, this.people, this.accounts]
  /** Of the person whose mails are shown; another page may have got somebody else's since. */
  receiveAccounts: readonly MailReceiveAccount[] = []
  private readonly service = mailService()
  private readonly session = currentSession()
  private unreadOnly: boolean
  /** Whose mails are shown. */
  private operator = this.session.userName

  constructor(private readonly args: MailListRouteArgs = {}) {
    super()
    this.unreadOnly = args.show_unread ?? false
    this.boxes = new MailBoxes(this.session, () => this.owner)
    const stop = onAppEvent(MailWritten, (event) => {
      this.showWritten(event).catch(debugLog)
    })
    this.signal.addEventListener('abort', stop)
  }

  get title() {
    const { unreadOnly, boxes, owner } = this
    if (unreadOnly) return translateKey('mail.unread_mail')
    const box = boxes.selected?.name
    return box ?? translateKey(owner.customer_id ? 'mail.customer_box' : 'mail.inbox')
  }

  private get owner() {
    const { customer_id } = this.args
    return {
      customer_id: (customer_id ?? 0) >= 1 ? Number(customer_id) : null,
      op_code: this.operator,
    }
  }

  private get account() {
    return textOf(this.accounts.value) || null
  }

  protected override async load() {
    const boxes = this.boxes.loadMailBoxTree()
    boxes.catch(debugLog)
    void this.loadAccounts().catch(debugLog)
    // What has been sent must not be listed as a draft.
    mailSending().reportAll().catch(debugLog)
    const { customer_id, box_value } = this.args
    // Only who was sent to a certain box has to wait for it, and sees all that he was told of there.
    const isSent = customer_id || box_value
    const isPlain = !isSent && !this.unreadOnly
    await Promise.all([this.rows.load(), isPlain && this.dates.restore(), isSent && boxes])
    this.boxes.selectStartBox(box_value)
    void this.offerUnfinishedMail().catch(debugLog)
  }

  private async loadAccounts({ force = false } = {}) {
    const menu = new OptionMenu([])
    this.accounts.menu = menu
    this.receiveAccounts = []
    const accounts = await this.service.loadReceiveAccounts(this.operator, { force })
    // They have been asked for once more, or somebody else's have, and the user may have chosen among those.
    if (this.accounts.menu !== menu) return
    this.receiveAccounts = accounts
    const all = createOptionTreeNode({
      name: translateKey('mail.all_accounts'),
      isSelected: true,
    })
    this.accounts.menu = new AccountMenu([
      all,
      ...accounts.map(({ display_name, email_addr }) =>
        createOptionTreeNode({
          name: display_name ? `${display_name} <${email_addr}>` : email_addr,
          value: email_addr,
        }),
      ),
    ])
  }

  /** One that the end of the app has interrupted. */
  private async offerUnfinishedMail() {
    const drafts = composeDrafts()
    const mail = await drafts.findUnfinished()
    if (!mail?.draft || this.closed) return
    const question = translateKey('mail.unfinished_mail', mail.subject ?? '')
    const answer = await showConfirmDialog(question, {
      yesText: translateKey('mail.continue_writing'),
      noText: translateKey('mail.discard'),
    })
    // Meanwhile the user may have gone on with it in another window, or even sent it.
    const now = await drafts.findUnfinished()
    if (now?.draft !== mail.draft) return showWarningToast(translateKey('mail.changed_meanwhile'))
    if (answer === 'yes') await pages.push('/mail/compose', now)
    if (answer === 'no') await drafts.end(mail.draft)
  }

  private buildMailListQuery(askedAt: Date) {
    const { unreadOnly, kinds, boxes, owner } = this
    const range = this.dates.rangeAt(askedAt)
    const kind = kinds.value
    const [create_time_begin, create_time_end] = range.map((day) => day || null)
    return {
      path: 'mail/batch-get',
      data: {
        account: this.account,
        ...buildBoxQuery(boxes.selected, owner),
        ...(unreadOnly && { group_id: 0 }),
        date_range: range,
        create_time_begin,
        create_time_end,
        un_read: unreadOnly || kind === 'un_read',
        un_reply: kind === 'un_reply',
        attached: kind === 'attached',
      },
    }
  }

  applyFilter(filter: ListFilter) {
    return filter === this.people ? this.switchMailPersonnel() : this.rows.list.restart()
  }

  /** Shows the mails of whom the user has chosen. */
  private async switchMailPersonnel() {
    const [code = ''] = this.people.codes
    if (equalsIgnoringCase(code, this.operator)) return
    const isFree =
      !mailReceiving().isReceiving ||
      (await showConfirmDialog(translateKey('mail.switch_user'))) === 'yes'
    if (!isFree) return this.people.choose([this.operator])
    this.operator = code
    this.unreadOnly = false
    this.boxes.forgetChildren()
    await Promise.all([
      tryOperation(() => this.loadAccounts({ force: true })),
      this.rows.list.restart(),
    ])
  }

  async openBox(box: MailBoxNode) {
    this.unreadOnly = false
    this.boxes.selected = box
    await this.rows.list.restart()
  }

  /** On top, and without losing the place for it. */
  private async showWritten({ id }: MailWritten) {
    const { session, boxes, operator, owner, rows } = this
    const mail = await findMailById(session, id)
    if (!mail) return
    // All that there is of a customer lies in his box, whoever has written it.
    const isShown =
      owner.customer_id && boxes.selected === boxes.customerBox
        ? mail.cust_id === owner.customer_id
        : mail.group_id === boxes.selected?.groupCode && equalsIgnoringCase(mail.op_code, operator)
    if (isShown) rows.list.putRow(mail)
  }

  /** Answers whether the boxes are there; what the page could not get at its start, accounts too, it gets now. */
  async prepareBoxes() {
    const { boxes, accounts } = this
    const hasBoxes = boxes.roots.length > 0
    const hasAccounts = accounts.menu.options.length > 0
    const isReady = await waitForResult(async () => {
      await Promise.all([
        hasBoxes || boxes.loadMailBoxTree(),
        hasAccounts || this.loadAccounts().catch((error) => showErrorSnackBar(reasonOf(error))),
      ])
      return true
    })
    void boxes.loadBoxCounts(this.account)
    return isReady ?? false
  }

  /** Gets what has arrived at the accounts. */
  async receive(accounts: readonly MailReceiveAccount[]) {
    // Two windows at once would bring mails twice.
    const place = `mail.receiving|${this.session.databaseName}`
    const isDone = await navigator.locks.request(place, { ifAvailable: true }, async (lock) => {
      if (!lock) return undefined
      const current = await this.service.fetchReceiveAccounts(this.operator).catch(debugLog)
      return mailReceiving().startMailReceiving(accounts.map((one) => readAnew(one, current)))
    })
    if (isDone === undefined) showWarningToast(translateKey('mail.receiving_check'))
  }

  /** Shows what has been received, whichever page has asked for it. */
  async showReceived() {
    if (this.loadState === 'ready') await this.rows.list.refresh()
  }
}
