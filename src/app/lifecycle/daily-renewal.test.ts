/*
 * Drives the daily renewal against a sample server and a simulated browser, counting login
 * requests to see whether a renewal took place. A return is a dispatched visibilitychange, and a
 * new day is a shifted Date. The second test builds on the first: it needs the session signed in
 * there and the listener that startDailyRenewal registered, so it can't run alone.
 */
import { expect, test, vi } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { mailReceiving } from '@/mail/receive/mail-receiving'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { simulateBrowser } from '../../../tests/unit/simulated-browser.ts'
import { startDailyRenewal } from './daily-renewal'

const server = await connectSampleServer()
await simulateBrowser()
const path = 'system/login-user'
const asked = () => server.requests.filter((request) => request.path === path).length
const comeBack = () => document.dispatchEvent(new Event('visibilitychange'))
/** Longer than a renewal lets what is new open first. */
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 1200))

test('who comes back on a new day and has nothing open has the rights and choices of that day', async () => {
  pages.routes = { '/page': { page: async () => ({ default: {} }) } }
  const session = await login('demo123', 'demo')
  await startSignedInSession(session)
  const choices = dictionaryCache()
  startDailyRenewal()
  const before = asked()
  comeBack()
  await aMoment()
  expect(asked()).toBe(before)

  // Date alone is faked, because the timeouts behind aMoment must go on running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 24 * 3_600_000 })
  void pages.push('/page')
  await vi.waitFor(() => expect(pages.open).toHaveLength(1))
  comeBack()
  await aMoment()
  expect(asked()).toBe(before)

  pages.closeAll()
  // A failed request leaves lastLogin as it was, so the day still counts as not renewed and the
  // next return asks again.
  server.disturb(path, { status: 502 })
  comeBack()
  await vi.waitFor(() => expect(asked()).toBeGreaterThan(before))
  // While the failed renewal is still settling, a further return would start nothing, because
  // renewing is still set.
  await aMoment()
  expect(session.modules).toContain(100)
  expect([session.signedIn, dictionaryCache()]).toEqual([true, choices])

  server.disturb(path, { body: '{"err_code":0,"result":{"modules":"1700"}}' })
  comeBack()
  await vi.waitFor(() => expect(dictionaryCache()).not.toBe(choices))
  expect(session.modules).toEqual([1700])
  vi.useRealTimers()
})

test('a browser then loads the app anew, but not while it receives mails', async () => {
  const reload = vi.fn()
  vi.stubGlobal('location', { href: location.href, reload })
  vi.stubGlobal('fetch', async () => new Response())
  /** The renewal before may still be at work. */
  const comeBackUntil = (check: () => void) =>
    vi.waitFor(() => (comeBack(), check()), { timeout: 4000 })
  const choices = dictionaryCache()
  const receiving = mailReceiving()
  receiving.isReceiving = true
  // Real time plus two days: the first test left lastLogin one day ahead, and that same day again
  // would count as renewed.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 24 * 3_600_000 })
  await comeBackUntil(() => expect(dictionaryCache()).not.toBe(choices))
  expect(reload).not.toHaveBeenCalled()

  receiving.isReceiving = false
  vi.setSystemTime(Date.now() + 24 * 3_600_000)
  // Repeated returns still give one reload, as lastLogin is set just before it.
  await comeBackUntil(() => expect(reload).toHaveBeenCalledOnce())
  vi.useRealTimers()
})
