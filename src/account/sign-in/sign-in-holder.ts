import { Model } from '@/core/model'
import { RequestError, toRequestError } from '@/core/requests'
import {
  currentSession,
  restoreSession,
  resumeSession,
  signOut,
  startSignedInSession,
  type UserSession,
} from '@/core/session'
import { loadTranslationPacks, locale } from '@/core/translations'
import { dismissLoading, showFailure } from '@/ui/overlay'

/** Whether somebody is signed in, for the whole run of the app. */
class SignInHolder extends Model {
  state: 'SignInPending' | 'SignInChecking' | 'SignedIn' | 'SignedOut' = 'SignInPending'
  private obstacle: unknown

  /** Why the last user's sign-in could not be looked at, in the present language: it may still be good. */
  get unreached() {
    return this.obstacle ? toRequestError(this.obstacle).message : ''
  }

  /** At start, and when the user tries again: goes on with the stored session if the server still accepts it. */
  checkStoredSession() {
    this.obstacle = undefined
    // Whoever sees the login page must not sign in beside it.
    if (this.state === 'SignedOut') this.state = 'SignInChecking'
    return this.settle(async () => {
      const session = await restoreSession()
      if (!session) return 'SignedOut'
      await loadPacksForEnglish()
      try {
        await resumeSession(session)
      } catch (error) {
        if (!(error instanceof RequestError) || !error.mayHaveArrived) throw error
        this.obstacle = error.cause ?? error
        return 'SignedOut'
      }
      return 'SignedIn'
    })
  }

  /** After a login. */
  completeSignIn(session: UserSession) {
    this.obstacle = undefined
    this.state = 'SignInChecking'
    return this.settle(async () => {
      await loadPacksForEnglish()
      await startSignedInSession(session)
      return 'SignedIn'
    })
  }

  signOut() {
    this.state = 'SignInChecking'
    // What went wrong for him is nothing to whoever signs in next.
    dismissLoading({ kind: 'error' })
    return this.settle(async () => {
      await signOut(currentSession())
      return 'SignedOut'
    })
  }

  private async settle(work: () => Promise<'SignedIn' | 'SignedOut'>) {
    let outcome: 'SignedIn' | 'SignedOut' = 'SignedOut'
    try {
      outcome = await work()
    } catch (error) {
      showFailure(error)
    }
    this.state = outcome
  }
}

async function loadPacksForEnglish() {
  if (locale.languageCode === 'en') await loadTranslationPacks()
}

export const signInHolder = new SignInHolder()
