import { call, isMap, Refusal, type Area } from '../calls.ts'
import { distributionRules, mailLabels, mergeRules } from '../data/mail-boxes.ts'
import { users } from '../data/users.ts'
import { findContact, type MailRow } from '../mail/archive.ts'
import type { Account, Store } from '../store.ts'

/** What users do with mails that are there already. */
export default (store: Store): Area => {
  const archive = store.mail
  /** The colleagues to whom a written mail goes, too. */
  const transits = new Map<number, string>()

  const findMail = async (id: unknown, { user }: Account) => {
    const mail = await archive.find(Number(id), user)
    if (!mail) throw new Refusal(404, { zh: '没有这封邮件', en: 'There is no such mail' })
    return mail
  }

  const findMails = (ids: unknown[], account: Account) =>
    Promise.all(ids.map((id) => findMail(id, account)))

  /** A call that writes values into one mail. */
  const change = <Kind extends 'integer' | 'flag' | 'text'>(
    field: string,
    kind: Kind,
    toValues: (value: unknown) => Partial<MailRow>,
  ) =>
    call({ mail_id: 'integer', [field]: kind } as const, async ({ body, account }) => {
      const values: Record<string, unknown> = body
      Object.assign(await findMail(values.mail_id, account), toValues(values[field]))
    })

  const passOn = (mail: MailRow, codes: unknown[]) => {
    for (const { code } of users.filter((user) => codes.includes(user.code)))
      archive.passOn(mail, code)
  }

  return {
    'mail/subject-notes': call({}, () => mailLabels),
    'mail/batch-read-status': call({ mails: 'list' }, async ({ body, account }) => {
      for (const { mail_id, read_status } of body.mails.filter(isMap)) {
        const mail = await findMail(mail_id, account)
        mail.read = read_status === true ? '1' : '0'
      }
    }),
    'mail/batch-note': call({ mails: 'list' }, async ({ body, account }) => {
      for (const { mail_id, note } of body.mails.filter(isMap)) {
        const mail = await findMail(mail_id, account)
        mail.note_content = note
      }
    }),
    'mail/batch-delete': call({ id: 'list' }, async ({ body, account }) => {
      for (const { id } of await findMails(body.id, account)) archive.remove(id)
    }),

    'mail/read-status': change('read_status', 'flag', (read) => ({ read: read ? '1' : '0' })),
    'mail/sort-order': change('sort_order', 'integer', (sort_id) => ({ sort_id })),
    'mail/reply-status': change('reply_status', 'text', (replied) => ({ replied })),
    'mail/trace-status': call(
      { mail_id: 'integer', trace_status: 'flag', trace_at: 'text?' },
      async ({ body, account }) => {
        const traced = body.trace_status ? '1' : '0'
        const mail = await findMail(body.mail_id, account)
        Object.assign(mail, { traced, trace_date: body.trace_at ?? null })
      },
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
        const mail = await findMail(body.mail_id, account)
        mail.group_id = body.group_id ?? -4
      },
    ),

    'mail/review': call(
      { mail_id: 'integer', approve: 'text', comment: 'text?' },
      async ({ body, account }) => {
        const mail = await findMail(body.mail_id, account)
        if (mail.approve_op_code !== account.user.code) {
          throw new Refusal(403, {
            zh: '这封邮件不由您审批',
            en: 'This mail does not wait for your approval',
          })
        }
        mail.approve_status = body.approve
        // A returned one is a draft again.
        if (body.approve === '3') mail.group_id = -3
      },
    ),

    'mail/get-distribute-rules': call({}, () => distributionRules),
    'mail/distribute': call(
      { mail_id: 'integer', origin_opcode: 'text', dest_opcode: 'text' },
      async ({ body, account }) => {
        const mail = await findMail(body.mail_id, account)
        Object.assign(mail, { op_code: body.dest_opcode, read: '0' })
      },
    ),
    'mail/transit': call(
      { mail_id: 'integer', origin_opcode: 'text', dest_opcodes: 'list' },
      async ({ body, account }) => passOn(await findMail(body.mail_id, account), body.dest_opcodes),
    ),
    'mail/get-transits': call({ mail_id: 'integer' }, ({ body }) => ({
      data: transits.get(body.mail_id) ?? '',
    })),
    'mail/update-transit': call(
      { mail_id: 'integer', dest_opcodes: 'list' },
      async ({ body, account }) => {
        const { id } = await findMail(body.mail_id, account)
        transits.set(id, body.dest_opcodes.join(','))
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
      async ({ body, account }) => {
        const { cust_id, link_id, box_id, group_id } = body
        const mail = await findMail(body.mail_id, account)
        const filed = { cust_id, contact_id: link_id, cust_box_id: box_id }
        Object.assign(mail, { group_id, ...(cust_id && filed) })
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
        const mail = await findMail(body.mail_id, account)
        const contact = findContact(body.email ?? '')
        if (!contact || contact.cust_id !== body.customer_id) return null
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
