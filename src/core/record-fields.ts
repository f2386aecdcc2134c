import type { JsonMap } from '@/core/json'
import { formatDateTimeText, parseDateTimeValue } from '@/core/dates'
import { translateKey } from '@/core/translations'

interface FieldTypes {
  integer: number
  text: string
  flag: boolean
  date: Date
}

type FieldKind = keyof FieldTypes
type Fields = Record<string, FieldKind>

/** An absent field is null. */
export type FieldValues<Declared extends Fields> = {
  -readonly [Name in keyof Declared]: FieldTypes[Declared[Name]] | null
}

const holds: Record<FieldKind, (value: unknown) => boolean> = {
  integer: Number.isSafeInteger,
  text: (value) => typeof value === 'string',
  flag: (value) => typeof value === 'boolean',
  // One that can't be read counts as absent.
  date: () => true,
}

/** Takes the declared fields out of an answer; one of another type makes the answer useless. */
export function readFields<const Declared extends Fields>(
  map: JsonMap,
  fields: Declared,
): FieldValues<Declared> {
  const entries = Object.entries(fields).map(([name, kind]) => {
    const value = map[name] ?? null
    if (value !== null && !holds[kind](value)) {
      throw new Error(`${translateKey('common.request_exception')} (${name})`)
    }
    return [name, kind === 'date' ? (parseDateTimeValue(value) ?? null) : value]
  })
  return Object.fromEntries(entries)
}

/** As they travel, in the order of the declaration. */
export function writeFields<Declared extends Fields>(
  values: FieldValues<Declared>,
  fields: Declared,
): JsonMap {
  const entries = Object.keys(fields).map((name) => {
    const value: unknown = values[name]
    return [name, value instanceof Date ? formatDateTimeText(value) : (value ?? null)]
  })
  return Object.fromEntries(entries)
}
