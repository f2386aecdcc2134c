import { isTrue } from '@/core/json'
import { dictionaryCache } from '@/dict/dictionary-cache'
import type { FieldDefinition } from '@/forms/fields/definition'

/** Of a field that belongs to no kind of product. */
const NO_SCHEME = -1

/**
 * Of the fields that a company has added, each kind of product has its own, besides those of all products. Answers how to
 * tell which of them belong to a scheme; undefined where the company has none, or the server doesn't tell.
 */
export async function loadSchemeFilter(schemeId = 0) {
  const schemes = await dictionaryCache().loadDictionary('ProductScheme', { withRows: true })
  // Only the whole rows tell which ones are shared.
  if (!schemes?.isFull) return undefined
  const shared = schemes.items.filter(({ extra }) => isTrue(extra?.ispublic))
  const shown = [schemeId || NO_SCHEME, ...shared.map(({ key }) => Number(key))]
  return ({ scheme_id }: FieldDefinition) => shown.includes(scheme_id)
}
