/*
 * Signs in to the sample server and then loads the definitions, which are given the session that
 * the login has started.
 */
import { followServerNames } from '@/bills/registry/server-names'
import { currentSession, initAppStore, login, startSignedInSession } from '@/core/session'
import { loadTranslationPacks } from '@/core/translations'
import { loadDefinitions } from '@/forms/sign-in'

/** For sections whose components live on a server's data. */
export async function signInToSampleServer() {
  // Calling this again with a session signed in does nothing.
  if (currentSession().signedIn) return
  await initAppStore()
  await loadTranslationPacks()
  await startSignedInSession(await login('demo123', 'demo'))
  await loadDefinitions(currentSession())
  followServerNames()
}
