import { markRaw } from 'vue'
import type { FormSetField } from '../layouts/form-layout'
import type { FieldDefinition } from '../fields/definition'

/** The fields of a form as its layout wants them, shared by all of its records. */
export interface FormFields {
  /** Those of the layout in its order, behind them the others, which stay hidden. */
  definitions: readonly FieldDefinition[]
  /** Where each field stands, by its name in lower case. */
  places: ReadonlyMap<string, number>
  /** The keys of those whose choices depend on another field, behind that one if it is such a field itself. */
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
  const places = new Map(names.toReversed())
  const fields = markRaw({
    definitions: ordered,
    places,
    dependents: findDependents(ordered, places),
  })
  arranged.set(definitions, { layout, fields })
  return fields
}

function findDependents(definitions: readonly FieldDefinition[], places: FormFields['places']) {
  const found = new Set<FieldDefinition>()
  const visit = (definition: FieldDefinition | undefined): string[] => {
    if (!definition || found.has(definition)) return []
    const { dataKey, parent_field_name, parent_dict_field_name } = definition
    const parents = [parent_field_name, parent_dict_field_name].filter(Boolean)
    if (!parents.length) return []
    found.add(definition)
    return [...parents.flatMap((name) => visit(definitions[places.get(name) ?? -1])), dataKey]
  }
  return definitions.flatMap((definition) => visit(definition))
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
