import { watch } from 'vue'
import { debugLog } from '@/core/log'
import { currentSession } from '@/core/session'

/** Loads what forms are made of while a signed-in user sees his first page. The code for it comes when it is needed. */
export function startForms() {
  watch(currentSession, async (session) => {
    if (!session.signedIn) return
    const { loadDefinitions } = await import('./sign-in')
    // Whoever needs them asks once more, and tells when that fails.
    await loadDefinitions(session).catch(debugLog)
  })
}
