/*
 * Compares the build number kept in the settings with the installed one and holds the result as
 * state for the whole app.
 */
import { Model } from '@/core/model'
import { saveAppSettings, settings } from '@/core/session'
import { getPackageInfo } from '@/platform/app-info'

/** Decides whether the onboarding pages are due: once for each installed build. */
class StartupHolder extends Model {
  state: 'StartupPending' | 'OnboardingDue' | 'OnboardingDone' = 'StartupPending'

  async checkOnboarding() {
    const { build } = await getPackageInfo()
    this.state = settings.loadVersion === build ? 'OnboardingDone' : 'OnboardingDue'
  }

  async markOnboardingSeen() {
    settings.loadVersion = (await getPackageInfo()).build
    // Not awaited, so the state changes without waiting for the settings to be written.
    void saveAppSettings()
    this.state = 'OnboardingDone'
  }
}

export const startupHolder = new StartupHolder()
