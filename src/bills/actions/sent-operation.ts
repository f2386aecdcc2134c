import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { RequestError } from '@/core/requests'
import { currentSession } from '@/core/session'
import { translateKey } from '@/core/translations'
import { showWarningToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { tryOperation } from '@/ui/overlay/run-operation'

/** In milliseconds, one after the other: the server may still be at it, or the network away for a while. */
const PAUSES = [1_000, 5_000, 30_000, 120_000]

/** Looks what has become of something that was sent and never answered. `recheck` answers whether that is known now. */
export async function recheckLater(recheck: () => Promise<boolean | undefined>) {
  const { signal } = currentSession()
  for (const duration of PAUSES) {
    await pause(duration)
    if (signal.aborted) return
    try {
      if (await recheck()) return
    } catch (error) {
      debugLog('recheckLater: ', error)
    }
  }
}

/**
 * Has the server do what can't be taken back, and answers whether it was done. The user can stop waiting for it, and the
 * answer can get lost: then `recheck` is asked later.
 */
export async function runSentOperation(
  text: string,
  send: (signal: AbortSignal) => Promise<unknown>,
  recheck: () => Promise<boolean | undefined>,
) {
  let isCancelled = false
  let isUnanswered = false
  const work = () =>
    runJob(`${text}...`, async ({ signal }) => {
      signal.addEventListener('abort', () => (isCancelled = true))
      try {
        return await send(signal)
      } catch (error) {
        isUnanswered = error instanceof RequestError && error.mayHaveArrived
        throw error
      }
    })
  const unanswered = translateKey('common.may_be_done')
  const isDone = await tryOperation(work, { done: translateKey('common.success'), unanswered })
  if (isCancelled) showWarningToast(unanswered)
  if (isCancelled || isUnanswered) void recheckLater(recheck)
  return isDone
}
