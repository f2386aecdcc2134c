import { markRaw } from 'vue'
import { isJsonMap, isTrue, textOf, type JsonMap } from '@/core/json'
import { screenSize } from '@/ui/theme/screen-size'

/** By the server's numbers: a module's own forms, and those of tables and forms that a company has added. */
export const formTypes = { own: 0, customTable: 1, customForm: 2 } as const

/** Names a form; `form_type_ex` is one of the `formTypes`. */
export interface FormLayoutRequest {
  form_id: number
  form_type_ex: number
}

/** How a layout shows one field. */
export interface FormSetField {
  form_id: number
  tag: number
  /** In lower case. */
  field_name: string
  field_caption: string
  /** The name of an SQL type. */
  field_type: string
  dict_name: string
  width: number
  height: number
  row_id: number
  col_id: number
  row_num: number
  col_num: number
  form_type_ex: number
  is_read_only: boolean
  /** Fields of one group stand together; the empty name is a group without a heading. */
  group_name: string
  is_must_input: boolean
  /** The head card of a bill shows it. */
  is_over_view: boolean
  sort_id: number
}

/** Which fields a form shows, and in which order. */
export class FormLayout {
  phone: FormSetField[] = []
  tablet: FormSetField[] = []

  constructor(
    readonly form_id: number,
    readonly form_type_ex: number,
  ) {
    // Read often and never changed: not worth a proxy for each field.
    markRaw(this)
  }

  /** The fields for this device. */
  get fields() {
    return screenSize.isPhone ? this.phone : this.tablet
  }

  /** The fields by the names of their groups, in the order in which the groups come first. */
  get groups(): Map<string, FormSetField[]> {
    const groups = new Map<string, FormSetField[]>()
    for (const field of this.fields) {
      const group = groups.get(field.group_name)
      if (group) group.push(field)
      else groups.set(field.group_name, [field])
    }
    return groups
  }
}

/** The two numbers written one behind the other. */
export function buildFormIdKey(form: { form_id?: unknown; form_type_ex?: unknown }) {
  return textOf(form.form_id) + (textOf(form.form_type_ex) || '0')
}

export function parseFormSetFields(rows: unknown): FormSetField[] {
  if (!Array.isArray(rows)) return []
  const fields = rows.filter(isJsonMap).map(parseFormSetField)
  return fields.toSorted((a, b) => a.sort_id - b.sort_id)
}

/** The devices for which the server keeps layouts: 0 phone, 1 tablet. */
export function deviceNumber() {
  return screenSize.isPhone ? 0 : 1
}

function parseFormSetField(row: JsonMap): FormSetField {
  const number = (key: string) => Number(row[key] ?? 0) || 0
  const flag = (key: string) => isTrue(row[key])
  return {
    form_id: number('form_id'),
    tag: number('tag'),
    field_name: textOf(row.field_name).toLowerCase(),
    field_caption: textOf(row.field_caption),
    field_type: textOf(row.field_type),
    dict_name: textOf(row.dict_name),
    width: number('width'),
    height: number('height'),
    row_id: number('row_id'),
    col_id: number('col_id'),
    row_num: number('row_num'),
    col_num: number('col_num'),
    form_type_ex: number('form_type_ex'),
    is_read_only: flag('is_read_only'),
    group_name: textOf(row.group_name),
    is_must_input: flag('is_must_input'),
    is_over_view: flag('is_over_view'),
    sort_id: number('sort_id'),
  }
}
