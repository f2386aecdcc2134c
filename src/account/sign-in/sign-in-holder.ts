import { closeLocalDatabase } from '@/core/database'
import { Model } from '@/core/model'
import { serverList } from '@/core/servers'
import {
  checkLogin,
  isSessionValid,
  loadSignedInData,
  loadSessionFromUserInfo,
  saveAppSettings,
  session,
  settings,
  signOut,
  startSignedInSession,
} from '@/core/session'
import { isTranslationPackListEmpty, loadTranslationPacks, locale } from '@/core/translations'
import { showErrorToast } from '@/ui/overlay'

/** Whether somebody is signed in, for the whole run of the app. */
class SignInHolder extends Model {
  state: 'SignInPending' | 'SignInChecking' | 'SignedIn' | 'SignedOut' = 'SignInPending'

  /** At start: goes on with the stored session if the server still accepts it. */
  checkStoredSession() {
    return this.settle(async () => ((await this.restore()) ? 'SignedIn' : 'SignedOut'))
  }

  /** After a login that put its token into the session. */
  completeSignIn() {
    this.state = 'SignInChecking'
    return this.settle(async () => {
      await startSignedInSession()
      await this.loadPacksForEnglish()
      return 'SignedIn'
    })
  }

  signOut() {
    this.state = 'SignInChecking'
    return this.settle(async () => {
      await signOut()
      return 'SignedOut'
    })
  }

  private async restore() {
    const server = serverList.defaultServer
    if (!server?.guid) return false
    await loadSessionFromUserInfo(server.guid, settings.userName)
    if (!isSessionValid()) return false
    serverList.setCurrentServerGuid(session.guid)
    settings.user = session
    void saveAppSettings()
    await checkLogin()
    await loadSignedInData()
    await this.loadPacksForEnglish()
    return true
  }

  private async loadPacksForEnglish() {
    if (locale.languageCode === 'en' && isTranslationPackListEmpty()) await loadTranslationPacks()
  }

  private async settle(work: () => Promise<'SignedIn' | 'SignedOut'>) {
    let outcome: 'SignedIn' | 'SignedOut' = 'SignedOut'
    try {
      outcome = await work()
    } catch (error) {
      void showErrorToast(error instanceof Error ? error.message : String(error))
    }
    if (outcome === 'SignedOut') {
      await closeLocalDatabase()
      serverList.currentServer = undefined
    }
    this.state = outcome
  }
}

export const signInHolder = new SignInHolder()
