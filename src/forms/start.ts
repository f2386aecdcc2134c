import { watch } from 'vue'
import { debugLog } from '@/core/log'
import { session, signInSteps } from '@/core/session'
import { locale } from '@/core/translations'

/** Has every sign-in load what forms are made of. The code for it comes when it is first needed. */
export function startForms() {
  signInSteps.push(async () => (await import('./sign-in')).loadDefinitions())
  watch(
    () => session.signedIn && locale.languageCode,
    async (language) => {
      if (language !== 'zh') return
      try {
        await (await import('@/dict/system-options')).applyServerModuleNames()
      } catch (error) {
        // The packaged names serve as well.
        debugLog('applyServerModuleNames: ', error)
      }
    },
  )
}
