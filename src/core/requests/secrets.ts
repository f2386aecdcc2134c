const secretName = /pass|pwd|token|secret/i

// A name in JSON with its colon. The JSON may stand in a text of other JSON, its quotes escaped.
const names = /(?<!\\)(\\*)"([^"\\]*)\1"\s*:\s*/g

/** The text of a body or an answer without the passwords and tokens in it, for logs and messages. */
export function withoutSecrets(value: unknown) {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
  let shown = ''
  let end = 0
  for (const { 0: match, 1: escape, 2: name = '', index } of text.matchAll(names)) {
    if (index < end || !secretName.test(name)) continue
    const start = index + match.length
    shown += `${text.slice(end, start)}***`
    end = endOfValue(text, start, escape)
  }
  return shown + text.slice(end)
}

/** Where a text, a list, a map or a plain value ends; the text may be cut off. */
function endOfValue(text: string, start: number, escape = '') {
  // A backslash of the value itself is written as so many.
  const backslash = 2 * (escape.length + 1)
  const marks = /(?<!\\)(\\*)"|[[\]{},]/g
  marks.lastIndex = start
  let inText = false
  let depth = 0
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    const [sign, escaped] = mark
    if (escaped !== undefined) {
      if (escaped.length % backslash === escape.length) inText = !inText
    } else if (inText) continue
    else if ('[{'.includes(sign)) depth += 1
    else if (depth === 0) return mark.index
    else if (sign !== ',') depth -= 1
    if (!inText && depth === 0) return marks.lastIndex
  }
  return text.length
}
