/*
 * Takes the app from an empty root component to a mounted page. The store comes before the
 * language and the onboarding check, and routes, theme, back stack and listeners are set up before
 * mounting, so that the first page finds them ready.
 */
import { createApp } from 'vue'
import { askToSignInAgain, startupHolder } from '@/account/sign-in'
import { deployment } from '@/core/deployment'
import { debugLog } from '@/core/log'
import { initAppStore, onSignInLost, settings } from '@/core/session'
import { loadLocalization } from '@/core/translations'
import { startCrashReports } from '@/platform/crash-reports'
import { startForms } from '@/forms/start'
import { preferences } from '@/platform/preferences'
import { setPushAuthorisation } from '@/platform/push'
import { backStack } from '@/ui/page-stack/back-stack'
import { pages } from '@/ui/page-stack/pages'
import { startTheme } from '@/ui/theme'
import { startLifecycle } from '../lifecycle/lifecycle'
import { logPageVisits } from '../page-visits/page-visits'
import { errorPage, routes } from '../routes/routes'
import App from './App.vue'
import { catchErrors } from './errors'
import { resolveLocale } from './locale'

export async function startApp() {
  const app = createApp(App)
  catchErrors(app)
  // Push stays silent until its own set-up switches it on.
  void setPushAuthorisation(false)
  await initAppStore()
  // The saved language is read from the settings here, so this waits for the store; neither of the
  // two needs the other.
  await Promise.all([
    loadLocalization(resolveLocale(settings.locale, navigator.language)),
    startupHolder.checkOnboarding(),
  ])
  // Preferences give text, so consent is the exact word 'true'; a missing value counts as no.
  const agreed = (await preferences.get('agreePrivacy')) === 'true'
  if (agreed && deployment.crashReportDsn) {
    // The app does without them.
    await startCrashReports(deployment.crashReportDsn).catch(debugLog)
  }
  startTheme()
  pages.routes = routes
  pages.errorPage = errorPage
  backStack.start()
  startForms()
  onSignInLost(askToSignInAgain)
  startLifecycle()
  logPageVisits()
  app.mount('#app')
}
