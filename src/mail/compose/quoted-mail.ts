import { formatDateTimeText } from '@/core/dates'
import { parseNamedMailAddress, splitMailAddressList } from '../mime/addresses'
import type { MailRecord } from '../record/mail-record'
import { escapeHtml } from './templates/placeholders'

/** What an answer carries along of the mail that it answers. */
export function buildQuotedMailHtml(mail: MailRecord, body: string): string {
  const { from_addr, to_addr, sent_at, received_at, subject } = mail
  const to = splitMailAddressList(to_addr).map(writeLink).join('; ')
  return `<DIV>&nbsp;</DIV>
<BLOCKQUOTE style="PADDING-LEFT: 5px; MARGIN-LEFT: 5px; BORDER-LEFT: #000000 2px solid">
  <DIV style="FONT-SIZE: 9pt">--------------- Original Message ----------</DIV>
  <DIV style="FONT-SIZE: 9pt"><B>From: </B>${writeLink(from_addr ?? '')}; </DIV>
  <DIV style="FONT-SIZE: 9pt"><B>To: </B>${to}; </DIV>
  <DIV style="FONT-SIZE: 9pt"><B>Sent: </B>${formatDateTimeText(sent_at ?? received_at)}</DIV>
  <DIV style="FONT-SIZE: 9pt"><B>Subject: </B>${escapeHtml(subject ?? '')}</DIV><BR>
${body}</BLOCKQUOTE>`
}

function writeLink(entry: string) {
  const { name, address } = parseNamedMailAddress(entry)
  const [shownName, shownAddress] = [name, address].map(escapeHtml)
  return `<A title="${shownName}" href="mailto:${shownAddress}">${shownName} &lt;${shownAddress}&gt;</A>`
}
