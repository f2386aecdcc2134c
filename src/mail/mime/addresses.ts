export interface MailAddress {
  /** May be empty. */
  name: string
  address: string
}

/** A name in quotes may hold the separators; a quote within a word (5" pipe, Chris') begins none. */
const listItem = /(?:(?<![^\s,;<])(?:"[^"]*"|'[^']*'(?=\s*<))|[^,;\n])+/g

export function splitMailAddressList(text: string | null | undefined): string[] {
  return (text?.match(listItem) ?? []).map((item) => item.trim()).filter(Boolean)
}

/** The address of a text with a name before it, whatever the name pretends; any other text stays whole. */
export function extractAngleBracketAddress(text: string): string {
  return /<([^<>]*)>[^<>]*$/.exec(text)?.[1] ?? text
}

export function parseNamedMailAddress(text: string, defaultName = ''): MailAddress {
  const address = extractAngleBracketAddress(text)
  if (address === text) return { name: defaultName, address }
  // Signs that turn the writing round would turn the address behind the name, too.
  const name = text
    .slice(0, text.lastIndexOf('<'))
    .replace(/\p{Bidi_Control}/gu, '')
    .trim()
  return { name: name.replace(/^"|"$/g, '').trim() || defaultName, address: address.trim() }
}

/** The addresses of a list as it stands in a mail's record, without the names. */
export function bareAddresses(text: string | null | undefined): string[] {
  return splitMailAddressList(text).map((item) => extractAngleBracketAddress(item).trim())
}

/** What stands for somebody where there is room for one text: a name that poses as an address would hide the real one. */
export function nameOrAddress({ name, address }: MailAddress): string {
  return name.trim() && !/[@＠﹫]/.test(name) ? name.trim() : address
}
