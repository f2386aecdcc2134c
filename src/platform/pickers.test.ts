// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { pickFiles } from './pickers'

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

function openPicker() {
  const input = document.querySelector('input')
  if (!input) throw new Error('no picker is open')
  return input
}

test('gives what the user chose', async () => {
  const picked = pickFiles({ multiple: true })
  const file = new File(['x'], '合同.pdf')
  // An own property hides the input's `files` getter, so `finish` finds the file without a real
  // dialog.
  Object.defineProperty(openPicker(), 'files', { value: [file] })
  openPicker().dispatchEvent(new Event('change'))
  expect(await picked).toEqual([file])
  expect(document.querySelector('input')).toBeNull()
})

test('gives nothing when the user cancels', async () => {
  const picked = pickFiles({ camera: true })
  expect([openPicker().accept, openPicker().getAttribute('capture')]).toEqual([
    'image/*',
    'environment',
  ])
  openPicker().dispatchEvent(new Event('cancel'))
  expect(await picked).toEqual([])
  expect(document.querySelector('input')).toBeNull()
})

test('waits for the camera that an old web view opens only after a question', async () => {
  vi.useFakeTimers()
  // This version is among those for which `pickFiles` also watches for `focus`; without it only
  // `change` or `cancel` would end the wait.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Chrome/111.0')
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const answered = vi.fn()
  void pickFiles({ camera: true }).then(answered)
  // The page is still hidden when the check runs after 1000 ms, so `awaitReturn` listens anew
  // instead of finishing with an empty list.
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(answered).not.toHaveBeenCalled()

  hidden.mockReturnValue(false)
  window.dispatchEvent(new Event('focus'))
  // The second `focus` finds the page visible, and its check ends the wait after 1000 ms.
  await vi.advanceTimersByTimeAsync(1000)
  expect(answered).toHaveBeenCalledExactlyOnceWith([])
})
