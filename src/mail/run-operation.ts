import { translateKey } from '@/core/translations'
import { dismissLoading, showErrorToast, showInfoToast, showLoading } from '@/ui/overlay'

interface OperationTexts {
  /** What the user waits for. */
  waiting?: string
  /** Told when it has been done. */
  done?: string
  /** Comes before the reason of a failure. */
  failed?: string
}

/**
 * Does what the user has asked for and answers whether it was done. Work that answers false, undefined or null was not,
 * and the user knows why.
 */
export async function runOperation(
  work: () => Promise<unknown>,
  { waiting, done, failed }: OperationTexts = {},
): Promise<boolean> {
  if (waiting) {
    showLoading({ text: `${translateKey(waiting)}...`, kind: 'custom', closeOnTap: false })
  }
  try {
    const isDone = Boolean(await work())
    if (isDone && done) showInfoToast(`${translateKey(done)}!`)
    return isDone
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    // Nobody waits any more for what ended with the sign-out.
    if (message) showErrorToast(failed ? `${translateKey(failed)}!\n${message}` : message)
    return false
  } finally {
    if (waiting) dismissLoading({ kind: 'custom' })
  }
}
