/*
 * Builds the grid of what can be done with one mail from a fixed table of entries. When the sheet
 * opens, the table is filtered by the entries' conditions, which look at the mail, the caller's
 * context and the user's rights. The chosen entry then runs within tryOperation. An action reports
 * through onListChanged that the mail has left its box, while onMailChanged follows once the
 * action has ended.
 */
import { moduleIds } from '@/core/module-ids'
import { translateKey } from '@/core/translations'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { hasUserRight } from '@/bills/rights'
import { showActionGrid } from '@/ui/menus/action-grid'
import { tryOperation } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import type { MailControlSet } from '../accounts/control-set'
import { answerMail } from '../compose/answer'
import { editMail } from '../compose/compose-args'
import { approval, boxIds, hasCustomer, isPinned, type MailRecord } from '../record/mail-record'
import { sendStoredMail, sendStoredMailByServer } from '../send/stored-mail'
import { addAsContact, addAsCustomer, updateOwningCustomer, viewCustomer } from './customer-links'
import {
  distributeMailByRules,
  distributeMailTo,
  forwardMailInternally,
  mergeMail,
} from './distribution'
import { isCurrentUserCode } from '../record/mail-owner'
import {
  blockMail,
  confirmAndDeleteMail,
  labelMail,
  pinMail,
  setReadStatus,
  setReplyStatus,
  trackMail,
  unfollowMail,
} from './status-actions'

interface ActionContext {
  /** The page that shows a mail has answers and the deletion on buttons of their own, or here. */
  from: 'list' | 'view'
  /**
   * While these are undefined, received mails can't be edited.
   */
  rules: MailControlSet | undefined
  /** The mail has left its box. */
  onListChanged: () => void
  /** What was chosen is done, or given up. */
  onMailChanged?: () => void
}

interface MailAction {
  /** The key of its caption, and that of what stands below in brackets. */
  title: string
  /**
   * Tells apart entries that share a title, such as the two for the blacklist.
   */
  detail?: string
  icon: string
  image?: string
  /**
   * An entry without this is always offered.
   */
  isOffered?: (mail: MailRecord, context: ActionContext) => boolean
  /**
   * The sheet ignores the result, so an action that moves the mail has to see to onListChanged
   * itself.
   */
  run: (mail: MailRecord, onListChanged: () => void) => unknown
}

/**
 * Both numbers are rights that hasUserRight is asked for; this one opens both ways of
 * distributing.
 */
const DISTRIBUTE = 20012
const MERGE = 20011

const isReceived = ({ in_out }: MailRecord) => in_out === '0'
/**
 * A null group_id counts as 0 and passes, while a box with a negative number, such as -8, rules
 * answering out.
 */
const isAnswerable = (mail: MailRecord) => isReceived(mail) && (mail.group_id ?? 0) >= 0
/**
 * A mail without a group_id counts as one in the inbox.
 */
const isInInbox = ({ group_id }: MailRecord) => (group_id ?? boxIds.inbox) === boxIds.inbox
/**
 * A function and not a constant, so that the right is asked for anew whenever the sheet opens,
 * also after another user has signed in.
 */
const mayDistribute = () => hasUserRight(DISTRIBUTE)
/** Buyers have none. */
const customerModule = () => getPermittedModuleHandler(moduleIds.customer)
/**
 * A draft in any other state of approval is offered neither way of sending.
 */
const isUnsent = ({ in_out, group_id, approve_status }: MailRecord) =>
  in_out === '1' &&
  group_id === boxIds.drafts &&
  (approve_status === approval.none || approve_status === approval.waiting)

/** His own drafts, and received mails where the company lets them be changed. */
const mayEditMail = (mail: MailRecord, { rules }: ActionContext) =>
  (mail.group_id === boxIds.drafts && isCurrentUserCode(mail.op_code)) ||
  (!!rules?.can_edit_mail && isInInbox(mail) && isReceived(mail))

/**
 * Turns three kinds into six entries, with the plain one of each kind right before the one with
 * attachments.
 */
const answers = (
  [
    ['reply', 'public.reply', 'reply'],
    ['replyAll', 'public.reply_all', 'reply_all'],
    ['forward', 'public.forward', 'forward'],
  ] as const
).flatMap(([kind, title, icon]): MailAction[] => [
  {
    title,
    icon,
    // The page that shows a mail leaves out just the plain ones; those with attachments are
    // offered there, too.
    isOffered: (mail, { from }) => from === 'list' && isAnswerable(mail),
    run: (mail) => answerMail(mail, kind),
  },
  {
    title,
    detail: 'mail.with_accessories',
    icon,
    isOffered: isAnswerable,
    run: (mail) => answerMail(mail, kind, { attached: true }),
  },
])

/** All that can be done with one mail, in the order in which the sheet offers it. */
const mailActions: readonly MailAction[] = [
  ...answers,
  { title: 'mail.internal_forwarding', icon: 'forward_to_inbox', run: forwardMailInternally },
  {
    title: 'file.distribution',
    icon: 'share',
    isOffered: mayDistribute,
    run: distributeMailByRules,
  },
  {
    title: 'mail.designated_distribution',
    icon: 'person_search',
    isOffered: mayDistribute,
    run: distributeMailTo,
  },
  { title: 'mail.set_label', icon: '', image: 'tag', run: labelMail },
  {
    title: 'mail.track',
    icon: 'track_changes',
    // The exact opposite of the next entry's condition, so one of the two is always there. Null
    // counts as not tracked.
    isOffered: ({ traced }) => traced !== '1',
    run: trackMail,
  },
  {
    title: 'mail.unfollow',
    icon: 'track_changes',
    isOffered: ({ traced }) => traced === '1',
    run: unfollowMail,
  },
  {
    title: 'mail.set_read',
    icon: 'mark_email_read',
    isOffered: ({ read }) => !read,
    run: (mail) => setReadStatus(mail, true),
  },
  {
    title: 'mail.set_unread',
    icon: 'mark_email_unread',
    isOffered: ({ read }) => !!read,
    run: (mail) => setReadStatus(mail, false),
  },
  {
    title: 'mail.set_up_reply_free',
    icon: 'comments_disabled',
    isOffered: (mail) => isReceived(mail) && mail.replied !== '2',
    run: (mail) => setReplyStatus(mail, '2'),
  },
  {
    title: 'mail.cancel_free_reply',
    icon: 'comment',
    isOffered: (mail) => isReceived(mail) && mail.replied === '2',
    // Goes back to "0" whatever the status was before it became "2".
    run: (mail) => setReplyStatus(mail, '0'),
  },
  {
    title: 'mail.top',
    icon: 'push_pin',
    isOffered: (mail) => !isPinned(mail),
    // -1 pins and 0 unpins; pinMail's type admits no other number.
    run: (mail) => pinMail(mail, -1),
  },
  { title: 'mail.unpin', icon: 'push_pin', isOffered: isPinned, run: (mail) => pinMail(mail, 0) },
  {
    title: 'mail.add_blacklist',
    detail: 'mail.address',
    icon: 'block',
    // A blank address would leave nothing to block. The same goes for the subject below.
    isOffered: (mail) => isReceived(mail) && !!mail.from_addr?.trim(),
    run: (mail, onListChanged) => blockMail(mail, 'sender', onListChanged),
  },
  {
    title: 'mail.add_blacklist',
    detail: 'mail.subject',
    icon: 'block',
    isOffered: ({ subject }) => !!subject?.trim(),
    run: (mail, onListChanged) => blockMail(mail, 'subject', onListChanged),
  },
  {
    title: 'mail.add_as_new_customer',
    icon: 'person_add',
    // Else he would fill in a form that nobody takes from him.
    isOffered: (mail) => !hasCustomer(mail) && !!customerModule()?.canAdd,
    run: addAsCustomer,
  },
  {
    title: 'mail.add_as_new_contact',
    icon: 'contact_mail',
    // Asks for the customer module but not for canAdd, so a user who may not add customers can
    // still be offered this.
    isOffered: (mail) => !hasCustomer(mail) && !!customerModule(),
    run: addAsContact,
  },
  { title: 'mail.view_customers', icon: 'contacts', isOffered: hasCustomer, run: viewCustomer },
  { title: 'mail.update_owning_customers', icon: 'sync', run: updateOwningCustomer },
  {
    title: 'mail.send',
    icon: 'send',
    isOffered: isUnsent,
    // The list is told only when sendStoredMail answers something truthy; a mail that wasn't sent
    // stays where it is.
    run: async (mail, onListChanged) => (await sendStoredMail(mail)) && onListChanged(),
  },
  {
    title: 'mail.send_by_server',
    icon: 'cloud_upload',
    isOffered: isUnsent,
    run: sendStoredMailByServer,
  },
  {
    title: 'mail.merge',
    icon: 'merge_type',
    // Needs both the right and the inbox: a mail that is already filed elsewhere isn't offered
    // this.
    isOffered: (mail) => isInInbox(mail) && hasUserRight(MERGE),
    run: mergeMail,
  },
  {
    title: 'public.edit',
    icon: 'edit',
    isOffered: mayEditMail,
    run: async (mail, onListChanged) => (await editMail(mail)) && onListChanged(),
  },
  {
    title: 'public.delete',
    icon: 'delete',
    isOffered: (_, { from }) => from === 'view',
    // The answer is also true for a mail that has turned out to be a colleague's, so the list is
    // told then as well.
    run: async (mail, onListChanged) => (await confirmAndDeleteMail(mail)) && onListChanged(),
  },
  {
    title: 'mail.online_translation',
    icon: 'translate',
    run: (mail) => pages.push('/mail/translation', mail),
  },
]

/** Offers all that can be done with a mail as it stands now. What an action changes shows in the mail itself. */
export function showMailActionSheet(mail: MailRecord, context: ActionContext) {
  // The conditions are checked once, here; an open sheet doesn't follow later changes of the mail.
  // An entry with a detail gets a caption of two lines, the second in brackets.
  return showActionGrid(
    mailActions
      .filter(({ isOffered }) => isOffered?.(mail, context) ?? true)
      .map(({ title, detail, icon, image, run }) => ({
        title: translateKey(title) + (detail ? `\n(${translateKey(detail)})` : ''),
        icon,
        ...(image && { image }),
        dangerous: title === 'public.delete',
        // The async wrapper turns an error thrown at once into a rejected promise, so tryOperation
        // meets both kinds alike. A context without onMailChanged is fine, since then() accepts
        // undefined.
        action: () =>
          void tryOperation(async () => run(mail, context.onListChanged)).then(
            context.onMailChanged,
          ),
      })),
  )
}
