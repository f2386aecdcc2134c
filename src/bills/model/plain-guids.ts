import type { JsonMap } from '@/core/json'

/** Some servers fill up the guids by which records belong together with blanks. */
export const withPlainGuids = (record: JsonMap): JsonMap =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      typeof value === 'string' && /guid$/i.test(name) ? value.trim() : value,
    ]),
  )
