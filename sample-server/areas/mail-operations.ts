/*
 * Changes mails that the archive already holds: their marks, notes, order, group, owner and
 * customer. Most calls end in change, which looks the mail up for the signed-in account and writes
 * the new values onto it. The batch calls run the single operations one after another. Passing on
 * and sending back for changes reach further, as they also involve other users, through the
 * archive or through a message.
 */
import { call, Refusal, type Area, type Body } from '../calls.ts'
import { distributionRules, mailLabels, mergeRules } from '../data/mail-boxes.ts'
import { messageTypes } from '../data/messages.ts'
import { users } from '../data/users.ts'
import type { MailRow } from '../mail/archive.ts'
import type { Account } from '../account.ts'
import type { Store } from '../store.ts'

const readFields = { mail_id: 'integer', read_status: 'flag' } as const
const noteFields = {
  mail_id: 'integer',
  note_color: 'integer?',
  note: 'text?',
  origin_note: 'text?',
} as const

/** What users do with mails that are there already. */
export default (store: Store): Area => {
  const archive = store.mail
  // The values go straight onto the object that the archive finds, with no separate step to save
  // them. Since find is awaited first, nothing is written when it rejects.
  const change = async (id: number, account: Account, values: Partial<MailRow>) => {
    Object.assign(await archive.find(id, account), values)
  }

  const setRead = (by: Account, { mail_id, read_status }: Body<typeof readFields>) =>
    change(mail_id, by, { read: read_status ? '1' : '0' })

  // Both values are always written: a request without a note empties the old one, and one without
  // a colour takes the old colour away.
  const setNote = (by: Account, { mail_id, note, note_color }: Body<typeof noteFields>) =>
    change(mail_id, by, { note_content: note ?? '', note_color })

  // Goes through the users and not through the codes. A code that is named twice therefore counts
  // once, and a code that no user has is passed over in silence.
  const passOn = (mail: MailRow, codes: string[]) => {
    for (const { code } of users.filter((user) => codes.includes(user.code)))
      archive.passOn(mail, code)
  }

  return {
    'mail/subject-notes': call({}, () => mailLabels),
    'mail/read-status': call(readFields, ({ body, account }) => setRead(account, body)),
    'mail/batch-read-status': call({ mails: [readFields] }, async ({ body, account }) => {
      // One at a time and in the order given, so the last entry wins if a mail is named twice. If
      // one fails, those before it stay changed.
      for (const mail of body.mails) await setRead(account, mail)
    }),
    'mail/note': call(noteFields, ({ body, account }) => setNote(account, body)),
    'mail/batch-note': call({ mails: [noteFields] }, async ({ body, account }) => {
      for (const mail of body.mails) await setNote(account, mail)
    }),
    'mail/batch-delete': call({ id: 'integers' }, async ({ body, account }) => {
      // All mails are looked up before the first is removed. If find rejects for a single one, the
      // whole call fails and nothing has been deleted.
      const mails = await Promise.all(body.id.map((id) => archive.find(id, account)))
      for (const { id } of mails) archive.remove(id)
    }),

    'mail/sort-order': call({ mail_id: 'integer', sort_order: 'integer' }, ({ body, account }) =>
      change(body.mail_id, account, { sort_id: body.sort_order }),
    ),
    'mail/reply-status': call({ mail_id: 'integer', reply_status: 'text' }, ({ body, account }) =>
      change(body.mail_id, account, { replied: body.reply_status }),
    ),
    'mail/trace-status': call(
      { mail_id: 'integer', trace_status: 'flag', trace_at: 'text?' },
      ({ body: { mail_id, trace_status, trace_at }, account }) =>
        change(mail_id, account, {
          traced: trace_status ? '1' : '0',
          trace_date: trace_at ?? null,
        }),
    ),
    'mail/block': call(
      {
        type: 'integer',
        content: 'text',
        shared: 'flag',
        delete: 'flag?',
        mail_id: 'integer?',
        group_id: 'integer?',
      },
      async ({ body, account }) => {
        if (!body.delete) return
        // The mail is moved to another group here and not removed. If the request names no group,
        // it goes to -4.
        await change(body.mail_id ?? 0, account, { group_id: body.group_id ?? -4 })
      },
    ),

    'mail/review': call(
      { mail_id: 'integer', approve: 'text', comment: 'text?' },
      async ({ body, account }) => {
        const mail = await archive.find(body.mail_id, account)
        // Only the user whose code stands in the mail as its approver may decide, and this is
        // checked before anything is changed.
        if (mail.approve_op_code !== account.user.code) {
          throw new Refusal(403, {
            zh: '这封邮件不由您审批',
            en: 'This mail does not wait for your approval',
          })
        }
        // Every decision is recorded, but only '3' goes on to the steps below, which send the mail
        // back.
        mail.approve_status = body.approve
        if (body.approve !== '3') return
        // It is a draft again, and its writer hears why.
        mail.group_id = -3
        // These stand between the parts of a link.
        const title = `${mail.subject}`.replace(/[|[\]]/g, ' ')
        // A subject 'Offer|A' of mail 7 gives [link]t=Offer A|m=200|i=7[/link]. The title of the
        // message itself keeps the subject as it was, since it is not part of the link.
        const link = `[link]t=${title}|m=200|i=${mail.id}[/link]`
        store.messages.send({
          to: mail.op_code,
          type: messageTypes.approval,
          moduleId: 200,
          from: account.user.name,
          title: `邮件被退回：${mail.subject}`,
          content: body.comment ? `${body.comment}\n${link}` : link,
          time: Date.now(),
        })
      },
    ),

    'mail/get-distribute-rules': call({}, () => distributionRules),
    'mail/distribute': call(
      { mail_id: 'integer', origin_opcode: 'text', dest_opcode: 'text' },
      ({ body, account }) =>
        change(body.mail_id, account, { op_code: body.dest_opcode, read: '0' }),
    ),
    'mail/transit': call(
      { mail_id: 'integer', origin_opcode: 'text', dest_opcodes: 'texts' },
      async ({ body, account }) =>
        passOn(await archive.find(body.mail_id, account), body.dest_opcodes),
    ),
    'mail/get-transits': call({ mail_id: 'integer' }, ({ body }) => ({
      data: archive.transits.get(body.mail_id)?.join(',') ?? '',
    })),
    'mail/update-transit': call(
      { mail_id: 'integer', dest_opcodes: 'texts' },
      async ({ body, account }) => {
        const mail = await archive.find(body.mail_id, account)
        // Replaces the former list, which mail/get-transits reads back joined with commas. For a
        // mail that isn't sent yet nothing more happens in this call.
        archive.transits.set(mail.id, body.dest_opcodes)
        // What the server sends itself has left before the app names them.
        if (mail.sent === '1') passOn(mail, body.dest_opcodes)
      },
    ),

    'mail/get-merge-rules': call({}, () => mergeRules),
    'mail/merge': call(
      {
        mail_id: 'integer',
        cust_id: 'integer',
        link_id: 'integer?',
        box_id: 'integer?',
        group_id: 'integer',
        op_code: 'text',
        inner_op_code: 'text?',
      },
      ({ body: { mail_id, cust_id, link_id, box_id, group_id }, account }) => {
        const customer = store.contacts.findCustomer(cust_id)
        // The contact and the box come after the customer's data, so they win over values of the
        // same name in it.
        const filed = { cust_id, ...customer, contact_id: link_id, cust_box_id: box_id }
        // With a cust_id of 0 the spread adds nothing: the mail changes its group and keeps the
        // customer and contact that it had.
        return change(mail_id, account, { group_id, ...(cust_id && filed) })
      },
    ),
    'mail/update-customer-contact': call(
      {
        mail_id: 'integer',
        customer_id: 'integer?',
        contact_id: 'integer?',
        email: 'text?',
        guid: 'text?',
      },
      async ({ body, account }) => {
        const mail = await archive.find(body.mail_id, account)
        const contact = store.contacts.find(body.email ?? '')
        // The address has to belong to a contact of the customer that was named. Otherwise the
        // answer is null and the mail stays as it is.
        if (!contact || contact.cust_id !== body.customer_id) return null
        // Copies all that the lookup gave, so the mail carries the customer's names and code
        // itself, and lists such as the customer boxes can show them without another lookup.
        Object.assign(mail, contact)
        return {
          customer_id: contact.cust_id,
          contact_id: contact.contact_id,
          customer_name: contact.customer_name,
          short_name: contact.customer_short_name,
          customer_code: contact.customer_code,
        }
      },
    ),
  }
}
