export interface MailAddress {
  /** May be empty. */
  name: string
  address: string
}

/** One quote character that stands open protects the separators behind it. */
export function splitMailAddressList(text: string | null | undefined): string[] {
  const items = []
  let item = ''
  for (const character of text ?? '') {
    const quotes = item.match(/["']/g)?.length ?? 0
    if (/[,;\n]/.test(character) && quotes !== 1) {
      items.push(item)
      item = ''
    } else {
      item += character
    }
  }
  return [...items, item].map((part) => part.trim()).filter(Boolean)
}

/** The address of a text with a name before it; any other text stays whole. */
export function extractAngleBracketAddress(text: string): string {
  const [start, end] = [text.indexOf('<'), text.indexOf('>')]
  return start >= 0 && start < end ? text.slice(start + 1, end) : text
}

export function parseNamedMailAddress(text: string, defaultName = ''): MailAddress {
  const address = extractAngleBracketAddress(text)
  if (address === text) return { name: defaultName, address }
  const name = text.slice(0, text.indexOf('<')).trim()
  return { name: name.replace(/^"|"$/g, '').trim() || defaultName, address: address.trim() }
}

/** The addresses of a list as it stands in a mail's record, without the names. */
export function bareAddresses(text: string | null | undefined): string[] {
  return splitMailAddressList(text).map((item) => extractAngleBracketAddress(item).trim())
}
