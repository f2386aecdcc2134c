/*
 * Saves, sends, reads and deletes single mails, and tells the client which accounts and rules to
 * use. A mail is written in two steps: its body and files are uploaded to the store first, and the
 * saved mail then refers to them by guid. After that it leaves in one of two ways. Either the
 * server sends it through sendMail, or the client sends it and reports back with mail/send-result.
 * Both ways end in archive.markSent, so what has to happen after sending belongs there.
 */
import { createTransport } from 'nodemailer'
import { call, existing, Refusal, type Area } from '../calls.ts'
import { mailRules } from '../data/mail-rules.ts'
import { users } from '../data/users.ts'
import { receiveAccountsOf, smtpAccountsOf } from '../mail/accounts.ts'
import type { AttachmentRow, MailRow } from '../mail/archive.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'
import { escapeHtml } from '../texts.ts'

export default (store: Store): Area => {
  const archive = store.mail

  /** The user himself, unless another one is asked for. */
  const userOf = (code: string | null | undefined, { user }: Account) =>
    users.find((other) => other.code.toLowerCase() === code?.toLowerCase()) ?? user

  const saveMail = { mail: 'map', attachments: 'maps' } as const

  // The order matters: the mail is marked as sent only after the mail server has taken it. If
  // sendMail fails, the error reaches the caller and the mark is not set.
  const sendByServer = async (id: number, account: Account) => {
    const mail = await archive.find(id, account)
    await sendMail(store, mail, account)
    archive.markSent(mail)
  }

  // Serves both new and edited mails; only mail/edit passes a known number.
  const save = async (
    {
      mail,
      attachments,
    }: { mail: Record<string, unknown>; attachments: Record<string, unknown>[] },
    account: Account,
    known?: number,
  ) => {
    const files = attachmentsIn(attachments)
    // checkBody runs before archive.save is entered, so a mail without an uploaded body is refused
    // and leaves no trace in the archive.
    const id = archive.save(account.user, checkBody(store, mail), files, known)
    // Saved first, because sendByServer looks the mail up by its number. If sending fails, the
    // call fails too, but the mail has been saved.
    if (mail.handle_at_server) await sendByServer(id, account)
    return { id }
  }

  return {
    'mail/get-pop3': call({ op_code: 'text?' }, ({ body, account }) =>
      receiveAccountsOf(userOf(body.op_code, account), archive.server),
    ),
    'mail/get-smtp': call({ op_code: 'text?' }, ({ body, account }) =>
      smtpAccountsOf(userOf(body.op_code, account), archive.server),
    ),
    'mail/get-control-set': call({}, () => mailRules),

    'mail/check-receive-plugin': call({}, () => true),
    'mail/check-uid': call({ pop_id: 'integer', uid: 'text' }, ({ body }) =>
      archive.hasReceived(body.pop_id, body.uid),
    ),
    'mail/save-uid': call({ pop_id: 'integer', uid: 'text', date: 'text' }, async ({ body }) => {
      // Takes in what has been uploaded first.
      await archive.hasReceived(body.pop_id, body.uid)
      archive.remember(body.pop_id, body.uid)
    }),

    'mail/send-check': call(
      {
        email: 'text?',
        send_limit: 'integer?',
        cust_type_range: 'integer?',
        send_exists_cust: 'text?',
        exists_cust_check_type: 'integer?',
      },
      ({ body, account: { user } }) =>
        (body.email ?? '').split(',').flatMap((email) => {
          // Colleagues may always be written to. Of the rest, an unknown address gives check_type
          // 1, and a contact in another user's care gives 2, but only with a send_limit of 1. So a
          // colleague, an unknown address and such a contact give two entries under that limit. An
          // empty list means that there is nothing to object to.
          if (users.some((other) => other.email === email)) return []
          const contact = store.contacts.find(email)
          if (!contact) return [{ email, check_type: 1 }]
          const isForeign = body.send_limit === 1 && contact.cust_op_code !== user.code
          return isForeign ? [{ email, check_type: 2 }] : []
        }),
    ),

    'mail/get': call({ id: 'integer' }, async ({ body, account }) => ({
      mail: await archive.find(body.id, account),
    })),
    'mail/get-attachments': call(
      { mail_id: 'integer', include_image: 'flag?' },
      async ({ body, account }) => {
        const { id } = await archive.find(body.mail_id, account)
        // Pictures are left out unless they are asked for.
        return archive.attachmentsOf(id).filter((file) => body.include_image || !file.is_image)
      },
    ),
    'mail/add': call(saveMail, ({ body, account }) => save(body, account)),
    'mail/edit': call(saveMail, async ({ body, account }) => {
      // The number is part of the mail that the client sends. It is looked up for this account
      // before save gets to write under it.
      const { id } = await archive.find(Number(body.mail.id), account)
      return save(body, account, id)
    }),
    'mail/delete': call({ id: 'integer' }, async ({ body, account }) => {
      archive.remove((await archive.find(body.id, account)).id)
    }),

    'mail/get-merge-rule': call({ email: 'text?', merge_to_child: 'flag' }, ({ body }) => {
      const addresses = (body.email ?? '').split(',')
      // The first address that belongs to a contact decides, in the order of the request; further
      // matches are ignored.
      const contact = addresses.map((address) => store.contacts.find(address)).find(Boolean)
      if (!contact) return null
      const { cust_id, contact_id, cust_op_code } = contact
      return { id: cust_id, cust_id, link_id: contact_id, inner_op_code: cust_op_code }
    }),
    'mail/send-result': call(
      {
        mail_id: 'integer',
        mail_type: 'integer',
        origin_id: 'integer?',
        customer_id: 'integer?',
        contact_id: 'integer?',
        grouping: 'flag?',
        inner_opcode: 'text?',
        opcode: 'text',
        transit_opcode: 'text?',
      },
      async ({ body, account }) => {
        const mail = await archive.find(body.mail_id, account)
        const filed = { cust_id: body.customer_id ?? null, contact_id: body.contact_id ?? null }
        // The contact's own data is assigned last, so it wins over the numbers in the request.
        // Where no contact is named, the null from filed replaces an older value.
        Object.assign(mail, filed, store.contacts.findById(body.contact_id ?? 0))
        // 'A,,B' becomes the codes A and B. Without the field markSent gets undefined, which
        // differs from the empty list that an empty text gives.
        archive.markSent(mail, body.transit_opcode?.split(',').filter(Boolean))
        // The mail that was answered or forwarded. Type 1 marks it as replied and type 2 as
        // forwarded; other types, or an origin that isn't found, leave no mark.
        const origin = archive.findAny(body.origin_id ?? 0)
        if (origin && body.mail_type === 1) origin.replied = '1'
        if (origin && body.mail_type === 2) origin.forwarded = '1'
      },
    ),
    'mail/send-by-server': call({ mail_id: 'integer' }, ({ body, account }) =>
      sendByServer(body.mail_id, account),
    ),

    '/email/view/*': {
      method: 'GET',
      answer({ path }) {
        const id = Number(path.split('/').at(-1))
        const mail = existing(archive.findAny(id), `邮件 ${id}`, `mail ${id}`)
        const body = archive.bodyOf(mail)
        // Plain text is escaped so that a '<' in it shows as a character and doesn't start a tag,
        // and the pre element keeps its line breaks.
        const content = mail.content_type === '1' ? `<pre>${escapeHtml(body)}</pre>` : body
        return { type: 'text/html; charset=utf-8', content }
      },
    },
  }
}

/**
 * The guid must lead to an uploaded file of the kind '200'; a file of another kind is refused as
 * well. The same mail comes back, so that the check can stand right in the call of archive.save.
 */
function checkBody(store: Store, mail: Record<string, unknown>) {
  if (store.files.get(`${mail.file_guid}`)?.kind === '200') return mail
  throw new Refusal(400, {
    zh: '邮件正文尚未上传',
    en: 'The body of the mail has not been uploaded',
  })
}

/**
 * All other values of an attachment are taken over as they came; guid and name are made into text,
 * which the lookup of the files and sendMail rely on.
 */
const attachmentsIn = (files: Record<string, unknown>[]): AttachmentRow[] =>
  files.map((file) => ({ ...file, guid: `${file.guid}`, name: `${file.name}` }))

async function sendMail({ mail: archive, files }: Store, mail: MailRow, { user }: Account) {
  const [account] = smtpAccountsOf(user, archive.server)
  // Addresses are separated by semicolons here: 'a;b;' gives a and b, and a field that is null
  // gives an empty list.
  const list = (name: string) => `${mail[name] ?? ''}`.split(';').filter(Boolean)
  // Body and attachments are read from the store by their guid. The password is kept in Base64 and
  // decoded here, as the transport needs it in plain form. An attachment with a content_id gets a
  // cid, by which the HTML can show it as a picture within the text. The call is awaited so that a
  // failure gets back to sendByServer.
  await createTransport({
    host: account?.server,
    port: account?.port,
    auth: { user: user.email, pass: Buffer.from(`${account?.password}`, 'base64').toString() },
  }).sendMail({
    from: `${mail.from_addr}`,
    to: list('to_addr'),
    cc: list('cc_addr'),
    bcc: list('bcc_addr'),
    subject: `${mail.subject}`,
    html: files.get(mail.file_guid)?.content.toString(),
    attachments: archive.attachmentsOf(mail.id).map(({ name, guid, content_id }) => ({
      filename: name,
      content: files.get(guid)?.content,
      ...(content_id ? { cid: `${content_id}` } : {}),
    })),
  })
}
