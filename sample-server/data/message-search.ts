import { field, formGroup, type Field } from './forms/form.ts'

const form = (fields: Field[]) => ({
  moduleId: 900,
  main: formGroup('message', { zh: '消息', en: 'Messages' }, 0, fields),
  searchFields: fields.map(({ name }) => name),
})

const texts = [
  field('text', 'title', '标题', 'Title'),
  field('text', 'content', '内容', 'Content'),
  field('text', 'created_by', '发送人', 'From'),
]
const common = form([...texts, field('date', 'created_at', '发送日期', 'Sent')])

/** What messages can be searched for, by the numbers of the search forms. */
export const messageSearchForms: Record<number, typeof common> = {
  90000: common,
  90002: common,
  90004: common,
  90005: common,
}

/** The fields that a search by any text looks into, with their ids. */
export const messageQuickFields = texts.map((column, index) => ({
  id: 90_001 + index,
  field: column,
}))
