import { translateKey } from '@/core/translations'
import { showErrorToast, showInfoToast } from '@/ui/overlay'
import { runJob, type Job } from '@/ui/overlay/job'

/**
 * Does what the user has asked for, tells him how it ended, and answers whether it was done. When the operation answers
 * false, he knows why. `failed` comes before the reason of a failure.
 */
export async function runOperation(
  operation: () => Promise<unknown>,
  success = 'common.success',
  failed = 'common.failed',
) {
  try {
    if ((await operation()) === false) return false
    showInfoToast(translateKey(success))
    return true
  } catch (error) {
    tellFailure(error, translateKey(failed))
    return false
  }
}

/** Gets what an operation must know before it can ask the user. Without it he has been told why, or has given up. */
export async function prepareOperation<Result>(load: (job: Job) => Promise<Result>) {
  try {
    return await runJob(translateKey('common.loading'), load)
  } catch (error) {
    tellFailure(error)
    return undefined
  }
}

function tellFailure(error: unknown, title = '') {
  const message = error instanceof Error ? error.message : String(error)
  // Nobody waits any more for what ended with the sign-out.
  if (message) showErrorToast(title + message)
}
