const plainNumber = /^[+-]?(?:\d{1,3}(?:,\d{3})+|\d+)?(?:\.\d*)?$/

/** Digits that a number keeps exactly, however it was calculated. */
const RELIABLE_DIGITS = 15

/** The number that a text spells, also with separators between the thousands; undefined for any other text. */
export function parseNumberText(text: string): number | undefined {
  // Chinese keyboards give full-width digits and points.
  const normalized = text.normalize('NFKC').trim()
  if (!plainNumber.test(normalized) || !/\d/.test(normalized)) return undefined
  return Number(normalized.replaceAll(',', ''))
}

/** Rounds as one does on paper: 1.005 to 1.01, though its binary form lies below. */
export function roundToPrecision(value: number, decimals: number): number {
  return Number(formatFixedDecimals(value, decimals))
}

/** The rounded number with exactly so many decimals, never in scientific notation. */
export function formatFixedDecimals(value: number, decimals: number): string {
  if (!Number.isFinite(value)) return String(value)
  const places = Math.min(Math.max(decimals, 0), 20)
  const [mantissa = '', exponent] = Math.abs(value)
    .toExponential(RELIABLE_DIGITS - 1)
    .split('e')
  const digits = mantissa.replace('.', '')
  const kept = Number(exponent) + 1 + places
  const roundsUp = Number(digits[kept] ?? 0) >= 5
  const rounded = BigInt(digits.slice(0, Math.max(kept, 0)).padEnd(kept, '0')) + BigInt(roundsUp)

  const text = rounded.toString().padStart(places + 1, '0')
  const point = text.length - places
  const sign = value < 0 && rounded ? '-' : ''
  return sign + text.slice(0, point) + (places ? `.${text.slice(point)}` : '')
}

/** The shortest text of a number, never in scientific notation. */
export function formatNumberText(value: number): string {
  const text = String(value)
  return text.includes('e') ? formatFixedDecimals(value, 20).replace(/\.?0+$/, '') : text
}
