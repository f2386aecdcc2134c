/** One week, in seconds. */
const DEFAULT_LIFETIME = 604_800
const MAX_ENTRIES = 1000
const TRIMMED_ENTRIES = 900
const SWEEP_INTERVAL = 30_000
/** While nearly full, only every third sweep makes room. */
const SWEEPS_BETWEEN_TRIMS = 3

const now = () => Math.round(Date.now() / 1000)

/** Keeps shared data in memory between pages; what expires first makes room for the new. */
export class ExpiringCache {
  private readonly entries = new Map<string, { value: unknown; expiry: number }>()
  private sweepsUntilTrim = 0
  private sweeping: ReturnType<typeof setInterval> | undefined

  putCachedValue(key: string, value: unknown) {
    this.putCachedValueFor(key, value, DEFAULT_LIFETIME)
  }

  putCachedValueFor(key: string, value: unknown, seconds: number) {
    this.entries.set(key, { value, expiry: now() + seconds })
    if (this.entries.size > MAX_ENTRIES) {
      this.stopSweeping()
      this.trim()
    } else {
      this.sweeping ??= setInterval(() => this.sweep(), SWEEP_INTERVAL)
    }
  }

  getCachedValue<T>(key: string): T | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    if (entry.expiry > now()) return entry.value as T
    this.forgetCachedValue(key)
    return undefined
  }

  forgetCachedValue(key: string) {
    this.entries.delete(key)
  }

  clearExpiringCache() {
    this.entries.clear()
    this.stopSweeping()
  }

  private sweep() {
    if (this.entries.size === 0) return this.stopSweeping()
    if (this.entries.size <= TRIMMED_ENTRIES) {
      this.sweepsUntilTrim = SWEEPS_BETWEEN_TRIMS
      return
    }
    this.sweepsUntilTrim -= 1
    if (this.sweepsUntilTrim > 0) return
    this.sweepsUntilTrim = SWEEPS_BETWEEN_TRIMS
    this.trim()
  }

  private stopSweeping() {
    clearInterval(this.sweeping)
    this.sweeping = undefined
  }

  /** Removes what has expired, and at least as much as brings the cache down to its trimmed size. */
  private trim() {
    const earliestFirst = [...this.entries].toSorted(([, a], [, b]) => a.expiry - b.expiry)
    for (const [key, { expiry }] of earliestFirst) {
      if (expiry > now() && this.entries.size <= TRIMMED_ENTRIES) return
      this.entries.delete(key)
    }
  }
}
