import { ref } from 'vue'
import { translateKey } from '@/core/translations'
import { overlay } from '@/ui/overlay'

/** So long the user waits for an answer. Sooner he would only give up a save by mistake. In milliseconds. */
export const PATIENCE = 8_000

/** What a save gets from the overlay that tells of it. */
export interface RunningSave {
  /** Aborted when the user has had enough. */
  signal: AbortSignal
  /** Tells of it again after the user was asked something. */
  showSaving(): void
}

/**
 * Tells the user that his record is being saved, until the overlay is closed. Who has waited for long can go on without
 * the answer: then there is no result, whatever becomes of the work.
 */
export async function runSave<Result>(work: (save: RunningSave) => Promise<Result>) {
  const ending = new AbortController()
  const { signal } = ending
  const givenUp = new Promise<undefined>((resolve) =>
    signal.addEventListener('abort', () => resolve(undefined)),
  )
  const isLong = ref(false)
  const growingLong = setTimeout(() => (isLong.value = true), PATIENCE)
  const showSaving = () =>
    overlay.show('custom', {
      look: 'loading',
      text: translateKey('common.saving'),
      get cancel() {
        return isLong.value ? () => ending.abort() : undefined
      },
    })
  showSaving()
  try {
    return await Promise.race([work({ signal, showSaving }), givenUp])
  } finally {
    clearTimeout(growingLong)
    isLong.value = false
  }
}
