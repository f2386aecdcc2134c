/** One of the seven colours for series, always the same one for a name. */
export function pickAvatarColor(name: string) {
  return `var(--series-${((name.charCodeAt(0) || 0) % 7) + 1})`
}
