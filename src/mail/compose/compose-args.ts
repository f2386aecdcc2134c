import { translateKey } from '@/core/translations'
import { dismissLoading, showWarningToast } from '@/ui/overlay'
import { waitForResult } from '@/ui/overlay/run-operation'
import { pages } from '@/ui/page-stack/pages'
import type { PickOption } from '@/ui/sheets'
import { refreshMail } from '../record/fetch-mail'
import type { MailRecord } from '../record/mail-record'
import type { ComposeType } from '../send/save-mail'

/** What "/mail/compose" can be opened with; without anything it begins a new mail. */
export interface MailComposeArgs {
  type?: ComposeType
  /** Lists of addresses. */
  to?: string
  cc?: string
  bcc?: string
  /** Those of them whose addresses the user may not see. */
  secret?: string
  subject?: string
  /** What the mail begins with, or the quoted mail of an answer. */
  body?: string
  note?: string
  /** The colleagues who get it within the company. */
  colleagues?: readonly PickOption[]
  files?: readonly File[]
  /** The names of further ones that the device has lost. */
  missing?: readonly string[]
  /** The mail that is answered or passed on. */
  mail_id?: number | null | undefined
  /** The mail whose attachments it takes along. */
  attachments_of?: MailRecord
  /** Whose data templates are filled with. */
  customer_id?: number | null | undefined
  contact_id?: number | null | undefined
  /** The product that the mail is about; how it is described, the user chooses. */
  spec_id?: number | undefined
  /** The stored mail that is edited. */
  existing?: MailRecord | undefined
  /** The body with which it has been handed to the server without an answer. */
  handedOver?: string
  /** The address that it was to leave from. */
  account?: string | undefined
  /** Names a mail that was written before and not finished: nothing is added to its text. */
  draft?: string
}

/** Told to the lists below: the user may look there for what he has just written. */
export class MailWritten {
  constructor(readonly id: number) {}
}

/** Lets the user change a stored mail as it is now; answers whether it has left its box. */
export async function editMail(existing: MailRecord) {
  const { group_id } = existing
  // Its text is fetched anyway, and must not come under the subject of an older one.
  const isThere = await waitForResult(() => refreshMail(existing).then(() => true))
  if (!isThere) return false
  if (existing.group_id !== group_id) {
    // There it has to stay for that.
    showWarningToast(translateKey('mail.changed_meanwhile'))
    return false
  }
  // Whoever was asked to look at it again does so now.
  dismissLoading({ kind: 'warning' })
  const args: MailComposeArgs = {
    type: 'ctEdit',
    to: existing.to_addr ?? '',
    cc: existing.cc_addr ?? '',
    bcc: existing.bcc_addr ?? '',
    subject: existing.subject ?? '',
    note: existing.note_content ?? '',
    customer_id: existing.cust_id,
    contact_id: existing.contact_id,
    existing,
  }
  await pages.push('/mail/compose', args)
  return existing.group_id !== group_id
}
