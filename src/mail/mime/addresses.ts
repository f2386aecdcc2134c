export interface MailAddress {
  /** May be empty. */
  name: string
  address: string
}

/**
 * A name in quotes may hold the separators, those of a Chinese keyboard, too; a quote within a word (5" pipe, Chris') begins
 * none.
 */
const listItem = /(?:(?<![^\s,;，；、<])(?:"[^"]*"|'[^']*'(?=\s*<))|[^,;，；、\n])+/g
/**
 * Addresses without names also stand side by side, or with a stroke between them. It looks back only from there: from each
 * letter it would take seconds for a long word.
 */
const betweenAddresses = /(?=[\s/])(?<=@[^\s/@]+)[\s/]+(?=[^\s/<][^<@]*@[^<]*$)/
/** Whatever people write around it; nobody's address begins or ends with such signs. */
const plainAddress =
  /(?<!\p{Script=Latin})(?!')[\w.!#$%&'*+/=?^`{|}~-]+@[\p{Script=Latin}\d.-]*[\p{Script=Latin}\d]/u

/** The entries of a list. What stands before a separator without an address belongs to the name that follows. */
export function splitMailAddressList(text: string | null | undefined): string[] {
  const entries: string[] = []
  const items = text?.match(listItem) ?? []
  for (const piece of items.flatMap((item) => item.trim().split(betweenAddresses))) {
    const before = entries.at(-1)
    if (!piece) continue
    if (before === undefined || before.includes('@')) entries.push(piece)
    else entries[entries.length - 1] = `${before}, ${piece}`
  }
  return entries
}

/** The address of an entry, whatever the name before it pretends; a text without any stays whole. */
export function extractAngleBracketAddress(text: string): string {
  return parseNamedMailAddress(text).address
}

export function parseNamedMailAddress(text: string, defaultName = ''): MailAddress {
  const bracketed = /<([^<>]*)>[^<>]*$/.exec(text)
  const place = bracketed ?? plainAddress.exec(text)
  if (!place) return { name: defaultName, address: text }
  const address = (place[1] ?? place[0]).trim().replace(/^mailto:/i, '')
  // Signs that turn the writing round would turn the address behind the name, too.
  const name = text
    .slice(0, place.index)
    .replace(/\p{Bidi_Control}|[([<]?(?:\bmailto:)?$/giu, '')
    .trim()
  return { name: name.replace(/^["']|["',:]+$/g, '').trim() || defaultName, address }
}

/** The addresses of a list as it stands in a mail's record, without the names. */
export function bareAddresses(text: string | null | undefined): string[] {
  return splitMailAddressList(text).map(extractAngleBracketAddress)
}

/**
 * The address as it travels: many mail servers refuse a domain with other letters than ASCII, which has a second name
 * without them.
 */
export function asciiAddress(address: string): string {
  const domain = /@([^\s/?#:\\%@]*\P{ASCII}[^\s/?#:\\%@]*)$/u.exec(address)?.[1]
  if (!domain) return address
  try {
    return address.slice(0, -domain.length) + new URL(`http://${domain}`).hostname
  } catch {
    // The mail server will say what it thinks of it.
    return address
  }
}

/** What stands for somebody where there is room for one text: a name that poses as an address would hide the real one. */
export function nameOrAddress({ name, address }: MailAddress): string {
  return name.trim() && !/[@＠﹫]/.test(name) ? name.trim() : address
}
