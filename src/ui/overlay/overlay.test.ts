import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  dismissLoading,
  overlay,
  showErrorToast,
  showInfoToast,
  showLoading,
  showSuccessToast,
} from './index'

beforeEach(() => {
  vi.useFakeTimers()
  dismissLoading()
})

afterEach(() => vi.useRealTimers())

test('a loading indicator closes by its own kind only while it was shown last', () => {
  showLoading({ kind: 'custom' })
  dismissLoading({ kind: 'system' })
  expect(overlay.content?.look).toBe('loading')

  showErrorToast('refused')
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
  vi.advanceTimersByTime(1900)
  expect(overlay.content?.text).toBe('sent')
  vi.advanceTimersByTime(100)
  expect(overlay.content).toBeUndefined()
  expect(overlay.kind).toBe('info')
})

test('an error stays; an empty text shows nothing and changes nothing', () => {
  showErrorToast('refused')
  showErrorToast('')
  showInfoToast(undefined)
  vi.advanceTimersByTime(60_000)
  expect(overlay.kind).toBe('error')
  expect(overlay.content?.text).toBe('refused')
})
