import { randomUUID } from 'node:crypto'
import { existing } from '../calls.ts'
import { manages, users, type User } from '../data/users.ts'
import type { Account } from '../account.ts'
import type { StoredFile } from '../stored-file.ts'
import { formatDateTime, textOfHtml } from '../texts.ts'
import { findReceiveAccount, receiveAccountsOf } from './accounts.ts'
import type { Contacts } from './contacts.ts'
import type { MailServer } from './mail-server.ts'
import { firstMailsOf } from './mailboxes.ts'
import { readMail, type ReceivedFile, type ReceivedMail } from './read-mail.ts'

/** A mail as the wire has it; what it lacks is null. */
export interface MailRow extends Record<string, unknown> {
  id: number
  op_code: string
  file_guid: string
  group_id: number
}

export type AttachmentRow = Record<string, unknown> & { guid: string; name: string }

/** The kinds under which the app uploads: what it received, bodies, and what comes along. */
const receivedKind = '-200'
const bodyKind = '200'
const attachmentKind = '201'

/** The box of the deleted mails; what is gone for good lies below. */
const deleted = -4

/** So many of the newest mails are still to be received when the company's day begins. */
const waiting = 20
/** Older ones have been filed under their customers. */
const unfiled = 60

interface TakingIn {
  isOld: boolean
  findContact?: ReturnType<Contacts['rememberingFind']>
}

/** The mails that the company keeps, and which of those on the mail servers it has. */
export class MailArchive {
  /** Where the accounts are; undefined: no mail server runs. */
  server: Pick<MailServer, 'host' | 'ports'> | undefined
  /** The colleagues to whom a written mail goes, too. */
  readonly transits = new Map<number, readonly string[]>()
  private readonly mails = new Map<number, MailRow>()
  private readonly attachments = new Map<number, AttachmentRow[]>()
  private readonly received = new Set<string>()
  private readonly opened = new Map<string, Promise<void>>()
  private lastWork: Promise<unknown> = Promise.resolve()
  private nextId = 1

  constructor(
    private readonly files: Map<string, StoredFile>,
    private readonly contacts: Contacts,
  ) {}

  /** The mails of a user, the newest first. */
  async mailsOf(user: User): Promise<MailRow[]> {
    const mails = await this.seenBy(user)
    return mails.filter(({ op_code }) => op_code === user.code)
  }

  /** The mails of all that wait for the user's approval, the newest first. */
  async waitingFor(user: User) {
    const mails = await this.seenBy(user)
    return mails.filter((mail) => mail.approve_op_code === user.code && mail.approve_status === '1')
  }

  /** What a user finds: his mails and, as far as they have been opened, those of whom he manages, the newest first. */
  async seenBy(user: User): Promise<MailRow[]> {
    await this.open(user)
    const isSeen = seenBy(user)
    return [...this.mails.values()].filter(isSeen).toSorted(newestFirst)
  }

  /** Also refuses a mail that the user may not see. */
  async find(id: number, { user }: Account) {
    await this.open(user)
    const mail = this.mails.get(id)
    return existing(mail && seenBy(user)(mail) && mail, `邮件 ${id}`, `mail ${id}`)
  }

  findAny(id: number) {
    return this.mails.get(id)
  }

  attachmentsOf(id: number): readonly AttachmentRow[] {
    return this.attachments.get(id) ?? []
  }

  async hasReceived(accountId: number, uid: string) {
    const owner = findReceiveAccount(accountId)
    if (owner) await this.open(owner.user)
    return this.received.has(`${accountId}|${uid}`)
  }

  remember(accountId: number, uid: string) {
    this.received.add(`${accountId}|${uid}`)
  }

  /** Keeps a written mail; its body and files have been uploaded before. */
  save(
    user: User,
    mail: Record<string, unknown>,
    attachments: AttachmentRow[],
    id = this.nextId++,
  ) {
    const created_at = formatDateTime(new Date())
    const op_code = this.mails.get(id)?.op_code ?? user.code
    // Whoever wrote it has read it.
    const read = mail.in_out === '1' ? '1' : mail.read
    // A received mail that is changed came when it came.
    const received_at = mail.in_out === '0' ? mail.received_at : created_at
    const customer = this.contacts.findCustomer(mail.cust_id)
    const row = { ...mail, ...customer, id, op_code, read, created_at, received_at }
    this.mails.set(id, row as unknown as MailRow)
    this.attachments.set(
      id,
      attachments.map((file, index) => ({
        ...file,
        id: id * 1000 + index,
        mail_id: id,
        url: `/file/download/${attachmentKind}/${file.guid}`,
      })),
    )
    return id
  }

  /** The first time it only goes to the deleted ones. */
  remove(id: number) {
    const mail = this.mails.get(id)
    if (!mail || mail.group_id <= deleted) this.mails.delete(id)
    else mail.group_id = deleted
  }

  /** Marks a written mail that has left. The colleagues who get it, too, find it once, however often that is told. */
  markSent(mail: MailRow, colleagues = this.transits.get(mail.id) ?? []) {
    const isNews = mail.sent !== '1'
    Object.assign(mail, { group_id: -2, sent: '1', read: '1' })
    if (isNews) for (const code of colleagues) this.passOn(mail, code)
  }

  /** Gives a colleague a mail of his own, with the same files. */
  passOn(mail: MailRow, colleague: string) {
    const id = this.nextId++
    const state = { group_id: 0, read: '0', replied: '0', in_out: '0', inner_op_code: mail.op_code }
    this.mails.set(id, { ...mail, ...state, id, op_code: colleague })
    this.attachments.set(
      id,
      this.attachmentsOf(mail.id).map((file) => ({ ...file, mail_id: id })),
    )
  }

  /** The text of a mail's body, its own pictures with the addresses at which they are found here. */
  bodyOf({ id, file_guid }: MailRow) {
    const body = this.files.get(file_guid)?.content.toString() ?? ''
    return body.replaceAll(/\bcid:([^"'\s>]+)/g, (text, contentId) => {
      const picture = this.attachmentsOf(id).find((file) => file.content_id === contentId)
      return picture ? `${picture.url}` : text
    })
  }

  /** Has the mails of a user at hand: those of the first day, and what the app has handed over since. */
  private async open(user: User) {
    const opened = this.opened.get(user.code) ?? this.takeInFirstMails(user)
    this.opened.set(user.code, opened)
    await opened
    this.lastWork = this.lastWork.then(() => this.takeInUploads())
    await this.lastWork
  }

  private async takeInFirstMails(user: User) {
    const findContact = this.contacts.rememberingFind()
    for (const { id, email_addr } of receiveAccountsOf(user)) {
      const mails = (await firstMailsOf(email_addr)).slice(0, -waiting)
      for (const [index, { uid, content }] of mails.entries()) {
        this.remember(id, uid)
        const isOld = index < mails.length - unfiled
        this.takeIn(user, email_addr, await readMail(content), { isOld, findContact })
      }
    }
  }

  /** A mail that comes a second time, because the app never heard that it had arrived, is not kept again. */
  private async takeInUploads() {
    for (const file of this.files.values()) {
      if (file.kind !== receivedKind) continue
      this.files.delete(file.guid)
      const accountId = Number.parseInt(file.name, 10)
      const owner = findReceiveAccount(accountId)
      const uid = file.note?.split('&&')[0] ?? ''
      if (!owner || this.received.has(`${accountId}|${uid}`)) continue
      if (uid) this.remember(accountId, uid)
      this.takeIn(owner.user, owner.address, await readMail(file.content), { isOld: false })
    }
  }

  private takeIn(
    user: User,
    account: string,
    mail: ReceivedMail,
    { isOld, findContact = this.contacts.rememberingFind() }: TakingIn,
  ) {
    const id = this.nextId++
    const body = this.keepFile(bodyKind, `${id}.html`, Buffer.from(mail.html || mail.text))
    const contact = findContact(mail.from?.address)
    const date = formatDateTime(mail.date ?? new Date())
    this.mails.set(id, {
      id,
      in_out: '0',
      op_code: user.code,
      account,
      subject: mail.subject,
      from_addr: writeAddresses([mail.from]),
      reply_addr: writeAddresses(mail.replyTo),
      to_addr: writeAddresses(mail.to),
      cc_addr: writeAddresses(mail.cc),
      inner_op_code: users.find(({ email }) => email === mail.from?.address)?.code ?? '',
      message_id: mail.messageId,
      received_at: date,
      sent_at: date,
      created_at: formatDateTime(new Date()),
      charset: 'utf-8',
      content_type: mail.html ? '0' : '1',
      has_content: true,
      body_brief: briefOf(mail.text || textOfHtml(mail.html)),
      file_guid: body.guid,
      file_size: body.content.length,
      attached: mail.files.some(({ contentId }) => !contentId) ? '1' : '0',
      read: isOld ? '1' : '0',
      sent: '0',
      traced: '0',
      replied: '0',
      approve_status: '0',
      priority: 3,
      sort_id: 0,
      ...contact,
      group_id: isOld && contact ? contact.cust_id : 0,
    })
    this.attachments.set(
      id,
      mail.files.map((file, index) => this.keepAttachment(id, index, file)),
    )
  }

  private keepAttachment(mail_id: number, index: number, file: ReceivedFile): AttachmentRow {
    const { guid } = this.keepFile(attachmentKind, file.name, file.content)
    return {
      id: mail_id * 1000 + index,
      mail_id,
      is_atta: file.contentId ? '0' : '1',
      is_image: Boolean(file.contentId),
      name: file.name,
      size: file.content.length,
      content_id: file.contentId,
      guid,
      mime_type: file.name.slice(file.name.lastIndexOf('.')),
      url: `/file/download/${attachmentKind}/${guid}`,
    }
  }

  private keepFile(kind: string, name: string, content: Buffer) {
    const type = name.endsWith('.svg') ? 'image/svg+xml' : 'application/octet-stream'
    const file = { guid: randomUUID(), kind, name, type, content }
    this.files.set(file.guid, file)
    return file
  }
}

/** Dates are texts that sort like the times they stand for. */
function newestFirst(a: MailRow, b: MailRow) {
  const [one, other] = [`${a.received_at}`, `${b.received_at}`]
  if (one === other) return 0
  return one < other ? 1 : -1
}

/** His own mails, those of whom he manages, and what waits for him. */
function seenBy(user: User) {
  const owners = users.filter((other) => other === user || manages(user, other))
  const codes = new Set(owners.map(({ code }) => code))
  return ({ op_code, approve_op_code }: MailRow) =>
    codes.has(op_code) || approve_op_code === user.code
}

const longestBrief = 120

/** What a list shows of the text. */
function briefOf(text: string) {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > longestBrief ? `${line.slice(0, longestBrief - 1).trimEnd()}…` : line
}

type Address = NonNullable<ReceivedMail['from']> | undefined

function writeAddresses(addresses: Address[] = []) {
  return addresses
    .flatMap((entry) => entry?.group ?? (entry ? [entry] : []))
    .map(({ name, address }) => (name ? `"${name.replaceAll('"', '')}" <${address}>` : address))
    .join(';')
}
