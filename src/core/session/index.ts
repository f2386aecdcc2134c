export { initAppStore, saveAppSettings, settings } from './app-settings'
export { currentUserDisplayName } from './login-profile'
export {
  isNobodyKept,
  login,
  LoginError,
  restoreSession,
  resumeSession,
  signInAgain,
  signOut,
  startSignedInSession,
} from './sign-in'
export {
  currentSession,
  databaseNameOf,
  onSignInLost,
  perSession,
  setCurrentSession,
  UserSession,
  type ManagedUser,
} from './user-session'
