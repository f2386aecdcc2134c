// The values that an edit record brings, checked against the form.
import { isMap, malformedField, Refusal } from '../calls.ts'
import type { Field } from '../data/forms/form.ts'
import type { Row } from '../data/modules/module.ts'
import type { User } from '../data/users.ts'
import { mayUseField } from './rights.ts'

/**
 * The values are unknown because they come straight from a request: each has to be narrowed, as
 * with isMap, before use.
 */
export type EditRecord = Record<string, unknown>

/** What the edit records ask for. */
export const modes = { unchanged: -1, add: 1, change: 2, remove: 3 }

/** The values by their columns; refuses a field that the form lacks or that holds something else. */
export function readFields(record: EditRecord, fields: Field[], user: User): Row {
  const { fields: ordinary, custom_fields = [] } = record
  if (!isMap(ordinary)) throw malformedField('fields', { zh: '对象', en: 'an object' })
  const customs = readPairs(custom_fields, 'custom_fields')
  const row: Row = {}
  // Ordinary and custom fields come apart, and a name counts only in the part that fits its
  // is_custom: a custom field sent among the ordinary ones is refused like an unknown one.
  for (const [isCustom, values] of [
    [false, ordinary],
    [true, customs],
  ] as const) {
    for (const [name, value] of Object.entries(values)) {
      const column = name.toLowerCase()
      const field = fields.find((other) => other.name.toLowerCase() === column)
      if (!field || !!field.definition.is_custom !== isCustom) {
        throw new Refusal(400, {
          zh: `表单没有字段 ${name}`,
          en: `The form has no field ${name}`,
        })
      }
      // Left out without an error and before its value is checked, so that merging the result into
      // a stored record keeps the old value.
      if (!mayUseField(user, field)) continue
      checkValue(field, value)
      row[column] = value
    }
  }
  return row
}

/** What comes as a list of names with their values. */
export function readPairs(pairs: unknown, name: string): Row {
  if (!Array.isArray(pairs) || !pairs.every(isMap)) {
    throw malformedField(name, { zh: '名称与值的列表', en: 'a list of names and values' })
  }
  // Of two pairs whose names differ only in case, the later one wins.
  return Object.fromEntries(pairs.map((pair) => [`${pair.name}`.toLowerCase(), pair.value]))
}

const numberTypes = ['int', 'decimal', 'percentage', 'mark']

function checkValue({ name, caption, definition }: Field, value: unknown) {
  const { sys_type = '', is_custom, length = 0 } = definition
  // A custom field is held to be text even if its sys_type is a number type, so its length counts
  // as well.
  const isNumber = numberTypes.includes(sys_type) && !is_custom
  if (isNumber && typeof value !== 'number')
    throw malformedField(name, { zh: '数字', en: 'a number' })
  // Null empties a text, but never a number: its type is not 'number', so the check above has
  // refused it.
  if (isNumber || value === null) return
  if (typeof value !== 'string') throw malformedField(name, { zh: '文本', en: 'a text' })
  if (sys_type === 'bit' && !['', '0', '1'].includes(value)) {
    throw malformedField(name, { zh: ' 0 或 1', en: '0 or 1' })
  }
  // A length of 0 or none sets no limit; with 20, a text of 20 passes and one of 21 is refused.
  if (length && value.length > length) {
    throw new Refusal(400, {
      zh: `${caption.zh}不能超过 ${length} 个字符`,
      en: `${caption.en} has more than ${length} characters`,
    })
  }
}

export function checkRequired(fields: Field[], row: Row, user: User) {
  // Expects the whole merged row, not just the changes, or stored values would seem missing. A 0
  // is empty in an int field but a proper value in a decimal one. Fields that the user may not use
  // are passed over, since he could not fill them in.
  const missing = fields.find((field) => {
    const value = row[field.name.toLowerCase()] ?? ''
    // 0 is the key of no record.
    const isEmpty = value === '' || (value === 0 && field.definition.sys_type === 'int')
    return isEmpty && field.definition.required && mayUseField(user, field)
  })
  if (!missing) return
  throw new Refusal(
    400,
    {
      zh: `请填写${missing.caption.zh}（${missing.name}）`,
      en: `Please fill in ${missing.caption.en} (${missing.name})`,
    },
    {},
  )
}

export function checkKeys(map: EditRecord, known: string[], where: string) {
  // Names are compared with their case here, unlike those of fields, and the first unknown one
  // ends the request.
  const stranger = Object.keys(map).find((name) => !known.includes(name))
  if (stranger === undefined) return
  throw new Refusal(400, {
    zh: `${where} 中没有 ${stranger}`,
    en: `There is no ${stranger} in ${where}`,
  })
}
