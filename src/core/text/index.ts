/** Two absent texts are equal; an absent one equals no other. */
export function equalsIgnoringCase(a: string | null | undefined, b: string | null | undefined) {
  return (a?.toLowerCase() ?? null) === (b?.toLowerCase() ?? null)
}

/** What an error says, whatever was thrown. */
export function reasonOf(error: unknown) {
  return error instanceof Error ? error.message : String(error)
}

/** How many characters there are as users count them. */
export const countCharacters = (text: string) => [...new Intl.Segmenter().segment(text)].length

/** The first characters as users count them: an emoji or a letter with its marks is one. */
export function takeLeadingCharacters(text: string, count: number) {
  let end = 0
  for (const { index, segment } of new Intl.Segmenter().segment(text)) {
    if (count-- <= 0) break
    end = index + segment.length
  }
  return text.slice(0, end)
}
