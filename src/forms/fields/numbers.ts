const plainNumber = /^[+-]?(?:\d{1,3}(?:,\d{3})+|\d+)?(?:\.\d*)?$/

/** The number that a text spells, also with separators between the thousands; undefined for any other text. */
export function parseNumberText(text: string): number | undefined {
  // Chinese keyboards give full-width digits and points.
  const normalized = text.normalize('NFKC').trim()
  if (!plainNumber.test(normalized) || !/\d/.test(normalized)) return undefined
  return Number(normalized.replaceAll(',', ''))
}
