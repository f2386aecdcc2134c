const plainNumber = /^[+-]?\d*(?:\.\d*)?$/
/** No thousands begin with 0. */
const separatedNumber = /^[+-]?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/

/**
 * Chinese keyboards give full-width digits and signs, and the end of a sentence for a point; Arabic and Persian ones have
 * digits and signs of their own.
 */
const withPlainSigns = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => `${digit.charCodeAt(0) % 16}`)
    .replace(/[。٫]/g, '.')
    .replaceAll('٬', ',')

/** Takes out what stands between the thousands of a number. */
export const withoutSeparators = (text: string) =>
  separatedNumber.test(text) ? text.replaceAll(',', '') : text

/**
 * The number that a text spells, also with separators between the thousands; undefined for any other text. A comma that
 * can't be one of these is a decimal one.
 */
export function parseNumberText(text: string): number | undefined {
  const number = withoutSeparators(withPlainSigns(text).trim())
  const normalized = number.includes('.') ? number : number.replace(',', '.')
  if (!plainNumber.test(normalized) || !/\d/.test(normalized)) return undefined
  return Number(normalized)
}

/** The same for a text of a record, where "1E-05" is a number as well. */
export function readStoredNumber(text: string): number | undefined {
  const number = text ? Number(text) : NaN
  return Number.isFinite(number) ? number : parseNumberText(text)
}

/**
 * A typed or pasted text with plain signs, and a point in place of the decimal comma. In many regions the number keys have
 * no point. Elsewhere a comma may still become one between the thousands.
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
