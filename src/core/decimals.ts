const powersOfTen = Array.from({ length: 23 }, (_, exponent) => Number(`1e${exponent}`))

/**
 * The number that decimal arithmetic gives, where binary arithmetic misses it by its last bits: 0.3 for
 * 0.1 + 0.2. The size is that of the largest number that took part, which limits what its digits tell.
 */
export function settleDecimal(result: number, size = Math.abs(result)): number {
  // Fifteen digits are what a double keeps of any decimal number.
  let digits = 0
  while (digits < 15 && size >= (powersOfTen[digits] ?? 0)) digits += 1
  const scale = powersOfTen[15 - digits] ?? 1
  const decimal = Math.round(result * scale) / scale
  return Math.abs(decimal - result) <= size * 2 ** -51 ? decimal : result
}

export function addDecimals(a: number, b: number) {
  return settleDecimal(a + b, Math.max(Math.abs(a), Math.abs(b)))
}

export const sumDecimals = (values: readonly number[]) => values.reduce(addDecimals, 0)

/** Rounds as on paper: 1.005 to 1.01, although its binary neighbour lies below the half. */
export function roundToPrecision(value: number, decimals: number): number {
  const scale = powersOfTen[decimals] ?? 1
  const scaled = settleDecimal(Math.abs(value) * scale)
  // The scaling would cost so large a number its last digits.
  if (scaled >= 1e15) return Number(value.toFixed(decimals))
  const rounded = Math.round(scaled) / scale
  return value < 0 ? -rounded : rounded
}

/** The rounded number with exactly so many decimals. */
export function formatFixedDecimals(value: number, decimals: number): string {
  const [whole, fraction = ''] = formatNumberText(roundToPrecision(value, decimals)).split('.')
  return decimals ? `${whole}.${fraction.padEnd(decimals, '0')}` : `${whole}`
}

/** The shortest text of a number, never in scientific notation. */
export function formatNumberText(value: number): string {
  const text = String(value)
  if (!text.includes('e')) return text
  return Math.abs(value) > 1 ? String(BigInt(value)) : value.toFixed(20).replace(/\.?0+$/, '')
}
