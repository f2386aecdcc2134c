// What can be searched besides the records of modules: mails, their attachments and messages.
import type { QuickField } from '../lists.ts'
import { followUpKinds, followUpSearch, type FollowUpKind } from './follow-ups.ts'
import { field, formGroup, type Field } from './forms/form.ts'
import { sale } from './modules/sale.ts'

const form = (moduleId: number, fields: Field[]) => ({
  moduleId,
  main: formGroup('', { zh: '', en: '' }, 0, fields),
  searchFields: fields.map(({ name }) => name),
})

const mailTexts = [
  field('text', 'subject', '主题', 'Subject'),
  field('text', 'from_addr', '发件人', 'From'),
  field('text', 'to_addr', '收件人', 'To'),
  field('text', 'customer_name', '客户名称', 'Customer'),
]
const messageTexts = [
  field('text', 'title', '标题', 'Title'),
  field('text', 'content', '内容', 'Content'),
  field('text', 'created_by', '发送人', 'From'),
]
const messages = form(900, [...messageTexts, field('date', 'created_at', '发送日期', 'Sent')])

/** By the numbers of the search forms. */
export const areaSearchForms: Record<number, ReturnType<typeof form>> = {
  // Contracts to which goods can be moved.
  210133: sale,
  20001: form(200, [
    ...mailTexts,
    field('text', 'note_content', '标签', 'Label'),
    field('date', 'received_at', '接收日期', 'Received'),
  ]),
  20002: form(200, [
    field('text', 'attaname', '附件名称', 'Name of the attachment'),
    field('text', 'fromaddr', '发件人', 'From'),
    field('text', 'subject', '主题', 'Subject'),
    field('date', 'recdate', '接收日期', 'Received'),
  ]),
  90000: messages,
  90002: messages,
  90004: messages,
  90005: messages,
  // A kind of follow-up is searched by its own number.
  ...Object.fromEntries(followUpKinds.map((kind) => [kind.id, followUpSearch(kind)])),
}

const quickFields = (firstId: number, fields: Field[]): QuickField[] =>
  fields.map((column, index) => ({ id: firstId + index, field: column }))

/** The first texts of a follow-up. */
export const followUpQuickFields = ({ id, fields }: FollowUpKind) =>
  quickFields(
    390_000 + id * 10,
    fields.filter(({ definition }) => definition.sys_type === 'nvarchar').slice(0, 2),
  )

export const mailQuickFields = quickFields(20_001, mailTexts)
export const messageQuickFields = quickFields(90_001, messageTexts)
