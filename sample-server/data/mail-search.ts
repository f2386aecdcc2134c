import { field, formGroup, type Field } from './forms/form.ts'

const form = (fields: Field[]) => ({
  moduleId: 200,
  main: formGroup('mail', { zh: '邮件', en: 'Mail' }, 0, fields),
  searchFields: fields.map(({ name }) => name),
})

/** What mails and their attachments can be searched for, by the numbers of the search forms. */
export const mailSearchForms: Record<number, ReturnType<typeof form>> = {
  20001: form([
    field('text', 'subject', '主题', 'Subject'),
    field('text', 'from_addr', '发件人', 'From'),
    field('text', 'to_addr', '收件人', 'To'),
    field('text', 'customer_name', '客户名称', 'Customer name'),
    field('text', 'note_content', '标签', 'Label'),
    field('date', 'received_at', '接收日期', 'Received'),
  ]),
  20002: form([
    field('text', 'attaname', '附件名称', 'Name of the attachment'),
    field('text', 'fromaddr', '发件人', 'From'),
    field('text', 'subject', '主题', 'Subject'),
    field('date', 'recdate', '接收日期', 'Received'),
  ]),
}

/** The fields that a search by any text looks into, with their ids. */
export const mailQuickFields = (mailSearchForms[20001]?.main.forms[0]?.fields ?? [])
  .slice(0, 4)
  .map((column, index) => ({ id: 20_001 + index, field: column }))
