import { toRaw } from 'vue'
import type { JsonMap } from '@/core/json'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { FormField } from '@/forms/record/form-field'
import type { RecordRowModel } from '@/forms/record/record-row-model'

/** What an import is writing right now: it stays, whatever else follows from it, and starts no other import. */
export class ImportWriting {
  fields: WrittenFields | undefined

  /** `kept`: what the user has written in the meantime stays as well. */
  takeUp(write: () => void, kept?: readonly FormField[]) {
    const before = this.fields
    this.fields = new WrittenFields(kept)
    try {
      write()
    } finally {
      this.fields = before
    }
  }
}

export class WrittenFields {
  private readonly fields: Set<FormField>
  /** Of rows that came in whole, what came with a value: most of their fields nobody ever asks for. */
  private readonly namesOfRows = new Map<object, ReadonlySet<string>>()

  constructor(fields?: Iterable<FormField>) {
    this.fields = new Set(fields)
  }

  has(field: FormField) {
    const names = this.namesOfRows.get(toRaw(field.row))
    return this.fields.has(field) || !!names?.has(field.definition.dataKey)
  }

  add(field: FormField) {
    this.fields.add(field)
  }

  addValuesOf(row: RecordRowModel) {
    const filled = Object.entries(toRaw(row.data)).filter(([, value]) => value !== undefined)
    this.namesOfRows.set(toRaw(row), new Set(filled.map(([name]) => name)))
  }
}

/**
 * Whether the user has changed a field since its record held `before`. What only follows from a former change gives way,
 * such as the rate of a currency that an import replaces.
 */
export function isChangedSince(before: JsonMap, { row, definition, cause }: FormField) {
  const isNew = ({ dataKey }: FieldDefinition) => row.data[dataKey] !== before[dataKey]
  return isNew(definition) && (cause?.row !== row || isNew(cause.definition))
}
