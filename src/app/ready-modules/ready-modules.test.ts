/*
 * Checks that the modules a user opened are loaded ahead at his next sign-in, judging by the
 * structure requests the server saw. startReadyModules is called once, and its watcher on the
 * current session takes up the later sign-ins by itself. signInAgain empties the request list
 * between sign-out and sign-in, so that readied sees one sign-in at a time.
 */
import { expect, test, vi } from 'vitest'
import { pause } from '@/core/pause'
import { billModuleEntry } from '@/bills/registry/catalogue'
import { login, signOut, startSignedInSession, type UserSession } from '@/core/session'
import { pages } from '@/ui/page-stack/pages'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import { startReadyModules } from './ready-modules'

const server = await connectSampleServer()

async function signIn(userName = 'demo') {
  const session = await login('demo123', userName)
  await startSignedInSession(session)
  return session
}

/** The modules whose forms were asked for since the last sign-in. */
const readied = () =>
  server.requests.flatMap(({ path }) => /^(.+)\/structure$/.exec(path)?.[1] ?? [])

async function signInAgain(session: UserSession, userName?: string) {
  await signOut(session)
  server.requests.length = 0
  return signIn(userName)
}

test('the modules that a user opened last are ready before he opens them again', async () => {
  const page = async () => ({ default: {} })
  const routes = [1700, 400].map((id) => billModuleEntry(id).route)
  pages.routes = Object.fromEntries([...routes, '/mail'].map((route) => [route, { page }]))
  let session = await signIn()
  startReadyModules()
  for (const [id, name] of ['/mail', ...routes].entries()) {
    // Replaces the top page, as the watcher looks at its name alone. The pause gives each name its
    // own turn; changes within one tick would reach the watcher as one.
    pages.open.splice(0, 1, { id, name, component: {}, args: undefined, finish() {} })
    await pause()
  }

  // The first one can't be had today; that is no reason to leave out the second.
  server.disturb('express/structure', { status: 500 })
  session = await signInAgain(session)
  await vi.waitUntil(() => readied().length > 1, { timeout: 10_000 })
  // The module opened last comes first: 400 was opened after 1700, so express is asked for before
  // sale, and its failure doesn't stop the loop.
  expect(readied()).toEqual(['express', 'sale'])

  // The list is stored under a key of the session, so another user has none yet. The pause
  // outlasts the 500 ms of rest after which loading would begin.
  session = await signInAgain(session, 'linyue')
  await pause(1500)
  expect(readied()).toEqual([])
})
