/*
 * Builds the HTML block that an answer carries of the earlier mail: sender, receivers, date and
 * subject above its body. Each address entry is parsed and then becomes either a mailto link or,
 * where the rules hide it, the bare name. The body is expected to be HTML already and goes in
 * unchanged.
 */
import { formatDateTimeText } from '@/core/dates'
import type { MailControlSet } from '../accounts/control-set'
import { nameAlone, shownMailAddress } from '../accounts/masking'
import { parseNamedMailAddress, splitMailAddressList, type MailAddress } from '../mime/addresses'
import type { MailRecord } from '../record/mail-record'
import { escapeHtml } from './templates/placeholders'

/** What an answer carries along of the mail that it answers. */
export function buildQuotedMailHtml(
  mail: MailRecord,
  body: string,
  rules: MailControlSet | undefined,
): string {
  const { from_addr, to_addr, sent_at, received_at, subject, in_out, cust_id } = mail
  // What the company hides from the writer must not stand in his own mail.
  const isHidden = (address: string) => shownMailAddress(rules, address, cust_id) !== address
  // Only addresses of the other side are ever masked; those of the own side stay links even if the
  // rules would alter them.
  const write = (entry: string, isOther: boolean) => {
    const person = parseNamedMailAddress(entry)
    return isOther && isHidden(person.address) ? escapeHtml(nameAlone(person)) : writeLink(person)
  }
  // With in_out '0' the sender is the other side. Any other value, null included, makes it the
  // receivers, so exactly one of the two lines can be masked.
  const from = write(from_addr ?? '', in_out === '0')
  const to = splitMailAddressList(to_addr)
    .map((entry) => write(entry, in_out !== '0'))
    .join('; ')
  return `<DIV>&nbsp;</DIV>
<BLOCKQUOTE style="PADDING-LEFT: 5px; MARGIN-LEFT: 5px; BORDER-LEFT: #000000 2px solid">
  <DIV style="FONT-SIZE: 9pt">--------------- Original Message ----------</DIV>
  <DIV style="FONT-SIZE: 9pt"><B>From: </B>${from}; </DIV>
  <DIV style="FONT-SIZE: 9pt"><B>To: </B>${to}; </DIV>
  <DIV style="FONT-SIZE: 9pt"><B>Sent: </B>${formatDateTimeText(sent_at ?? received_at)}</DIV>
  <DIV style="FONT-SIZE: 9pt"><B>Subject: </B>${escapeHtml(subject ?? '')}</DIV><BR>
${body}</BLOCKQUOTE>`
}

function writeLink({ name, address }: MailAddress) {
  // Escaped once here, as both are used in attributes as well as in the visible text.
  const [shownName, shownAddress] = [name, address].map(escapeHtml)
  return `<A title="${shownName}" href="mailto:${shownAddress}">${shownName} &lt;${shownAddress}&gt;</A>`
}
