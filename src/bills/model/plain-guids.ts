import type { JsonMap } from '@/core/json'

/** Some servers fill up the guids by which records belong together with blanks. */
export const withPlainGuids = (record: JsonMap): JsonMap =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      /guid$/i.test(name) ? withoutBlanks(value) : value,
    ]),
  )

/** A record can also name several others. */
function withoutBlanks(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutBlanks)
  return typeof value === 'string' ? value.trim() : value
}
