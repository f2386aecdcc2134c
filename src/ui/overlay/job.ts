import { dismissLoading, overlay, showLoading, showProgressToast } from './index'

/** What long work gets from the overlay that tells of it. */
export interface Job {
  /** Aborted when the user has had enough. */
  signal: AbortSignal
  /** How far it is, from 0 to 1. */
  showProgress(fraction: number, text?: string): void
  /** Ends what was cancelled. From now on nobody can cancel it: what it has done stays done. */
  commit(): void
}

/**
 * Tells the user what is being done and offers to cancel it. What was cancelled answers nothing, whatever became of it.
 * A message that the work ended with stays.
 */
export async function runJob<Result>(
  text: string,
  work: (job: Job) => Promise<Result>,
): Promise<Result | undefined> {
  const ending = new AbortController()
  const { signal } = ending
  const cancel = () => {
    ending.abort()
    overlay.endJob(cancel)
  }
  const showProgress = (fraction: number, progress = text) => {
    if (fraction > 0 && !signal.aborted) showProgressToast(fraction, progress, cancel)
  }
  let isCommitted = false
  const commit = () => {
    signal.throwIfAborted()
    isCommitted = true
    showLoading({ text, kind: 'custom', closeOnTap: false })
  }
  showLoading({ text, cancel })
  try {
    const result = await work({ signal, showProgress, commit })
    return signal.aborted ? undefined : result
  } catch (error) {
    if (signal.aborted) return undefined
    throw error
  } finally {
    overlay.endJob(cancel)
    if (isCommitted) dismissLoading({ kind: 'custom' })
  }
}
