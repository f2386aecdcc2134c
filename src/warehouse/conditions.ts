// Search forms that the app itself knows.
import { textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { translateKey } from '@/core/translations'
import { ProductSelectRouteArgs } from '@/bills/model/route-args'
import { QueryScheme } from '@/bills/conditions/query-scheme'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { EditorType } from '@/forms/fields/types'
import type { FormField } from '@/forms/record/form-field'
import { pages } from '@/ui/page-stack/pages'

const types = { flag: 0, text: 1, date: 4 }

export interface Condition {
  name: string
  /** A translation key. */
  caption: string
  type?: keyof typeof types
  dictionary?: string
  isMultiple?: boolean
  /** The condition whose value limits what the dictionary offers. */
  parent?: string
  editor?: EditorType
}

export async function makeScheme(conditions: readonly Condition[]) {
  // The other conditions can be used without them.
  const dictionaries = conditions.flatMap(({ dictionary }) => dictionary ?? [])
  await dictionaryCache().loadDictionaries(dictionaries).catch(debugLog)
  const scheme = new QueryScheme({ fields: conditions.flatMap(toFields) })
  for (const { name, editor } of conditions) {
    if (editor) scheme.row.findFormField(name)?.redefine({ editorType: editor })
  }
  return scheme
}

/**
 * Of some dictionaries a field keeps the captions, and those of several entries can be alike. Their keys stand in a second
 * field, which no form shows.
 */
const keysOf = (name: string) => `_${name}`

function toFields({ name, caption, type = 'text', dictionary, isMultiple, parent }: Condition) {
  const field = {
    id: 0,
    field_name: name,
    field_caption: translateKey(caption),
    field_type: types[type],
    dict_name: dictionary ?? '',
    is_multi_select: !!isMultiple,
    parent_field_name: parent ? keysOf(parent) : '',
  }
  return dictionary ? [field, { ...field, field_name: keysOf(name) }] : [field]
}

/** Only what the user has said. */
export const filledConditions = ({ row }: QueryScheme) =>
  row.fields.filter(
    ({ field_name, assigned, value }) =>
      assigned && value !== undefined && !field_name.startsWith('_'),
  )

/** Lets the user say of which products. The field shows their numbers. */
export function pickProductsForQuery(
  field: FormField | undefined,
  keep: (products: JsonMap[]) => void,
) {
  if (!field) return
  field.openPicker = async () => {
    const products = await pages.push<JsonMap[]>(
      '/product/Select',
      new ProductSelectRouteArgs(0, false),
    )
    if (!products) return
    keep(products)
    field.enterValue(products.map(({ goodscode }) => textOf(goodscode)).join(','))
  }
}
