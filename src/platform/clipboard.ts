/** Works only while the user taps. */
export function copyText(text: string): Promise<void> {
  return navigator.clipboard.writeText(text)
}
