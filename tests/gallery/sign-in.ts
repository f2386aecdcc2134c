import { initAppStore, login, session, startSignedInSession } from '@/core/session'
import { loadTranslationPacks } from '@/core/translations'
import { loadDefinitions } from '@/forms/sign-in'

/** For sections whose components live on a server's data. */
export async function signInToSampleServer() {
  if (session.signedIn) return
  await initAppStore()
  await login('demo123', 'demo')
  await startSignedInSession()
  await Promise.all([loadDefinitions(), loadTranslationPacks()])
}
