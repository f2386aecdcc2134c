/*
 * Lists mailboxes, counts the mails in them, and finds mails and their attachments. Each call
 * first gets a set of mails from the archive that depends on the signed-in user, then narrows it
 * down, and cuts a page from it only at the end. A box is not stored with its mails: whether a
 * mail lies in it follows from the mail's group, customer, contact and colleague. The boxes that
 * singleBoxes makes up must therefore carry the values that specialBoxes later compares, or they
 * would open empty.
 */
import { findManaged } from '../bills/rights.ts'
import { areaTest, searchFields } from '../bills/search.ts'
import { call, type Area, type Body } from '../calls.ts'
import {
  boxesOfCustomer,
  colleagueBoxes,
  contactBoxes,
  customerBoxes,
  mailBoxes,
} from '../data/mail-boxes.ts'
import { mailQuickFields } from '../data/area-search.ts'
import { users } from '../data/users.ts'
import { isWithin, pageFields, pageRows, quickSearch, quickSearchFields } from '../lists.ts'
import type { AttachmentRow, MailRow } from '../mail/archive.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'

const boxFields = {
  account: 'text?',
  group_id: 'integer?',
  date_range: 'texts?',
  inner_op_code: 'text?',
  op_code: 'text?',
  cust_box_id: 'integer?',
  box_type: 'integer?',
  box_value: 'integer?',
  customer_id: 'integer?',
  contact_id: 'integer?',
  create_time_begin: 'text?',
  create_time_end: 'text?',
  ...pageFields,
  last_id: 'integer?',
  un_read: 'flag',
  un_reply: 'flag',
  attached: 'flag',
} as const

const schemeFields = { ...searchFields, last_id: 'integer?' } as const

/**
 * What singleBoxes reads of a mail/get-box request: root_id says which kind of boxes is opened,
 * and parent_id at which level of the tree.
 */
interface BoxParent {
  box_type: number
  parent_id: number
  root_id?: number | null | undefined
  customer_id?: number | null | undefined
  contact_id?: number | null | undefined
}

/**
 * The parts of a request that decide whether a mail lies in a box. Null, undefined, 0 and empty
 * text all count as not asked for in the tests that go through isOpenOr.
 */
interface BoxQuery {
  group_id?: number | null | undefined
  box_value?: number | null | undefined
  cust_box_id?: number | null | undefined
  customer_id?: number | null | undefined
  contact_id?: number | null | undefined
  inner_op_code?: string | null | undefined
}

/** Which mails lie in the boxes whose mails have no number of their own, by the kind of the box. */
const specialBoxes: Record<number, (query: BoxQuery) => (mail: MailRow) => boolean> = {
  // Whoever looks at one customer sees all that there is of him, filed or not.
  10:
    ({ cust_box_id, customer_id }) =>
    ({ group_id, cust_id }) =>
      customer_id ? cust_id === customer_id : group_id > 0 && isOpenOr(cust_id)(cust_box_id),
  // Only filed mails count, that is those with a group above 0. Customer and contact each narrow
  // the result when given: with customer 5 and no contact, all filed mails of customer 5 pass.
  17:
    ({ customer_id, contact_id }) =>
    (mail) =>
      mail.group_id > 0 &&
      isOpenOr(mail.cust_id)(customer_id) &&
      isOpenOr(mail.contact_id)(contact_id),
  // The group -8 is the one from which singleBoxes collects its colleagues, so the two have to be
  // changed together.
  18:
    ({ inner_op_code }) =>
    (mail) =>
      mail.group_id === -8 && isOpenOr(mail.inner_op_code)(inner_op_code),
}

/** What isn't asked for lets everything through. */
const isOpenOr = (value: unknown) => (asked: unknown) => !asked || asked === value

export default (store: Store): Area => {
  const archive = store.mail

  /** The user's own mails, or those of somebody whom he manages. */
  const mailsOf = (code: string | null | undefined, { user }: Account) =>
    archive.mailsOf(code ? findManaged(user, code) : user)

  // Wraps only the mails of the page that is asked for, each in an object of its own under the key
  // mail.
  const pageOf = (mails: readonly MailRow[], page: Body<typeof pageFields>) =>
    pageRows(mails, page).map((mail) => ({ mail }))

  return {
    'mail/get-box': call(
      {
        box_type: 'integer',
        parent_id: 'integer',
        root_id: 'integer?',
        customer_id: 'integer?',
        contact_id: 'integer?',
        op_code: 'text?',
      },
      async ({ body, account }) => {
        // A negative parent asks for the fixed boxes from the data, in the customer's set if a
        // customer is named. Any other parent leads to the boxes that are derived from the mails.
        if (body.parent_id < 0) return (body.customer_id ? boxesOfCustomer : mailBoxes).map(toBox)
        return singleBoxes(store, await mailsOf(body.op_code, account), body)
      },
    ),
    'mail/get-box-num': call(
      { account: 'text?', op_code: 'text?', customer_id: 'integer?' },
      async ({ body, account }) => {
        const mails = (await mailsOf(body.op_code, account)).filter(
          (mail) =>
            isOpenOr(mail.account)(body.account) && isOpenOr(mail.cust_id)(body.customer_id),
        )
        // Groups come from the mails themselves, so a group without mails gets no entry. If group
        // 5 holds three mails of which one has been read, its entry has total_num 3 and
        // un_read_num 2.
        const groups = [...new Set(mails.map(({ group_id }) => group_id))].map(
          (group) => [group, mails.filter(({ group_id }) => group_id === group)] as const,
        )
        // These are counted under the group -999 after the real groups. They don't pass through
        // the filter above, so neither account nor customer_id changes their number.
        const waiting = await archive.waitingFor(account.user)
        return [...groups, [-999, waiting] as const].map(([group_id, rows]) => ({
          group_id,
          account: null,
          box_value: 0,
          contact_id: null,
          cust_box_id: null,
          inner_op_code: null,
          total_num: rows.length,
          un_read_num: rows.filter(({ read }) => read !== '1').length,
        }))
      },
    ),

    'mail/batch-get': call(boxFields, async ({ body, account }) => {
      // This pair of values asks for the mails waiting for the user, which come from waitingFor
      // and not from a group. They skip the box test, while the filters for account, date, unread,
      // unanswered and attachments still apply to them.
      const isWaiting = body.group_id === -1 && body.box_value === 4
      // Whoever names nobody means all whose mails he may see.
      const owned = body.op_code
        ? await mailsOf(body.op_code, account)
        : await archive.seenBy(account.user)
      const mails = isWaiting ? await archive.waitingFor(account.user) : owned
      const found = mails.filter(
        (mail) =>
          (isWaiting || isInBox(body, mail)) &&
          isOpenOr(mail.account)(body.account) &&
          isWithin(mail.received_at, body.date_range ?? []) &&
          (!body.un_read || mail.read !== '1') &&
          (!body.un_reply || mail.replied === '0') &&
          (!body.attached || mail.attached === '1'),
      )
      // Sorted before the page is cut, or each page would be in order only within itself. Mails
      // with the same sort_id stay in the order in which the archive gave them.
      return pageOf(
        found.toSorted((a, b) => Number(a.sort_id) - Number(b.sort_id)),
        body,
      )
    }),

    'mail/query': call(schemeFields, async ({ body, account }) => {
      const fits = areaTest(20001, body.fields)
      return pageOf((await archive.seenBy(account.user)).filter(fits), body)
    }),
    'mail/quick-query': call(quickSearchFields, async ({ body, account }) =>
      pageOf(quickSearch(await archive.seenBy(account.user), body, mailQuickFields), body),
    ),
    'mail/query-attachment': call(schemeFields, async ({ body, account }) => {
      // The rows are built before they are tested, because the search goes by the names that they
      // have here, such as attaname and fromaddr. One mail gives as many rows as it has files left
      // by attached, and none if it has no such file.
      const rows = (await archive.seenBy(account.user)).flatMap((mail) =>
        attached(archive.attachmentsOf(mail.id)).map((file) => ({
          attaid: file.id,
          mail_id: mail.id,
          isatta: file.is_atta,
          isimage: file.is_image ? '1' : '0',
          attaname: file.name,
          attasize: file.size,
          attaguid: file.guid,
          mimetype: file.mime_type,
          recdate: mail.received_at,
          fromaddr: mail.from_addr,
          toaddr: mail.to_addr,
          subject: mail.subject,
          mailid: mail.id,
        })),
      )
      return pageRows(rows.filter(areaTest(20002, body.fields)), body)
    }),
  }
}

/** Without the pictures of the text. */
const attached = (files: readonly AttachmentRow[]) => files.filter((file) => file.is_atta === '1')

const toBox = ({ id, name, type, value = 0, group, parent = 0 }: (typeof mailBoxes)[number]) => ({
  box_id: id,
  box_name: name.zh,
  box_value: value,
  box_type: type,
  group_id: group ?? null,
  customer_id: 0,
  contact_id: 0,
  inner_op_code: null,
  parent_id: parent,
  tag_num: 0,
})

/** Each customer, contact or colleague with mails has a box of his own, in which there are no others. */
function singleBoxes(
  { contacts }: Store,
  mails: readonly MailRow[],
  { box_type, parent_id, root_id, customer_id, contact_id }: BoxParent,
) {
  // Colleagues hang directly below their root box, while customers and contacts are asked for with
  // the parent 0. Any other parent, or a contact already chosen, is a leaf and has no boxes below
  // it.
  const top = root_id === colleagueBoxes ? colleagueBoxes : 0
  if (contact_id || parent_id !== top) return []
  /** Contacts and colleagues are told apart by what is theirs, not by the box. */
  const single = (name: string, more: object) => ({
    ...toBox({ id: 0, name: { zh: name, en: name }, type: 0, parent: root_id ?? 0 }),
    ...more,
  })
  const filed = mails.filter(({ group_id }) => group_id > 0)
  if (root_id === colleagueBoxes) {
    // Collected in a set first, so that a colleague with many mails gets one box. The boxes follow
    // the order of users, and a code that no user has gets none.
    const codes = new Set(
      mails.filter((mail) => mail.group_id === -8).map((mail) => mail.inner_op_code),
    )
    return users
      .filter(({ code }) => codes.has(code))
      .map(({ code, name }) => single(name, { inner_op_code: code }))
  }
  if (root_id === contactBoxes && box_type === 17) {
    // Only contacts with filed mails of this customer are shown. The contact's number is converted
    // before the lookup, because a set tells the number 7 from the text '7'.
    const ids = new Set(
      filed.filter((mail) => mail.cust_id === customer_id).map((mail) => mail.contact_id),
    )
    return contacts.all
      .filter(({ customer, contact }) => customer.id === customer_id && ids.has(Number(contact.id)))
      .map(({ contact }) => single(`${contact.linkname}`, { contact_id: contact.id }))
  }
  if (root_id !== customerBoxes || customer_id) return []
  // The map leaves one box for each customer. Mails of the customers 3, 5 and 3 give the boxes 3
  // and 5, and the name of box 3 is that of its last mail. The box_id is the customer's number,
  // which the box type 10 compares with cust_id.
  const names = new Map(filed.map((mail) => [Number(mail.cust_id), `${mail.customer_short_name}`]))
  return [...names].map(([id, name]) => single(name, { box_id: id }))
}

function isInBox(query: BoxQuery & { box_type?: number | null | undefined }, mail: MailRow) {
  // The table of special boxes goes first, and its test is then the whole answer. A request
  // without a type looks up -1, which the table doesn't have, and goes on to the comparison of
  // groups.
  const special = specialBoxes[query.box_type ?? -1]
  if (special) return special(query)(mail)
  if (query.customer_id) return mail.group_id === query.customer_id
  return mail.group_id === (query.group_id ?? 0)
}
