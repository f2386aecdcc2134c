import { RequestError } from '@/core/requests'
import { translateKey } from '@/core/translations'
import { dismissLoading, overlay, showFailure, showLoading, showSuccessToast } from './index'
import { runJob, type Job } from './job'

// Work that the user waits for:
//
//                    can be cancelled   answers                          tells a failure
//   tryOperation     shows no waiting   whether it was done              yes
//   runOperation     no                 whether it was done              yes
//   waitForResult    yes                the result; undefined: none      yes
//   runJob           yes                the same                         no, it throws
//   askMeanwhile     is a question to the user in the midst of any of them
//
// `runSentOperation` of the bills is for what can't be taken back: the user can stop waiting, and it goes on.

interface OperationTexts {
  /** Told when it has been done. */
  done?: string
  /** Comes before the reason of a failure. */
  failed?: string
  /** Comes after the reason if no answer came: then the server may have done it, and would do it twice. */
  unanswered?: string
}

interface Operation extends OperationTexts {
  /** Shows what has become of it if no answer came. */
  recheck?: (() => unknown) | undefined
}

interface Waiting {
  /** What the user waits for. */
  waiting?: string | undefined
}

/** Told how far work is that can't be cancelled, from 0 to 1. */
export type ShowProgress = (fraction: number) => void

/**
 * Does what the user has asked for and answers whether it was done. Work that answers false, undefined or null was not,
 * and the user knows why.
 */
export async function tryOperation(
  work: () => Promise<unknown>,
  { done, failed, unanswered, recheck }: Operation = {},
) {
  try {
    const isDone = Boolean(await work())
    if (isDone) showSuccessToast(done)
    return isDone
  } catch (error) {
    showFailure(withDoubt(error, unanswered), failed)
    if (mayBeDone(error)) void recheck?.()
    return false
  }
}

const mayBeDone = (error: unknown): error is RequestError =>
  error instanceof RequestError && error.mayHaveArrived && !error.cancelled

/** With `unanswered` behind the reason if no answer came. */
export const withDoubt = (error: unknown, unanswered?: string) =>
  unanswered && mayBeDone(error) ? new Error(`${error.message}\n${unanswered}`) : error

/** The key names the mails, the text does not. */
export const processingText = () => translateKey('mail.processing')

/** The same while the user waits. */
export async function runOperation(
  work: (showProgress: ShowProgress) => Promise<unknown>,
  { waiting = processingText(), ...operation }: Operation & Waiting = {},
) {
  const text = `${waiting}...`
  const showProgress = (fraction: number) =>
    overlay.show('custom', { look: 'progress', text, fraction })
  showLoading({ text, kind: 'custom', closeOnTap: false })
  try {
    return await tryOperation(() => work(showProgress), operation)
  } finally {
    dismissLoading({ kind: 'custom' })
  }
}

/** Answers what the work brings, while the user waits. Without it he has been told why, or has given up. */
export async function waitForResult<Result>(
  work: (job: Job) => Promise<Result>,
  { waiting, failed, unanswered }: Omit<OperationTexts, 'done'> & Waiting = {},
) {
  try {
    return await runJob(waiting ? `${waiting}...` : translateKey('common.loading'), work)
  } catch (error) {
    showFailure(withDoubt(error, unanswered), failed)
    return undefined
  }
}

/** Asks the user something while he waits. Below the overlay he could not answer. */
export async function askMeanwhile<Answer>(ask: () => Promise<Answer>) {
  overlay.beginQuestion()
  try {
    return await ask()
  } finally {
    overlay.endQuestion()
  }
}
