// The name of a secret in JSON with its value. The JSON may stand in a text of other JSON, its quotes
// escaped, and it may be cut off.
const secret =
  /((?:pass|pwd|token|secret)[^"\\]*(\\*)"\s*:\s*)(?:\2"[^]*?(?:(?<!\\)\2"|$)|[^\s,}\]]+)/gi

/** The text of a body or an answer without the passwords and tokens in it, for logs and messages. */
export function withoutSecrets(value: unknown) {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
  return text.replace(secret, '$1***')
}
