/*
 * Builds the menu of actions for one customer and carries them out. `load` works out the entries
 * from the user's rights, the customer's status and the place where he was found; choosing one
 * opens a page or starts a request. Writes go through `run`, which turns their outcome into a
 * message, and the listener is told what became of the row. The row given to the constructor is
 * not altered here, so after a change a new menu needs an object made from the new row.
 */
import { listMaps, textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { equalsIgnoringCase } from '@/core/text'
import { asQuestion, translateKey, withCaption } from '@/core/translations'
import { BillEditRouteArgs, BillListRouteArgs, type RecordListener } from '@/bills/model/route-args'
import { hasUserRight } from '@/bills/rights'
import { CustomerShareRouteArgs } from '@/crm/sharing/route-args'
import { openUserPicker } from '@/dict/users'
import { SECRET_TEXT } from '@/forms/display/shown-field'
import { showConfirmDialog } from '@/ui/dialogs'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showErrorToast, showInfoToast, showWarningToast } from '@/ui/overlay'
import { waitForResult, runOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import { openSelectionSheet } from '@/ui/sheets'
import { hasModuleRight, openModulePage } from '@/bills/registry/module-handlers'
import { hasSameOwner } from '../common/owner'
import { isDisabled } from './contact-rows'
import { customerMarks, type MarkKind } from './customer-marks'
import { mayEditCustomer } from './edit-right'
import { importantFields } from './important-fields'

/**
 * Kept as text because `isFree` compares it with `textOf(status)`; under `===` the number 2 would
 * not be equal.
 */
export const IN_PUBLIC_POOL = '2'

const SHARE_RIGHT = 10006
const TRANSFER_RIGHT = 10013
const REVIEW_RIGHT = 10033
/** Who holds it may not give customers away. */
const KEEP_RIGHT = 10043

/** How a claim on a customer of the public pool is answered. */
const reviews = [
  { type: 4, title: 'examination_passed', done: 'approval_success', failed: 'approval_fail' },
  { type: 5, title: 'review_return', done: 'approved_and_returned', failed: 'review_return_error' },
] as const

const markKinds = ['attention', 'common'] as const

/**
 * The inner key names what the entry will do, while the icon shows how things stand: a customer
 * who is already marked gets `unmark` with the filled heart or star.
 */
const markTexts = {
  attention: {
    mark: {
      title: 'set_to_follow',
      icon: 'favorite_border',
      question: 'confirm_following_customers',
    },
    unmark: { title: 'unsubscribe', icon: 'favorite', question: 'confirm_unfollow_customer' },
  },
  common: {
    mark: { title: 'set_as_common', icon: 'star_border', question: 'confirm_settings_are_common' },
    unmark: {
      title: 'cancel_frequently_used',
      icon: 'star',
      question: 'confirm_cancel_settings_common',
    },
  },
}

/** A list whose customers belong to nobody yet: the public pool, or those whom somebody has asked for. */
export type CustomerPlace = 'pool' | 'claims'

/** What can be done with one customer, in his list and on his page. */
export class CustomerActions {
  private readonly session = currentSession()
  private readonly marks = customerMarks(this.session)
  private readonly id: number

  /**
   * Without `place` he counts as found outside both the pool and the claims, which decides what
   * `ownerEntries` offers.
   */
  constructor(
    private readonly customer: JsonMap,
    private readonly listener: RecordListener,
    /** Where the user has found him. */
    private readonly place?: CustomerPlace,
    /** Shows what has become of him. */
    private readonly recheck?: () => unknown,
  ) {
    this.id = Number(customer.id)
  }

  /** Those that the user may use. */
  async load(): Promise<ActionMenuEntry[]> {
    // The marks must be there before the entries are built, since `markEntry` reads them
    // synchronously. A failed query in `mayGiveAway` becomes true and so doesn't keep the menu
    // from appearing.
    const [mayGiveAway] = await Promise.all([this.mayGiveAway(), this.marks.load()])
    const { opcode, custname } = this.customer
    const customer = { id: this.id, name: textOf(custname) }
    const openPage = (route: string) => openModulePage(route, { customer_id: this.id, custname })
    const openProducts = () => openModulePage('/product', new BillListRouteArgs({ customer }))
    const entryOf = (module: keyof typeof moduleIds, ...given: Parameters<typeof entry>) =>
      hasModuleRight(this.session, moduleIds[module]) ? [entry(...given)] : []
    // Whoever has nobody counts as somebody else's.
    const mayShare = typeof opcode === 'string' && hasUserRight(SHARE_RIGHT, opcode)
    return [
      ...entryOf('mail', 'send_email', 'email', () => this.mailCustomerContact()),
      entry('customer_contact', 'contacts', () => this.noteContact()),
      ...entryOf('mail', 'mail_exchange', 'mark_email_unread', () => openPage('/mail')),
      ...this.ownerEntries(mayGiveAway),
      ...entryOf('file', 'view_files', 'folder', () => openPage('/file')),
      ...entryOf('product', 'view_products', 'category', openProducts),
      ...(mayShare ? [entry('share', 'share', () => this.share())] : []),
      ...(this.place === 'claims' ? this.reviewEntries : []),
    ]
  }

  /**
   * What gets saved is a new contact record, not the customer, so the page gets callbacks of its
   * own. Handing over `this.listener` would report that record's id as if it were a customer's.
   */
  private noteContact() {
    const onRecordSaved = () => this.tellChange()
    const values = { custid: this.id, custname: textOf(this.customer.custname) }
    return pages.push(
      '/customer/contact',
      new BillEditRouteArgs(-1, { onRecordSaved, onRowsChanged() {} }, { values }),
    )
  }

  private share() {
    const name = textOf(this.customer.custname)
    return pages.push(
      '/customer/share',
      new CustomerShareRouteArgs(this.id, name, () => this.tellChange()),
    )
  }

  /** Something that belongs to him is new; he himself is as he was. */
  private tellChange() {
    this.listener.onRowsChanged([this.id], { rows: [this.customer] })
  }

  /** Whoever is free can be claimed first of all. He has nobody who could give him away. */
  private ownerEntries(mayGiveAway: boolean) {
    // With an owner, he gets no entries from here in the pool; elsewhere he gets the marks and, if
    // he may be given away, the parting entries.
    if (!this.isFree) {
      if (this.place === 'pool') return []
      return [...this.markEntries, ...(mayGiveAway ? this.partingEntries : [])]
    }
    // Among the claims somebody has asked for him already. So the pool gives the claim alone, the
    // claims give the marks alone, and without a place there are both.
    const claim = this.place === 'claims' ? [] : [this.claimEntry]
    return this.place === 'pool' ? claim : [...claim, ...this.markEntries]
  }

  private get isFree() {
    return textOf(this.customer.status) === IN_PUBLIC_POOL
  }

  /** Whoever may only look at a customer would take him from his owner. */
  private async mayGiveAway() {
    // The server decides where nobody can be asked.
    return this.isFree || mayEditCustomer(this.customer).catch(() => true)
  }

  private get claimEntry() {
    const question = textOfKey('confirm_set_as_own_client')
    return this.asked('set_as_own_client', 'how_to_reg', question, () => this.claimCustomer())
  }

  private get reviewEntries() {
    if (!hasUserRight(REVIEW_RIGHT)) return []
    const question = asQuestion(textOfKey('are_you_sure_to_review'))
    return reviews.map((review) =>
      this.asked(review.title, 'fact_check', question, () => this.reviewCustomerClaim(review)),
    )
  }

  /**
   * The two rights work in opposite directions: KEEP_RIGHT takes an entry away, TRANSFER_RIGHT
   * adds one. A user with both sees just the transfer, one with neither just the move to the pool.
   * The transfer is a plain `entry` because it puts its question later, when the new owner's name
   * is known.
   */
  private get partingEntries() {
    return [
      ...(hasUserRight(KEEP_RIGHT)
        ? []
        : [
            this.asked('into_the_open_sea', 'waves', textOfKey('confirmed_into_the_open_sea'), () =>
              this.moveCustomerToPublicPool(),
            ),
          ]),
      ...(hasUserRight(TRANSFER_RIGHT)
        ? [entry('transfer_clerk', 'person_add', () => this.transferCustomer())]
        : []),
    ]
  }

  private get markEntries() {
    return markKinds.map((kind) => this.markEntry(kind))
  }

  /** Marks him, or takes the mark away. */
  private markEntry(kind: MarkKind) {
    // Read while the menu is built and kept for the action, so that what gets set is what the
    // question announced.
    const isMarked = this.marks.has(this.id, kind)
    const { title, icon, question } = markTexts[kind][isMarked ? 'unmark' : 'mark']
    return this.asked(title, icon, textOfKey(question), () =>
      this.run(async () => {
        // Must come before `tellChange`, because a list of marked customers asks the marks whether
        // the row still belongs. If it fails, the listener hears nothing.
        await this.marks.set(this.id, kind, !isMarked)
        this.tellChange()
      }),
    )
  }

  /**
   * Anything but 'yes', such as a dismissed dialog, leaves things as they are.
   */
  private asked(title: string, icon: string, question: string, action: () => Promise<unknown>) {
    return entry(title, icon, async () => {
      if ((await showConfirmDialog(question)) === 'yes') await action()
    })
  }

  private async mailCustomerContact() {
    const data = { bill_id: this.id }
    const contacts = await waitForResult(({ signal }) =>
      this.session.loadDataList('customer/contact', { data, signal }),
    )
    // No list at all ends quietly, unlike an empty one, after which the user is told to create a
    // contact.
    if (!contacts) return
    if (!contacts.length) {
      showWarningToast(textOfKey('please_create_a_contact'))
      return
    }
    const isSecret = importantFields(this.session).isSecret('contact', 'linkemail', this.customer)
    // Who has left is hardly meant.
    const inOrder = contacts.toSorted((one, other) => +isDisabled(one) - +isDisabled(other))
    // The text may show SECRET_TEXT in place of the address, so the real one travels in `extra`
    // and is read from there after the choice. Sorting is stable: the server's order holds among
    // those still there and among those who have left.
    const options = inOrder.map((contact) => {
      const { linkid, linkname, linkemail } = contact
      const address = linkemail && isSecret ? SECRET_TEXT : linkemail
      const text = address ? `${textOf(linkname)} <${textOf(address)}>` : textOf(linkname)
      const mark = isDisabled(contact) ? ` (${textOfKey('terminated')})` : ''
      return { key: textOf(linkid), text: text + mark, extra: { linkemail } }
    })
    const title = textOfKey('please_select_a_contact')
    const chosen = await openSelectionSheet(options, { title })
    if (!chosen) return
    const to = textOf(chosen.extra?.linkemail)
    await openModulePage('/mail/compose', {
      customer_id: this.id,
      contact_id: Number(chosen.key),
      to,
      ...(isSecret && { secret: to }),
    })
  }

  private async transferCustomer() {
    const title = textOfKey('select_transfer_personnel')
    const [user] = (await openUserPicker({ title, scopeType: 'managed' })) ?? []
    if (!user) return
    const question = translateKey('customer.confirm_transfer', user.text)
    if ((await showConfirmDialog(question)) !== 'yes') return
    const { opcode } = this.customer
    const data = { bill_id: this.id, old_op_code: textOf(opcode), target_op_code: user.key }
    // Checked after both dialogs, right before the write, because the owner may have changed while
    // they were open.
    if (!(await this.hasSameOwner())) return
    await this.run(async () => {
      await this.session.writeData('customer/transfer', { data })
      this.listener.onRecordSaved(this.id, { opcode: user.key, opname: user.text })
    })
  }

  private async moveCustomerToPublicPool() {
    if (!(await this.hasSameOwner())) return
    const reason = withCaption('customer.reason', textOfKey('transfer_to_public_pool'))
    await this.run(async () => {
      await this.session.writeData('customer/public', { data: { bill_id: this.id, reason } })
      // A copy with the new status, so that whoever receives the row can tell that he is in the
      // pool, while `this.customer` stays as it was.
      const row = { ...this.customer, status: IN_PUBLIC_POOL }
      this.listener.onRowsChanged([this.id], { rows: [row] })
    })
  }

  private hasSameOwner() {
    return hasSameOwner('customer', this.id, this.customer, this.listener)
  }

  /**
   * Tells a real failure from a claim that had worked before. If the server reports a failure, the
   * present owner is looked up. For the user 'ann', an owner 'ANN' counts as success, 'bob' is a
   * failure that removes the row, and an unknown owner is a failure that leaves the row alone.
   */
  private claimCustomer() {
    const claim = { ...this.claimData, inpub_date: this.customer.inpubdate ?? null }
    return this.run(async () => {
      const answer = await this.session.writeData('customer/claim', { data: { data: [claim] } })
      const [failed] = listMaps(answer?.failed)
      const owner = failed && (await this.findOwner())
      // The answer to an earlier claim may have got lost.
      const isOwn = !!owner && equalsIgnoringCase(owner, this.session.userName)
      if (failed && !isOwn) {
        // An empty text means that the owner is hidden, and the row goes then as well; hence the
        // comparison with undefined instead of a test for truth.
        if (owner !== undefined) this.listener.onRowsChanged([this.id], { removed: true })
        showInfoToast(textOf(failed.log_info) || translateKey('common.failed'))
        return false
      }
      // An answer that names neither a failure nor a success must not pass for a success.
      if (!isOwn && !(Array.isArray(answer?.succeed) && answer.succeed.length)) {
        showErrorToast(translateKey('common.failed'))
        return false
      }
      // Some companies approve a claim first.
      this.listener.onRowsChanged([this.id], {})
      return true
    })
  }

  /** Whose he is by now, which may be hidden; undefined: nobody's, as far as can be told. */
  private async findOwner() {
    // A failed lookup must not throw, because the caller still has to report the refused claim.
    try {
      const customer = await this.session.loadData('customer/get', { data: { bill_id: this.id } })
      return textOf(customer?.status) === IN_PUBLIC_POOL ? undefined : textOf(customer?.opcode)
    } catch (error) {
      // Once a colleague has claimed him, the server may refuse to show him. No answer tells nothing.
      return error instanceof RequestError && !error.mayHaveArrived ? '' : undefined
    }
  }

  /**
   * After a refusal the server's own words come before the general text in `failed`. The text in
   * `done` is left to `run`, which gets false from a refused review.
   */
  private reviewCustomerClaim({ type, done, failed }: (typeof reviews)[number]) {
    const claim = { ...this.claimData, claim_op_code: this.customer.renlingopcode ?? null }
    return this.run(async () => {
      const data = { review_type: type, data: [claim] }
      const answer = await this.session.writeData('customer/review-claim', { data })
      const [refused] = listMaps(answer?.failed)
      if (refused || !answer?.succeed) {
        // A deputy may have been faster.
        this.listener.onRowsChanged([this.id], {})
        showErrorToast(textOf(refused?.log_info) || textOfKey(failed))
        return false
      }
      this.listener.onRowsChanged([this.id], {})
      return true
    }, `customer.${done}`)
  }

  /** Work that answers false has told why. */
  private run(work: () => Promise<unknown>, done = 'public.operation_success') {
    // Just `false` counts as failure: work that returns nothing, as in `transferCustomer`, has
    // succeeded once it ends without throwing.
    return runOperation(async () => (await work()) !== false, {
      done: translateKey(done),
      unanswered: translateKey('common.may_be_done'),
      recheck: this.recheck,
    })
  }

  /**
   * The defaults keep the keys in the request, since JSON drops a key whose value is undefined but
   * keeps null.
   */
  private get claimData() {
    const { custno = null, grouptype = null, status = null, opcode = null } = this.customer
    return { bill_id: this.id, cust_no: custno, group_type: grouptype, status, op_code: opcode }
  }
}

const textOfKey = (key: string) => translateKey(`customer.${key}`)

const entry = (title: string, ...rest: [icon: string, action: () => unknown]) =>
  menuEntry(`customer.${title}`, ...rest)
