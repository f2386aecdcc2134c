import type { UserSession } from '@/core/session'
import { logMessage } from '@/core/log'
import { RequestError } from '@/core/requests'
import { translateKey, withCaption } from '@/core/translations'
import { getFileExtension } from '@/core/transfers/file-names'
import { uploadFile } from '@/core/transfers/uploads'
import { showWarningToast } from '@/ui/overlay'
import type { Job } from '@/ui/overlay/job'
import type { SmtpAccount } from '../accounts/accounts'
import type { OutgoingFile, OutgoingMailMessage } from '../mime/write-mail'
import { mailAttachmentToMap } from '../record/mail-attachment'
import {
  approval,
  boxIds,
  mailRecordToMap,
  newMailRecord,
  type MailRecord,
} from '../record/mail-record'
import { addressMessage } from './build-message'
import { findMailByBody } from './find-mail'
import { agreeToLack, collectInlinePictures } from './inline-pictures'
import { ATTACHMENT_KIND, BODY_KIND } from '../record/server-files'

/** In the order of their numbers on the wire. */
export const composeTypes = ['ctNew', 'ctReply', 'ctTransit', 'ctEdit'] as const
export type ComposeType = (typeof composeTypes)[number]

/** What a user has written. */
export interface ComposedMail {
  composeType: ComposeType
  /** The mail that is answered, forwarded or written anew. */
  sourceMailId?: number
  /** The stored mail that is being edited. */
  existing?: MailRecord
  account: SmtpAccount
  /** Lists of addresses, joined by ";". */
  to: string
  cc?: string
  bcc?: string
  subject: string
  /** An HTML document. */
  body: string
  files: readonly File[]
  note?: string
  innerOperator?: string
  /** Whose mail it is, unless the stored one knows that. */
  customerId?: number | null | undefined
  contactId?: number | null | undefined
  handleAtServer?: boolean
  followUpDate?: Date
}

export interface SavedMail {
  mail: MailRecord
  message: OutgoingMailMessage
  account: SmtpAccount
  /** Who must approve the mail before it may leave; undefined: nobody. */
  approver: string | undefined
}

/** Who must approve a mail. */
export type FindApprover = (
  mail: MailRecord,
  message: OutgoingMailMessage,
) => Promise<{ reviewer: string; reviewer_name: string } | undefined>

export interface SaveOptions {
  findApprover?: FindApprover | undefined
  /** Is told how far the files are, and can be cancelled until the mail is stored. */
  job?: Job | undefined
  /** From now on the server may have stored it, whether or not it answers. */
  onStoring?: ((body: string) => Promise<unknown>) | undefined
}

/** Stores a mail on the server, ready to be sent. A failure leaves an existing mail as it was. */
export async function saveComposedMail(
  session: UserSession,
  composed: ComposedMail,
  { findApprover, job, onStoring }: SaveOptions = {},
): Promise<SavedMail> {
  const { account, existing, files } = composed
  const mail = fillRecord(composed)
  const message = addressMessage(mail, account)
  const { html, pictures, unreachable } = await collectInlinePictures(composed.body, {
    signal: job?.signal,
    // Only what is to leave needs somebody's approval.
    isDraft: !findApprover,
  })
  job?.signal.throwIfAborted()
  message.html = html
  message.attachments = [...files.map((file) => ({ name: file.name, content: file })), ...pictures]

  const rule = await findApprover?.(mail, message)
  if (rule) {
    mail.approve_status = approval.waiting
    mail.approve_op_code = rule.reviewer
    // The server would send it at once.
    mail.handle_at_server = false
    if (mail.group_id === boxIds.drafts) mail.group_id = boxIds.toBeSent
  } else if (findApprover || !existing || existing.approve_status === approval.passed) {
    // Nobody has approved what it says now.
    mail.approve_status = approval.none
  }

  const { attachments, lost } = await uploadAttachments(message.attachments, job)
  const page = new File([html], mail.file_guid ?? '')
  const body = await upload(page, BODY_KIND, { signal: job?.signal })
  // Had the whole server been silent, the body wouldn't have got there either.
  await agreeToLack([...unreachable, ...lost])
  job?.commit()
  mail.file_guid = body.guid
  mail.file_size = body.size
  await onStoring?.(body.guid)
  const answer = await session.writeData(existing ? 'mail/edit' : 'mail/add', {
    data: { mail: mailRecordToMap(mail), attachments: attachments.map(mailAttachmentToMap) },
  })
  mail.id =
    Number(answer?.id) || mail.id || ((await findMailByBody(session, body.guid))?.id ?? null)
  if (!mail.id) throw new Error(translateKey('common.request_exception'))
  return { mail, message, account, approver: rule?.reviewer_name }
}

function fillRecord(composed: ComposedMail): MailRecord {
  const { account, existing, followUpDate, sourceMailId } = composed
  const base = existing ?? newMailRecord()
  return {
    ...base,
    ...(sourceMailId && { [originField[composed.composeType]]: sourceMailId }),
    // From now on its attachments are its own, whoever had them before.
    ...(existing && { origin_id: 0 }),
    in_out: base.in_out ?? '1',
    subject: composed.subject,
    to_addr: composed.to,
    cc_addr: composed.cc ?? '',
    bcc_addr: composed.bcc ?? '',
    note_content: composed.note ?? '',
    // Whoever sends it later, from a draft or after its approval, files it there. Servers may say 0 for none.
    cust_id: base.cust_id || composed.customerId || null,
    contact_id: base.contact_id || composed.contactId || null,
    handle_at_server: composed.handleAtServer ?? false,
    from_type: base.from_type ?? 0,
    approve_level: base.approve_level ?? 0,
    priority: base.priority ?? 3,
    group_id: base.group_id ?? boxIds.drafts,
    approve_status: base.approve_status ?? '0',
    content_type: '0',
    charset: 'utf-8',
    attached: composed.files.length ? '1' : '0',
    traced: followUpDate ? '1' : '0',
    trace_date: followUpDate ?? null,
    // A received mail keeps its sender, and the colleague under whom it is filed, whoever edits it.
    ...(base.in_out !== '0' && {
      inner_op_code: composed.innerOperator ?? '',
      from_addr: account.from_name
        ? `${account.from_name} <${account.email_addr}>`
        : account.email_addr,
      account: account.email_addr,
      reply_addr: account.reply_addr,
      sent: '0',
      sent_at: new Date(),
    }),
  }
}

const originField = {
  ctNew: 'origin_id',
  ctReply: 're_origin_id',
  ctTransit: 'dist_origin_id',
  ctEdit: 'origin_id',
} as const

/** All at once; what each has sent counts for all of them. `lost` names pictures that another try may bring there. */
async function uploadAttachments(files: readonly OutgoingFile[], job?: Job) {
  const lost: string[] = []
  const size = files.reduce((sum, { content }) => sum + content.size, 0)
  const sent = new Map<OutgoingFile, number>()
  const attachments = await Promise.all(
    files.map(async (file) => {
      const { name, content, contentId } = file
      const { type } = content
      const uploading = upload(new File([content], name, { type }), ATTACHMENT_KIND, {
        signal: job?.signal,
        onProgress(part, total) {
          sent.set(file, (part / total) * content.size)
          job?.showProgress([...sent.values()].reduce((sum, value) => sum + value, 0) / size)
        },
      })
      const uploaded = await (contentId
        ? uploading.catch(async (error: unknown) => {
            job?.signal.throwIfAborted()
            if (error instanceof RequestError && error.isLost) lost.push(name)
            else await leaveOut(name, error)
          })
        : uploading)
      if (!uploaded) return []
      return {
        id: null,
        mail_id: null,
        is_atta: contentId ? '0' : '1',
        is_image: contentId !== undefined,
        name: uploaded.name,
        size: uploaded.size,
        content_id: contentId ?? null,
        guid: uploaded.guid,
        mime_type: getFileExtension(name),
        url: null,
      }
    }),
  )
  return { attachments: attachments.flat(), lost }
}

/** A picture of the body that the server doesn't take, or fails at, is no reason to keep back the mail. */
async function leaveOut(name: string, error: unknown) {
  await logMessage(withCaption('public.image_upload_failed', name), `${error}`)
  showWarningToast(translateKey('public.image_upload_failed'))
}

async function upload(file: File, kind: number, options?: Parameters<typeof uploadFile>[2]) {
  const uploaded = await uploadFile(file, kind, options)
  // The mail names its files by their guids.
  if (!uploaded?.guid) throw new Error(`${translateKey('common.request_exception')}: ${file.name}`)
  return uploaded
}
