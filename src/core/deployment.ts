const {
  BASE_URL,
  VITE_WEB_HOST,
  VITE_SERVICE_HOTLINE,
  VITE_APP_STORE_URL,
  VITE_CRASH_REPORT_DSN,
  VITE_TRANSLATION_URL,
  VITE_PUSH_APP_KEY,
} = import.meta.env

// Without a web host of the company's own, the pages are those that come with the app.
const webPages = (VITE_WEB_HOST || BASE_URL).replace(/\/*$/, '/')

/** What a company sets for its own build. */
export const deployment = {
  userAgreementUrl: `${webPages}csAppUserAgreement.html`,
  privacyPolicyUrl: `${webPages}csAppPrivacyAgreement.html`,
  companyProfileUrl: `${webPages}about.html`,
  helpUrl: `${webPages}help.html`,
  serviceHotline: VITE_SERVICE_HOTLINE,
  appStorePageUrl: VITE_APP_STORE_URL,
  crashReportDsn: VITE_CRASH_REPORT_DSN,
  translationUrl: VITE_TRANSLATION_URL,
  pushAppKey: VITE_PUSH_APP_KEY,
}
