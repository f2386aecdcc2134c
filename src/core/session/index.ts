export { initAppStore, saveAppSettings, settings } from './app-settings'
export { currentUserDisplayName, loadLoginProfile } from './login-profile'
export {
  isNobodyKept,
  login,
  restoreSession,
  resumeSession,
  signInAgain,
  signOut,
  startSignedInSession,
} from './sign-in'
export { LoginError } from './sign-in-request'
export {
  currentSession,
  databaseNameOf,
  onSignInLost,
  perSession,
  setCurrentSession,
  UserSession,
  type ManagedUser,
} from './user-session'
