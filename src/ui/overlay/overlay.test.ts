/*
 * Drives the one shared overlay through its helper functions and checks what it holds after each
 * step. The first tests cover how messages and loading indicators replace, cover and outlive each
 * other, the later ones how jobs, questions and waiting work together. Fake timers move the clock
 * by hand, and with it both the fading of messages and the time that counts as unread.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  dismissLoading,
  overlay,
  showErrorToast,
  showInfoToast,
  showLoading,
  showSuccessToast,
} from './index'
import { runJob } from './job'
import { askMeanwhile, runOperation } from './run-operation'
import { whenIdle } from './when-idle'

beforeEach(() => {
  vi.useFakeTimers()
  // The overlay outlives each test, so what the one before left open is closed here.
  dismissLoading()
})

afterEach(() => vi.useRealTimers())

test('a loading indicator closes by its own kind only while it was shown last', () => {
  showLoading({ kind: 'custom' })
  dismissLoading({ kind: 'system' })
  expect(overlay.content?.look).toBe('loading')

  showErrorToast('refused')
  // The error has replaced the indicator and its kind, so this finds nothing of its own to close.
  dismissLoading({ kind: 'custom' })
  expect(overlay.content?.text).toBe('refused')

  dismissLoading()
  expect(overlay.content).toBeUndefined()
})

test('a message replaces a job, fades by itself, and does not take a later one with it', () => {
  showLoading()
  showSuccessToast('saved')
  expect(overlay.blocks).toBe(false)
  vi.advanceTimersByTime(1900)
  showInfoToast('sent')
  // The clock stands at 3800. The first message's timer would have fired at 2000, but showing the
  // second one cleared it; the second ends at 1900 + 2000 = 3900.
  vi.advanceTimersByTime(1900)
  expect(overlay.content?.text).toBe('sent')
  vi.advanceTimersByTime(100)
  expect(overlay.content).toBeUndefined()
  // Fading leaves the kind as it was; only a dismissal changes it.
  expect(overlay.kind).toBe('info')
})

test('a message that nobody could read comes back behind the job that covered it', () => {
  const text = () => overlay.content?.text
  showErrorToast('nine at most')
  showLoading({ text: 'first' })
  // A job that covers another job keeps the message that the first one covered.
  showLoading({ text: 'second' })
  dismissLoading()
  expect([overlay.kind, text()]).toEqual(['error', 'nine at most'])

  showLoading()
  // A message, unlike a job, drops what was covered, so nothing comes back when it fades.
  showSuccessToast('saved')
  vi.advanceTimersByTime(2000)
  expect(text()).toBeUndefined()

  // Who tries again knows it.
  showErrorToast('no network')
  showLoading()
  // Removes only the covered error; the indicator stays until the next call closes it.
  dismissLoading({ kind: 'error' })
  dismissLoading()
  expect(text()).toBeUndefined()
})

test('an error stays until the user goes on; an empty text shows nothing and changes nothing', () => {
  showErrorToast('refused')
  // A double tap.
  vi.advanceTimersByTime(200)
  // Only 200 ms have passed, less than the reading time of 300, so the error stays.
  overlay.passOver()
  showErrorToast('')
  showInfoToast(undefined)
  vi.advanceTimersByTime(60_000)
  expect(overlay.kind).toBe('error')
  expect(overlay.content?.text).toBe('refused')
  overlay.passOver()
  expect(overlay.content).toBeUndefined()

  showLoading()
  vi.advanceTimersByTime(1000)
  // An indicator can't be passed over, although its closeOnTap is true by default.
  overlay.passOver()
  expect(overlay.blocks).toBe(true)
})

describe('a job', () => {
  test('shows how far it is, and a message that it ends with stays', async () => {
    const result = runJob('Sending', async ({ showProgress }) => {
      expect(overlay.content).toMatchObject({ look: 'loading', text: 'Sending' })
      showProgress(0.5)
      expect(overlay.content).toMatchObject({ look: 'progress', text: 'Sending', fraction: 0.5 })
      return 1
    })
    expect(await result).toBe(1)
    expect(overlay.content).toBeUndefined()

    // The error has no cancel function, by which the job knows its own indicator, so the end of
    // the job leaves it alone.
    await runJob('Sending', async () => showErrorToast('refused'))
    expect(overlay.content?.text).toBe('refused')
  })

  test.each(['fails', 'comes to its end'])(
    'that is cancelled frees the app and %s unseen',
    async (end) => {
      const result = runJob('Sending', async ({ signal, showProgress }) => {
        await new Promise((resolve) => signal.addEventListener('abort', resolve))
        // Comes after the cancelling and must not bring the overlay back.
        showProgress(0.5)
        if (end === 'fails') throw signal.reason
        return 1
      })
      // The work starts within the call of runJob, so its indicator can be cancelled at once.
      overlay.content?.cancel?.()
      expect(overlay.blocks).toBe(false)
      expect(await result).toBeUndefined()
      expect(overlay.content).toBeUndefined()
    },
  )

  test('can be cancelled until it is too late', async () => {
    const steps: string[] = []
    const result = runJob('Sending', async ({ commit }) => {
      commit()
      steps.push('sent')
      expect(overlay.blocks).toBe(true)
      expect(overlay.content?.cancel).toBeUndefined()
      return 1
    })
    expect(await result).toBe(1)
    expect(overlay.content).toBeUndefined()

    const given = runJob('Sending', async ({ commit }) => {
      overlay.content?.cancel?.()
      // Throws because the job is already cancelled, so the step below is never reached and runJob
      // answers undefined.
      commit()
      steps.push('sent again')
    })
    expect(await given).toBeUndefined()
    expect(steps).toEqual(['sent'])
    expect(overlay.blocks).toBe(false)
  })
})

test('no job lies over a question; it comes back if it still goes on', async () => {
  const ends: (() => void)[] = []
  const later = () => new Promise<void>((resolve) => ends.push(resolve))
  const saving = runOperation(later, { waiting: 'Saving' })
  const sending = runJob('Sending', ({ showProgress }) => {
    showProgress(0.1)
    return later()
  })
  // Sets the shown job aside until the question is answered.
  const answered = askMeanwhile(later)
  expect(overlay.content).toBeUndefined()
  // Begun during the question, this job takes the place of the one set aside and is the one shown
  // afterwards.
  const calculating = runOperation(later, { waiting: 'Calculating' })
  expect(overlay.content).toBeUndefined()
  const [save, send, answer, calculate] = ends
  answer?.()
  await answered
  expect(overlay.content?.text).toBe('Calculating...')

  const again = askMeanwhile(later)
  // The jobs end behind the second question, which clears what was set aside, so its answer brings
  // nothing back.
  for (const end of [save, send, calculate]) end?.()
  await Promise.all([saving, sending, calculating])
  ends.at(-1)?.()
  await again
  expect(overlay.content).toBeUndefined()
})

test('what comes from outside waits for the end of a job, and of what the job asks', async () => {
  const ends: (() => void)[] = []
  const later = () => new Promise<void>((resolve) => ends.push(resolve))
  const saving = runOperation(() => askMeanwhile(later))
  let isOpen = false
  void whenIdle().then(() => (isOpen = true))
  await vi.advanceTimersByTimeAsync(1000)
  // The question has taken the indicator away, but an open question counts as busy too.
  expect(isOpen).toBe(false)
  ends[0]?.()
  await saving
  // Its page closes first.
  expect(isOpen).toBe(false)
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen).toBe(true)
})
