const plainNumber = /^[+-]?(?:\d{1,3}(?:,\d{3})+|\d+)?(?:\.\d*)?$/

/** The number that a text spells, also with separators between the thousands; undefined for any other text. */
export function parseNumberText(text: string): number | undefined {
  // Chinese keyboards give full-width digits and points.
  const normalized = text.normalize('NFKC').trim()
  if (!plainNumber.test(normalized) || !/\d/.test(normalized)) return undefined
  return Number(normalized.replaceAll(',', ''))
}

/**
 * A typed text with a point in place of the decimal comma. In many regions the number keys have no point. Elsewhere, and
 * in pasted texts, commas stand between the thousands.
 */
export function readDecimalComma(text: string): string {
  const [whole, decimals, ...others] = text.split(',')
  if (decimals === undefined || others.length || text.includes('.')) return text
  return writesDecimalComma() ? `${whole}.${decimals}` : text
}

function writesDecimalComma() {
  return new Intl.NumberFormat(navigator.language).format(0.5).includes(',')
}
