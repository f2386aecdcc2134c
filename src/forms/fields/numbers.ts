const plainNumber = /^[+-]?(?:\d{1,3}(?:,\d{3})+|\d+)?(?:\.\d*)?$/

/** Chinese keyboards give full-width digits and signs, and the end of a sentence for a point. */
const withPlainSigns = (text: string) => text.normalize('NFKC').replaceAll('。', '.')

/** The number that a text spells, also with separators between the thousands; undefined for any other text. */
export function parseNumberText(text: string): number | undefined {
  const normalized = withPlainSigns(text).trim()
  if (!plainNumber.test(normalized) || !/\d/.test(normalized)) return undefined
  return Number(normalized.replaceAll(',', ''))
}

/** The same for a text of a record, where "1E-05" is a number as well. */
export function readStoredNumber(text: string): number | undefined {
  const number = text ? Number(text) : NaN
  return Number.isFinite(number) ? number : parseNumberText(text)
}

/**
 * A typed text with plain signs, and a point in place of the decimal comma. In many regions the number keys have no
 * point. Elsewhere, and in pasted texts, commas stand between the thousands.
 */
export function readTypedNumber(typed: string): string {
  const text = withPlainSigns(typed)
  const [whole, decimals, ...others] = text.split(',')
  if (decimals === undefined || others.length || text.includes('.')) return text
  return writesDecimalComma() ? `${whole}.${decimals}` : text
}

function writesDecimalComma() {
  return new Intl.NumberFormat(navigator.language).format(0.5).includes(',')
}
