import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'
import { reasonOf } from '@/core/text'
import type { UploadOptions } from '@/core/transfers/uploads'
import { translateKey } from '@/core/translations'
import { showConfirmDialog } from '@/ui/dialogs'
import { runJob } from '@/ui/overlay/job'

/** Answers what became of the file; nothing when it didn't get through. */
type SendFile<Result> = (file: File, options: UploadOptions) => Promise<Result | undefined>

interface SendOptions {
  /** Others see them at once, and nobody can take them back: who ends the job wants none of it to get there. */
  isFinal?: boolean
}

/** So many are on their way at once: one that hangs holds up no other. */
const LANES = 3

/**
 * Sends files to the server as one job and answers what became of them, in their order. Those that don't get through are
 * named and offered again; so is what is left when the user ends the job.
 */
export async function sendFiles<Result>(
  files: readonly File[],
  send: SendFile<Result>,
  options: SendOptions = {},
): Promise<Result[]> {
  const results = new Map<File, Result>()
  if (files.length) await sendInto(results, files, send, options)
  return files.flatMap((file) => results.get(file) ?? [])
}

async function sendInto<Result>(
  results: Map<File, Result>,
  files: readonly File[],
  send: SendFile<Result>,
  options: SendOptions,
): Promise<void> {
  const { signal: life } = currentSession()
  const reasons = new Set<string>()
  let isCancelled = false
  let done = 0
  await runJob(translateKey('common.uploading_wait'), async ({ signal, showProgress }) => {
    const parts = new Map<File, number>()
    const waiting = files.values()
    const sendNext = async () => {
      for (const file of waiting) {
        if (signal.aborted) break
        const onProgress = (sent: number, total: number) => {
          parts.set(file, sent / total)
          const whole = [...parts.values()].reduce((sum, part) => sum + part, 0)
          const text = translateKey('common.upload_progress', done + 1, files.length)
          showProgress(whole / files.length, text)
        }
        try {
          const result = await send(file, { signal, onProgress })
          if (result === undefined) continue
          results.set(file, result)
          done += 1
        } catch (error) {
          debugLog('upload: ', error)
          reasons.add(reasonOf(error))
        }
      }
    }
    await Promise.all(Array.from({ length: LANES }, sendNext))
    isCancelled = signal.aborted
  })
  if (isCancelled && options.isFinal) {
    for (const file of files) results.delete(file)
    return
  }
  const left = files.filter((file) => !results.has(file))
  const isMeant = isCancelled && files.length === 1
  if (!left.length || isMeant || life.aborted) return
  const names = left.map(({ name }) => name).join(', ')
  const question = translateKey('common.upload_failed_again', names)
  const text = [...reasons, question].filter(Boolean).join('\n')
  if ((await showConfirmDialog(text)) === 'yes') await sendInto(results, left, send, options)
}
