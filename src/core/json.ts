/** An object as it comes from outside: the server, a preference, a file. */
export type JsonMap = Record<string, unknown>

export function isJsonMap(value: unknown): value is JsonMap {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The objects of a list from outside; none where there is no list. */
export function listMaps(value: unknown): JsonMap[] {
  return Array.isArray(value) ? value.filter(isJsonMap) : []
}

/** The object that a text holds as JSON; nothing when it holds anything else. */
export function parseJsonMap(text: string): JsonMap | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isJsonMap(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** The text of a plain value from outside; empty for an absent value and for objects. */
export function textOf(value: unknown): string {
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : ''
}

/** Whether a flag from outside is set: servers write it as a number, a word or a boolean. */
export function isTrue(value: unknown) {
  return ['1', 'true'].includes(textOf(value).toLowerCase())
}
