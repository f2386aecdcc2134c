import { markRaw } from 'vue'
import type { FormSetField } from '../layouts/form-layout'
import type { FieldDefinition } from './definition'

/** The fields of a form as its layout wants them, shared by all of its records. */
export interface FormFields {
  /** Those of the layout in its order, behind them the others, which stay hidden. */
  definitions: readonly FieldDefinition[]
  /** Where each field stands, by its name in lower case. */
  places: ReadonlyMap<string, number>
  /** The keys of those whose choices depend on another field. */
  dependents: readonly string[]
}

const arranged = new WeakMap<object, { layout: unknown; fields: FormFields }>()

/** Arranges the fields anew only when the layout is another one than the last time. */
export function arrangeFields(
  definitions: readonly FieldDefinition[],
  layout?: readonly FormSetField[],
): FormFields {
  const known = arranged.get(definitions)
  if (known && known.layout === layout) return known.fields
  const ordered = layout?.length ? layOut(definitions, layout) : definitions
  const names = ordered.map(({ dataKey }, place) => [dataKey, place] as const)
  // Of several fields with one name the first counts, and so it is put in last.
  const fields = markRaw({
    definitions: ordered,
    places: new Map(names.toReversed()),
    dependents: ordered.filter(dependsOnField).map(({ dataKey }) => dataKey),
  })
  arranged.set(definitions, { layout, fields })
  return fields
}

function dependsOnField({ parent_field_name, parent_dict_field_name }: FieldDefinition) {
  return !!parent_field_name || !!parent_dict_field_name
}

function layOut(definitions: readonly FieldDefinition[], layout: readonly FormSetField[]) {
  const names = layout.map(({ field_name }) => field_name)
  const placeOf = ({ dataKey }: FieldDefinition) => {
    const place = names.indexOf(dataKey)
    return place < 0 ? layout.length : place
  }
  return definitions
    .toSorted((a, b) => placeOf(a) - placeOf(b))
    .map((definition) => {
      const entry = layout[placeOf(definition)]
      if (!entry) return definition.with({ is_visible: false })
      return definition.with({
        field_caption: entry.field_caption || definition.field_caption,
        required: entry.is_must_input,
        is_readonly: definition.is_readonly || entry.is_read_only,
      })
    })
}
