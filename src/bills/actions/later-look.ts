import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { currentSession } from '@/core/session'

/** In milliseconds, one after the other: the server may still be at it, or the network away for a while. */
const PAUSES = [1_000, 5_000, 30_000, 120_000]

/** Looks what has become of something that was sent and never answered. `look` answers whether that is known now. */
export async function lookLater(look: () => Promise<boolean>) {
  const { signal } = currentSession()
  for (const duration of PAUSES) {
    await pause(duration)
    if (signal.aborted) return
    try {
      if (await look()) return
    } catch (error) {
      debugLog('lookLater: ', error)
    }
  }
}
