/** The tab that a key leads to from the current one. */
export function tabAfterKey(key: string, current: number, count: number) {
  const targets: Record<string, number> = {
    ArrowLeft: Math.max(current - 1, 0),
    ArrowRight: Math.min(current + 1, count - 1),
    Home: 0,
    End: count - 1,
  }
  return targets[key]
}
