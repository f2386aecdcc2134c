/*
 * Searches the attachments of mails page by page and offers a sheet of actions for the one that is
 * opened. The rows load together with the mail control set, whose rules decide how senders and
 * recipients are shown. The session and the query are fixed when the rows are created, so later
 * pages belong to the same search as the first.
 */
import { isTrue, textOf, type JsonMap } from '@/core/json'
import { moduleIds } from '@/core/module-ids'
import { currentSession } from '@/core/session'
import type { QueryScheme } from '@/bills/conditions/query-scheme'
import { openLinkedRecord } from '@/bills/registry/module-handlers'
import { queryPage } from '@/ui/lists/list-query'
import { PagedRows } from '@/ui/lists/paged-rows'
import { menuEntry, type ActionMenuEntry } from '@/ui/menus/action-menu'
import { showBottomSheetPanel } from '@/ui/dialogs'
import type { MailControlSet } from '../accounts/control-set'
import { shownPeople } from '../accounts/masking'
import { mailService } from '../mail-service'
import { plainFileName, type MailAttachment } from '../record/mail-attachment'
import AttachmentResultSheet from './AttachmentResultSheet.vue'
import { downloadAttachmentFile, downloadAttachmentAndShare } from './mail-files'

/** An attachment as a search finds it, with what it says of its mail. */
interface FoundAttachment extends MailAttachment {
  received: string
  /**
   * What shownPeople makes of the address under the rules; meant for display, not for writing to.
   * The same holds for the recipients.
   */
  from: string
  to: string
  subject: string
  /** The mail that one reads it in. */
  foundIn: number
}

/**
 * The row has two similar columns: mail_id stays with the attachment, while mailid becomes
 * foundIn. With attaid 12, mail_id 5 and mailid 9, the row key is 12|9 and the sheet opens mail 9.
 * Missing numbers become 0.
 */
function readFoundAttachment(row: JsonMap, rules: MailControlSet | undefined): FoundAttachment {
  const guid = textOf(row.attaguid)
  return {
    id: Number(row.attaid ?? 0),
    mail_id: Number(row.mail_id ?? 0),
    is_atta: textOf(row.isatta),
    is_image: isTrue(row.isimage),
    name: plainFileName(textOf(row.attaname)),
    size: Number(row.attasize ?? 0),
    content_id: null,
    guid,
    mime_type: textOf(row.mimetype),
    url: `/file/download/201/${guid}`,
    received: textOf(row.recdate),
    from: shownPeople(rules, textOf(row.fromaddr)),
    to: shownPeople(rules, textOf(row.toaddr)),
    subject: textOf(row.subject),
    foundIn: Number(row.mailid ?? 0),
  }
}

/** The attachments of all mails that meet the conditions of a search form. */
export function createAttachmentRows(scheme: QueryScheme) {
  // Kept for the pages to come; asking again in query could mix two users' mails after a new
  // sign-in.
  const session = currentSession()
  // Built once, so changes to the form don't reach a list that is partly loaded.
  const query = scheme.buildQuery()
  return new PagedRows<FoundAttachment>({
    // Several mails may hold the same file.
    rowKey: ({ id, foundIn }) => `${id}|${foundIn}`,
    async query(page) {
      // No row can be read before the rules are there, so both are awaited, and the page fails if
      // either does.
      const [rules, rows] = await Promise.all([
        mailService(session).getMailControlSet(),
        queryPage(session, { path: 'mail/query-attachment', data: query }, page),
      ])
      return rows.map((row) => readFoundAttachment(row, rules))
    },
    open: showAttachmentResultSheet,
  })
}

async function showAttachmentResultSheet(attachment: FoundAttachment) {
  // Goes by foundIn and not by mail_id, so it opens the mail that the search named.
  const openMail = () =>
    openLinkedRecord({ module_id: moduleIds.mail, record_id: attachment.foundIn })
  const entries = [
    menuEntry('mail.view_attachments', 'preview', () => downloadAttachmentFile(attachment)),
    menuEntry('mail.check_mail', 'mail', openMail),
    menuEntry('mail.share_attachment', 'share', () => downloadAttachmentAndShare(attachment)),
  ]
  // Answers with the chosen entry, whose action starts only afterwards.
  const chosen = await showBottomSheetPanel<ActionMenuEntry>(AttachmentResultSheet, {
    attachment,
    entries,
  })
  // A sheet closed without a choice runs nothing.
  chosen?.action?.()
}
